import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactsListService } from '@app/contacts/data/contacts-list.service';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { LanguageService } from '@app/platform/data/language.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { firstDefinedValue } from '@common/loadable';
import { ageOf, isAdult, isDeclined, isLive, isWaiting, managerLabelIds } from '@common/members';
import type { TeamRegistrationData } from '@common/wire/registration';
import type { CurrentUser } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, firstValueFrom } from 'rxjs';
import { AddRelativeService } from './add-relative.service';
import { invitesToClub } from './team-link';

/** When members follow the link of a team in their club, this asks the team's managers for a place. */
@Service()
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
   * Returns false if the person has to register instead. This is the case if they aren't in the club, if the club has
   * declined them, or if they wait to be accepted and ask for another team.
   */
  async askForPlace(team: TeamRegistrationData): Promise<boolean> {
    const { dravoVoucher, contactLabel } = team;
    const isInClub = this.account.clubService.getClubs().some(({ club }) => club === dravoVoucher.club);
    if (!isInClub) return false;

    await this.account.setCurrentClubByCode(dravoVoucher.club);
    const user = await firstValueFrom(this.account.member.pipe(filter((member) => !!member?.address)));
    if (!user) return false;
    // The club may have declined them last season, and has now sent them a link.
    if (isDeclined(user)) return false;
    if (isWaiting(user)) return this.showExistingRequest(user, team);

    const isForWholeClub = await this.invitesToWholeClub(team);
    const whoJoins = await this.askWhoJoins(user, team, isForWholeClub);
    if (whoJoins === 'child') {
      await this.relatives.addChildToTeam(team);
    }
    if (whoJoins !== 'me') return true;

    if (!contactLabel || isForWholeClub || isInTeam(contactLabel, user)) {
      await this.showAlreadyMember(dravoVoucher.title);
    } else {
      await this.writeToManager(contactLabel);
    }
    return true;
  }

  private async showAlreadyMember(clubName: string): Promise<void> {
    void this.toasts.presentToast(this.language.text('joinTeamPage.alreadyIn', { club: clubName }));
    await this.navigation.navigateRoot('/app/dashboard');
  }

  /** Opens a chat with the team's manager, in which the request for a place is already written. */
  private async writeToManager({
    contactLabelId,
    name,
  }: NonNullable<TeamRegistrationData['contactLabel']>): Promise<void> {
    await this.navigation.navigateRoot('/app/chats');
    const managerId = await this.findManagerId(contactLabelId);
    const receiverId = managerId ?? this.account.clubService.SUPPORT_USER.userAccountId;
    const message = this.language.text('joinTeamPage.askMessage', { team: name });
    await this.chatOpener.openChatWithMessage(receiverId, message);
  }

  /**
   * Whether the link invites people to the whole club. The group for new members stands for the club, but members can
   * ask for a place in other groups, such as a committee.
   */
  private async invitesToWholeClub(team: TeamRegistrationData): Promise<boolean> {
    if (!invitesToClub(team)) return false;

    const groups = await firstDefinedValue(this.labels.currentContactLabels);
    const invitedGroup = groups.find(
      ({ contactLabelId }) => contactLabelId === team.contactLabel?.contactLabelId,
    );
    return !invitedGroup || invitedGroup.displayRegistration;
  }

  /** Shows the waiting room to people who have already asked for this team. */
  private async showExistingRequest(user: CurrentUser, team: TeamRegistrationData): Promise<boolean> {
    const { contactLabel } = team;
    const isForWholeClub = invitesToClub(team);
    const hasAsked = !contactLabel || isForWholeClub || isInTeam(contactLabel, user);
    if (!hasAsked) return false;

    const whoJoins = await this.askWhoJoins(user, team, isForWholeClub);
    if (whoJoins === 'me') {
      await this.navigation.navigateRoot('/club/waiting');
    }
    return whoJoins !== 'child';
  }

  /** Asks adults whether the place is for them or for a child. Returns undefined if they cancel. */
  private async askWhoJoins(
    user: CurrentUser,
    { contactLabel, dravoVoucher }: TeamRegistrationData,
    isForWholeClub: boolean,
  ): Promise<'me' | 'child' | undefined> {
    if (!isAdult(ageOf(user.dob))) return 'me';

    const teamName = isForWholeClub ? undefined : contactLabel?.name;
    const question = this.language.text('joinTeamPage.who', { name: teamName || dravoVoucher.title });
    return this.sheets.ask(question, { me: 'joinTeamPage.me', child: 'addRelative.child' });
  }

  /** The id of the team's manager, or of an administrator if the team has none. */
  private async findManagerId(contactLabelId: number): Promise<number | undefined> {
    await this.addressBook.waitForAllMembers();
    const contacts = await firstDefinedValue(this.lists.viewContacts);
    const userId = this.account.getCurrentUser().userAccountId;
    const otherMembers = contacts.filter(({ userAccountId }) => userAccountId !== userId);
    const teamManager = otherMembers.find(({ addressLabels }) =>
      managerLabelIds(addressLabels).has(contactLabelId),
    );
    const administrator = otherMembers.find(({ voucherAdministrator }) => voucherAdministrator);
    return (teamManager ?? administrator)?.userAccountId;
  }
}

/** Whether the person is in the team. This includes people who still wait to be accepted. */
const isInTeam = (team: { contactLabelId: number }, { addressLabels = [] }: CurrentUser): boolean =>
  addressLabels.some((place) => isLive(place) && place.contactLabelId === team.contactLabelId);
