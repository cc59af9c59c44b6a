import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { wait } from '@common/wait';
import { ModalController } from '@ionic/angular/modal-controller';
import { BehaviorSubject } from 'rxjs';

/** The time in milliseconds for which the current request may continue after the person wants to stop. */
const PATIENCE = 3000;

@Injectable({ providedIn: 'root' })
export class ProgressService {
  private readonly modalController = inject(ModalController);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);

  /**
   * Runs the work for one item after the other, and shows the progress in a modal. It returns true when all items are
   * done, or false if the person stops it, which needs `canStop`. It throws the first error of the work. It also throws
   * an error if there is no connection, or if the connection is lost and the person doesn't want to wait.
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
        // Continue if something else has closed the modal, such as a navigation.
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
        // After the person has stopped, don't wait long for the current request. Without a connection, it might never
        // end.
        const late = stopped.then(() => wait(canStop ? PATIENCE : 0)).then(() => false);
        const isDone = await Promise.race([done, late]);
        if (isDone && at === items.length - 1) return true;
        if (isStopped && !canStop) throw this.loader.noConnectionError();
        if (isStopped) return false;
      }
      return true;
    } finally {
      await modal.dismiss();
    }
  }
}
