import { inject, Injector, Service } from '@angular/core';
import { AREA_SLOTS } from '@app/area-slots';
import { isElementVisible } from '@app/platform/data/is-element-visible';
import { isUserBusy } from '@app/platform/data/is-user-busy';
import { UserActionService } from '@app/shared/data/user-action.service';
import { wait } from '@common/wait';
import { ModalController } from '@ionic/angular/modal-controller';

const DELAY_AFTER_START_MS = 5000;
const DELAY_AFTER_MODAL_MS = 2000;

/** Opens the quick links automatically on an administrator's first day, when nothing else is open. */
@Service({ autoProvided: false })
export class DayOneService {
  private readonly userActions = inject(UserActionService);
  private readonly injector = inject(Injector);
  private readonly modalController = inject(ModalController);
  private readonly slots = inject(AREA_SLOTS);

  async openQuickLinksOnFirstDay(): Promise<void> {
    const checkFirstDay = this.slots.find(({ home }) => home?.opensByItself)?.home?.opensByItself;
    if (!checkFirstDay) return;

    await wait(DELAY_AFTER_START_MS);
    const isFirstDay = await checkFirstDay(this.injector);
    if (!isFirstDay) return;

    await this.waitUntilModalsAreClosed();
    const button = document.getElementById('quickLinksBut');
    // Don't open the quick links if the person has gone to another page or is busy. They will open the next time.
    if (!button || !isElementVisible(button) || isUserBusy()) return;

    this.userActions.record('openedQuickLinksDayOne');
    button.click();
  }

  private async waitUntilModalsAreClosed(): Promise<void> {
    let topModal = await this.modalController.getTop();
    while (topModal) {
      await topModal.onDidDismiss();
      await wait(DELAY_AFTER_MODAL_MS);
      topModal = await this.modalController.getTop();
    }
  }
}
