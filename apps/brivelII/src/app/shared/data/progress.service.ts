import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ModalController } from '@ionic/angular/modal-controller';
import { BehaviorSubject } from 'rxjs';

/** So long the last one may take when the person wants to stop. */
const PATIENCE = 3000;

const wait = (time: number) => new Promise((later) => setTimeout(later, time));

@Injectable({ providedIn: 'root' })
export class ProgressService {
  private readonly controller = inject(ModalController);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);

  /**
   * Does the work for one after the other, and shows how far it is. It stops at the first that fails, and with `canStop`
   * when the person has had enough. True when all were done. Without a connection it doesn't begin, and fails as a
   * loader does: nobody could leave it.
   */
  async each<T>(
    heading: string,
    items: readonly T[],
    work: (item: T) => Promise<unknown>,
    { canStop = false } = {},
  ): Promise<boolean> {
    if (!items.length) return true;
    await this.loader.insistOnConnection();
    const progressIndexBehaviour = new BehaviorSubject(0);
    const { ProgressModalComponent } = await import('../components/progress-modal.component');
    const modal = await this.controller.create({
      component: ProgressModalComponent,
      componentProps: {
        heading: this.language.text(heading),
        progressIndexBehaviour,
        total: items.length,
        canStop,
      },
      cssClass: 'progressModal',
      backdropDismiss: false,
    });
    let isStopped = false;
    // Something else may close it, and the work goes on.
    const stopped: Promise<void> = canStop
      ? modal.onDidDismiss().then(() => {
          isStopped = true;
        })
      : new Promise(() => undefined);
    await modal.present();
    try {
      for (const [at, item] of items.entries()) {
        progressIndexBehaviour.next(at);
        const done = work(item);
        // Without a connection the last one would keep the person waiting.
        await Promise.race([done, stopped.then(() => wait(PATIENCE))]);
        if (isStopped) return at === items.length - 1;
      }
      return true;
    } finally {
      await modal.dismiss();
    }
  }
}
