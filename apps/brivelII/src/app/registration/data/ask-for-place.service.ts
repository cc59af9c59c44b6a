import { inject, Injectable } from '@angular/core';
import { OpenChatService } from '@app/chats/data/open-chat.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactsListService } from '@app/contacts/data/contacts-list.service';
import { LanguageService } from '@app/platform/data/language.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { firstDefinedValue } from '@common/loadable';
import { ageOf, isAdult, isLive, isWaiting, managerLabelIds } from '@common/members';
import type { TeamRegistrationData } from '@common/wire/registration';
import type { CurrentUser } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, firstValueFrom } from 'rxjs';
import { AddRelativeService } from './add-relative.service';
import { invitesToClub } from './team-link';

/** When members follow the link of a team in their club, this asks the team's managers for a place. */
@Injectable({ providedIn: 'root' })
export class AskForPlaceService {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly lists = inject(ContactsListService);
  private readonly navigation = inject(NavController);
  private readonly relatives = inject(AddRelativeService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);

  /**
   * Returns false if the person has to register instead. That is so if they aren't in the club, or if they wait to be
   * accepted and ask for another team.
   */
  async ask(team: TeamRegistrationData): Promise<boolean> {
    const { dravoVoucher, contactLabel } = team;
    const { clubService } = this.account;
    if (!clubService.getClubs().some(({ club }) => club === dravoVoucher.club)) return false;

    await this.account.setCurrentClubByCode(dravoVoucher.club);
    const user = await firstValueFrom(this.account.member.pipe(filter((member) => !!member?.address)));
    if (!user) return false;
    if (isWaiting(user)) return this.showRequest(user, team);

    const isForClub = await this.isForClub(team);
    const who = isAdult(ageOf(user.dob)) ? await this.askWho(team, isForClub) : 'me';
    if (who === 'child') {
      await this.relatives.addToTeam(team);
    }
    if (who !== 'me') return true;
    if (!contactLabel || isForClub || isOn(contactLabel, user)) {
      void this.toasts.presentToast(
        this.language.text('joinTeamPage.alreadyIn', { club: dravoVoucher.title }),
      );
      await this.navigation.navigateRoot('/app/dashboard');
      return true;
    }

    await this.navigation.navigateRoot('/app/chats');
    const manager = await this.managerOf(contactLabel.contactLabelId);
    const message = this.language.text('joinTeamPage.askMessage', { team: contactLabel.name });
    await this.chatOpener.findAndOpenStandardChat(
      manager ?? clubService.SUPPORT_USER.userAccountId,
      false,
      message,
    );
    return true;
  }

  /**
   * Whether the link invites people to the whole club. The group for new members stands for the club, but members can
   * ask for a place in other groups, such as a committee.
   */
  private async isForClub(team: TeamRegistrationData): Promise<boolean> {
    if (!invitesToClub(team)) return false;

    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const group = labels.find(({ contactLabelId }) => contactLabelId === team.contactLabel?.contactLabelId);
    return !group || group.displayRegistration;
  }

  /** Shows the waiting room to people who have already asked for this team. */
  private async showRequest(user: CurrentUser, team: TeamRegistrationData): Promise<boolean> {
    const { contactLabel } = team;
    const isForClub = invitesToClub(team);
    const hasAsked = !contactLabel || isForClub || isOn(contactLabel, user);
    if (!hasAsked) return false;

    const who = isAdult(ageOf(user.dob)) ? await this.askWho(team, isForClub) : 'me';
    if (who === 'me') {
      await this.navigation.navigateRoot('/club/waiting');
    }
    return who !== 'child';
  }

  /** Asks whether the place is for the person or for a child. */
  private askWho(
    { contactLabel, dravoVoucher }: TeamRegistrationData,
    isForClub: boolean,
  ): Promise<'me' | 'child' | undefined> {
    const name = (!isForClub && contactLabel?.name) || dravoVoucher.title;
    const ways = { me: 'joinTeamPage.me', child: 'addRelative.child' };
    return this.sheets.ask(this.language.text('joinTeamPage.who', { name }), ways);
  }

  /** The id of the team's manager, or of an administrator if the team has none. */
  private async managerOf(contactLabelId: number): Promise<number | undefined> {
    await this.addressBook.waitForAllMembers();
    const contacts = await firstDefinedValue(this.lists.viewContacts);
    const others = contacts.filter(
      ({ userAccountId }) => userAccountId !== this.account.getCurrentUser().userAccountId,
    );
    const manager =
      others.find(({ addressLabels }) => managerLabelIds(addressLabels).has(contactLabelId)) ??
      others.find(({ voucherAdministrator }) => voucherAdministrator);
    return manager?.userAccountId;
  }
}

/** Whether the person is on the team. This includes people who still wait to be accepted. */
const isOn = ({ contactLabelId }: { contactLabelId: number }, { addressLabels }: CurrentUser): boolean =>
  !!addressLabels?.some((place) => isLive(place) && place.contactLabelId === contactLabelId);
