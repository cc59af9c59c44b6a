import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { wait } from '@common/wait';
import { ModalController } from '@ionic/angular/modal-controller';
import { BehaviorSubject } from 'rxjs';

/** So long the last one may take when the person wants to stop. */
const PATIENCE = 3000;

@Injectable({ providedIn: 'root' })
export class ProgressService {
  private readonly modalController = inject(ModalController);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);

  /**
   * Does the work for one after the other, and shows how far it is. It stops at the first that fails, and with `canStop`
   * when the person has had enough. True when all were done. Without a connection it doesn't begin, and fails as a
   * loader does; so it does when the connection is lost and the person doesn't wait for the next one.
   */
  async each<T>(
    heading: string,
    items: readonly T[],
    work: (item: T) => Promise<unknown>,
    { canStop = false } = {},
  ): Promise<boolean> {
    if (!items.length) return true;

    await this.loader.requireConnection();
    const progressIndexBehaviour = new BehaviorSubject(0);
    const { ProgressModalComponent } = await import('../components/progress-modal.component');
    const modal = await this.modalController.create({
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
    const stopped = new Promise<void>((stop) => {
      void modal.onDidDismiss().then(({ data }) => {
        // Something else may close it, and the work goes on.
        if (!canStop && data !== 'left') return;
        isStopped = true;
        stop();
      });
    });
    await modal.present();
    try {
      for (const [at, item] of items.entries()) {
        progressIndexBehaviour.next(at);
        const done = work(item).then(() => true);
        // Without a connection the last one would keep the person waiting.
        const late = stopped.then(() => wait(canStop ? PATIENCE : 0)).then(() => false);
        const isDone = await Promise.race([done, late]);
        if (isDone && at === items.length - 1) return true;
        if (isStopped && !canStop) throw this.loader.noConnection();
        if (isStopped) return false;
      }
      return true;
    } finally {
      await modal.dismiss();
    }
  }
}
