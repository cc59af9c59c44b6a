/*
 * Opens the dialogs that the fundraising pages need. Explanations and contact options appear in
 * Ionic popovers, whose components are loaded with a dynamic import on demand, so their code isn't
 * part of the initial download. Sharing and the lottery go through the shared modal services
 * instead. The service keeps no state, so callers hand over the event, the user and the club with
 * each call.
 */
import { inject, Service } from '@angular/core';
import { shareWithMembers } from '@app/chats/chats.screens';
import { GeneralModalService } from '@app/shared/data/general-modal.service';
import { ModalService } from '@app/shared/modal.service';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { PopoverController } from '@ionic/angular/popover-controller';
import { lotteryHub } from '../fundraising.screens';

export type FundraisingScheme = 'BrivelRewards' | 'BrivelLottery';

/** Opens the modals and popovers for the pages about fundraising. */
@Service()
export class FundraisingService {
  private readonly general = inject(GeneralModalService);
  private readonly modals = inject(ModalService);
  private readonly popovers = inject(PopoverController);

  async explainScheme(event: Event, scheme: FundraisingScheme): Promise<void> {
    const { FundraisingInfoBoxComponent } = await import('../components/fundraising-info-box.component');
    // The message key contains the scheme itself, so 'BrivelLottery' gives
    // 'fundraising.explain.BrivelLottery'. Renaming a value of FundraisingScheme therefore changes
    // the key as well.
    const popover = await this.popovers.create({
      component: FundraisingInfoBoxComponent,
      componentProps: { heading: scheme, message: `fundraising.explain.${scheme}` },
      event,
      mode: 'md',
    });
    // This resolves when the popover is on the screen, not when the user closes it.
    await popover.present();
  }

  /** Lets an administrator send members a link to the page for fundraising. */
  async shareFundraisingPage(title: string): Promise<void> {
    const link = { priority: 3, title, helpLink: '/app/fundraising', isQuickLink: true } as const;
    await this.general.shareThis(link, shareWithMembers);
  }

  async showContactOptions(event: Event, currentUser: CurrentUser): Promise<void> {
    const { ContactAdminsComponent } = await import('../components/contact-admins.component');
    const popover = await this.popovers.create({
      component: ContactAdminsComponent,
      componentProps: { currentUser, forAdmins: true },
      cssClass: 'optionMenu interactionPopover',
      event,
      mode: 'md',
    });
    await popover.present();
  }

  async openLottery(currentUser: CurrentUser, currentClub: ClubRecord): Promise<void> {
    await this.modals.open(lotteryHub, { currentUser, currentClub });
  }
}
