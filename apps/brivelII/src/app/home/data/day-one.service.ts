import { inject, Injectable, Injector } from '@angular/core';
import { AREA_SLOTS } from '@app/area-slots';
import { isElementVisible } from '@app/platform/data/is-element-visible';
import { isUserBusy } from '@app/platform/data/is-user-busy';
import { UserActionService } from '@app/shared/data/user-action.service';
import { wait } from '@common/wait';
import { ModalController } from '@ionic/angular/modal-controller';

/** Opens the quick links automatically on an administrator's first day, when nothing else is open. */
@Injectable()
export class DayOneService {
  private readonly userActions = inject(UserActionService);
  private readonly injector = inject(Injector);
  private readonly modalController = inject(ModalController);
  private readonly slots = inject(AREA_SLOTS);

  async open(): Promise<void> {
    const pressesItself = this.slots.find(({ home }) => home?.opensByItself)?.home?.opensByItself;
    if (!pressesItself) return;

    await wait(5000);
    if (!(await pressesItself(this.injector))) return;

    for (let top = await this.modalController.getTop(); top; top = await this.modalController.getTop()) {
      await top.onDidDismiss();
      await wait(2000);
    }
    const button = document.getElementById('quickLinksBut');
    // Don't open them if the person has gone to another page or is busy. They will appear the next time.
    if (!button || !isElementVisible(button) || isUserBusy()) return;

    this.userActions.record('openedQuickLinksDayOne');
    button.click();
  }
}
