import { inject, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { wait } from '@common/wait';
import { ModalController } from '@ionic/angular/modal-controller';
import { BehaviorSubject } from 'rxjs';

/** The time in milliseconds for which the current request may continue after the person wants to stop. */
const STOP_TIMEOUT_MS = 3000;

@Service()
export class ProgressService {
  private readonly modalController = inject(ModalController);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);

  /**
   * Runs the work for one item after another, and shows the progress in a modal. Returns false if the person stops it,
   * which `canStop` allows. Throws an error if the work fails, or if there is no connection.
   */
  async runWithProgress<Item>(
    heading: string,
    items: readonly Item[],
    work: (item: Item) => Promise<unknown>,
    { canStop = false } = {},
  ): Promise<boolean> {
    if (!items.length) return true;

    await this.loader.requireConnection();
    const currentIndex = new BehaviorSubject(0);
    const modal = await this.createModal(heading, items.length, currentIndex, canStop);
    let isStopped = false;
    const stopped = new Promise<void>((resolve) => {
      void modal.onDidDismiss().then(({ data }) => {
        // Continue if something else has closed the modal, such as a navigation.
        const isClosedByPerson = canStop || data === 'left';
        if (!isClosedByPerson) return;
        isStopped = true;
        resolve();
      });
    });
    await modal.present();
    try {
      for (const [index, item] of items.entries()) {
        currentIndex.next(index);
        const finished = work(item).then(() => true);
        // After the person has stopped, don't wait long for the current request. Without a connection, it might never
        // end.
        const timedOut = stopped.then(() => wait(canStop ? STOP_TIMEOUT_MS : 0)).then(() => false);
        const isFinished = await Promise.race([finished, timedOut]);
        const isLastItem = index === items.length - 1;
        if (isFinished && isLastItem) return true;
        if (isStopped && !canStop) throw this.loader.noConnectionError();
        if (isStopped) return false;
      }
      return true;
    } finally {
      await modal.dismiss();
    }
  }

  private async createModal(
    heading: string,
    total: number,
    progressIndexBehaviour: BehaviorSubject<number>,
    canStop: boolean,
  ): Promise<HTMLIonModalElement> {
    const { ProgressModalComponent } = await import('../components/progress-modal.component');
    return this.modalController.create({
      component: ProgressModalComponent,
      componentProps: { heading: this.language.text(heading), progressIndexBehaviour, total, canStop },
      cssClass: 'progressModal',
      backdropDismiss: false,
    });
  }
}
