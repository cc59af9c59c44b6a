import { inject, Injectable } from '@angular/core';
import { OpenChatService } from '@app/chats/data/open-chat.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactsListService } from '@app/contacts/data/contacts-list.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { firstKnown } from '@common/first-known';
import { isLive, managerLabelIds } from '@common/members';
import type { TeamRegistrationData } from '@common/wire/registration';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, firstValueFrom } from 'rxjs';

/** A member of the club who follows a team's link asks those who run that team. */
@Injectable({ providedIn: 'root' })
export class AskForPlaceService {
  private readonly account = inject(UserAccountService);
  private readonly book = inject(AddressBookService);
  private readonly chats = inject(OpenChatService);
  private readonly language = inject(LanguageService);
  private readonly lists = inject(ContactsListService);
  private readonly navigation = inject(NavController);
  private readonly toasts = inject(ToastService);

  /** False when the person isn't in that club. */
  async ask({ dravoVoucher, contactLabel }: TeamRegistrationData): Promise<boolean> {
    const { clubService } = this.account;
    if (!clubService.getClubs().some(({ club }) => club === dravoVoucher.club)) return false;
    await this.account.setCurrentClubByCode(dravoVoucher.club);
    const user = this.account.getCurrentUser();
    const isOnTeam = user.addressLabels?.some(
      (place) => isLive(place) && place.contactLabelId === contactLabel?.contactLabelId,
    );
    if (!contactLabel || isOnTeam) {
      void this.toasts.presentToast(
        this.language.text('joinTeamPage.alreadyIn', { club: dravoVoucher.title }),
      );
      await this.navigation.navigateRoot('/app/dashboard');
      return true;
    }
    await this.navigation.navigateRoot('/app/chats');
    const manager = await this.managerOf(contactLabel.contactLabelId);
    const message = this.language.text('joinTeamPage.askMessage', { team: contactLabel.name });
    await this.chats.findAndOpenStandardChat(
      manager ?? clubService.SUPPORT_USER.userAccountId,
      false,
      message,
    );
    return true;
  }

  /** Who runs the team, or else an administrator of the club. */
  private async managerOf(contactLabelId: number): Promise<number | undefined> {
    await firstValueFrom(this.book.full2022AddressBookReady.pipe(filter(Boolean)));
    const contacts = await firstKnown(this.lists.viewContacts);
    const others = contacts.filter(
      ({ userAccountId }) => userAccountId !== this.account.getCurrentUser().userAccountId,
    );
    const manager =
      others.find(({ addressLabels }) => managerLabelIds(addressLabels).has(contactLabelId)) ??
      others.find(({ voucherAdministrator }) => voucherAdministrator);
    return manager?.userAccountId;
  }
}
