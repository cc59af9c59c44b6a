import { Component, computed, inject, Injector, input, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { actionOf, AREA_SLOTS } from '@app/area-slots';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import type { SharedItem } from '../data/share-to.service';
import { ModalScreen } from '../modal.service';
import { Task } from '../task';

/** Another app has shared a picture or a text with this app. Asks in which club and where to post it. */
@Component({
  selector: 'app-share-received',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './share-received.page.html',
  styleUrl: './share-received.page.css',
})
export class ShareReceivedPage extends ModalScreen<void> {
  private readonly account = inject(UserAccountService);
  private readonly injector = inject(Injector);
  private readonly slots = inject(AREA_SLOTS);
  private readonly toasts = inject(ToastService);

  readonly sharedItem = input.required<SharedItem>();

  protected readonly clubs = toSignal(this.account.clubService.clubsSubscriber, { initialValue: [] });
  private readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly selectedClub = linkedSignal(computed(() => this.currentClub().club));
  protected readonly destinations = (
    [
      { title: 'shareTo.newsfeed', action: 'shareToNewsfeed' },
      { title: 'shareTo.chat', action: 'shareToChat' },
    ] as const
  ).flatMap(({ title, action }) => {
    const send = actionOf(this.slots, action);
    return send ? [{ title, send, isChecked: signal(false) }] : [];
  });
  protected readonly selectedDestinations = computed(() =>
    this.destinations.filter(({ isChecked }) => isChecked()),
  );

  protected readonly shareItem = new Task(async () => {
    const isInSelectedClub = await this.switchToSelectedClub();
    if (!isInSelectedClub) {
      await this.toasts.presentToast('changeClub.failed');
      return;
    }

    await this.close();
    // Each destination may open a modal of its own, for example to choose a chat.
    for (const { send } of this.selectedDestinations()) {
      await send(this.injector, this.sharedItem());
    }
  });

  private async switchToSelectedClub(): Promise<boolean> {
    const isCurrentClub = this.selectedClub() === this.currentClub().club;
    return isCurrentClub || (await this.account.setCurrentClubByCode(this.selectedClub()));
  }
}
