import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ModalController } from '@ionic/angular/modal-controller';
import { BehaviorSubject } from 'rxjs';

@Injectable({ providedIn: 'root' })
export class ProgressService {
  private readonly controller = inject(ModalController);
  private readonly language = inject(LanguageService);

  /** Does the work for one after the other, and shows how far it is. It stops at the first that fails. */
  async each<T>(heading: string, items: readonly T[], work: (item: T) => Promise<unknown>): Promise<void> {
    if (!items.length) return;
    const progressIndexBehaviour = new BehaviorSubject(0);
    const { ProgressModalComponent } = await import('../components/progress-modal.component');
    const modal = await this.controller.create({
      component: ProgressModalComponent,
      componentProps: { heading: this.language.text(heading), progressIndexBehaviour, total: items.length },
      cssClass: 'progressModal',
      backdropDismiss: false,
    });
    await modal.present();
    try {
      for (const [at, item] of items.entries()) {
        progressIndexBehaviour.next(at);
        await work(item);
      }
    } finally {
      await modal.dismiss();
    }
  }
}
