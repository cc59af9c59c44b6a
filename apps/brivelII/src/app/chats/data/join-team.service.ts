import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubRolesService } from '@app/contacts/data/club-roles.service';
import { MemberPageService } from '@app/home/data/member-page.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { StoredLabelsService } from '@app/session/data/stored-labels.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isInConversation } from '@common/conversations';
import { firstDefinedValue } from '@common/loadable';
import {
  dependantIdsOf,
  fullName,
  isDeletedMember,
  isInCurrentSeason,
  isLive,
  isWaiting,
  relativeIds,
} from '@common/members';
import type { Conversation, ConversationMessage } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { filter, firstValueFrom } from 'rxjs';

/** The radio buttons of an alert return the chosen member's id as `values`. */
type MemberAlertResult = { values?: number };

/**
 * Handles messages and notifications that ask people to look at a profile or to join a team. Parents can do this for
 * themselves or for a child.
 */
@Service()
export class JoinTeamService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(StoredLabelsService);
  private readonly language = inject(LanguageService);
  private readonly members = inject(MemberPageService);
  private readonly roles = inject(ClubRolesService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);

  joinTeamAlert(
    { conversationMessageId }: ConversationMessage,
    link: string,
    conversation: Conversation | undefined,
  ): Promise<void> {
    return this.askToJoin(link, this.familyIdsInChat(conversation), conversationMessageId);
  }

  joinFromNotification(link: string, dependantIds?: readonly number[]): Promise<void> {
    return this.askToJoin(link, this.withOwnId(dependantIds));
  }

  /** Opens the profile that a message in the chat is about. This may be that of the reader's child. */
  openProfileInChat(conversation: Conversation | undefined): Promise<void> {
    return this.chooseAndOpenProfile(this.familyIdsInChat(conversation));
  }

  /** Opens the profile of the reader, or of one of the children whom the notification concerns. */
  openProfileFromNotification(dependantIds?: readonly number[]): Promise<void> {
    return this.chooseAndOpenProfile(this.withOwnId(dependantIds));
  }

  /** Opens the profile of one of these people. If there are several, the person chooses. */
  private async chooseAndOpenProfile(userAccountIds: number[]): Promise<void> {
    const people = await this.loadContacts(userAccountIds);
    const profileId = await this.chooseProfile(people);
    if (profileId) {
      await this.members.open(profileId);
    }
  }

  /** Returns the id of the chosen person, or that of the only one. Without any people, it is that of the reader. */
  private async chooseProfile(people: Contact[]): Promise<number | undefined> {
    const hasChoice = people.length > 1;
    if (!hasChoice) {
      const person = people[0] ?? this.account.getCurrentUser();
      return person.userAccountId;
    }
    const options = people.map((person) => ({ label: fullName(person), value: person.userAccountId }));
    return this.sheets.choose('chatView.whoseProfile', options);
  }

  private withOwnId(dependantIds: readonly number[] = []): number[] {
    return [...dependantIds, this.account.getCurrentUser().userAccountId];
  }

  /** Waits for the address book, which may still be loading on a new device, and finds these people in it. */
  private async loadContacts(userAccountIds: number[]): Promise<Contact[]> {
    await firstValueFrom(this.addressBook.full2022AddressBookReady.pipe(filter(Boolean)));
    const uniqueIds = [...new Set(userAccountIds)];
    return uniqueIds.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
  }

  /** Asks whether one of these people should join the team to which a link such as "join:team:123" leads. */
  private async askToJoin(link: string, userAccountIds: number[], messageId?: number): Promise<void> {
    const team = await this.findTeamOfLink(link);
    const invitedPeople = await this.loadContacts(userAccountIds);
    if (!team) {
      await this.toasts.presentToast('chatView.join.gone');
      return;
    }
    const people = this.addChildrenOfReader(invitedPeople);
    if (!people.length) return;

    const alert = await this.createJoinAlert(team, people);
    await alert.present();
    const { role, data } = await alert.onDidDismiss<MemberAlertResult>();
    if (role !== 'yes') return;

    const chosenPerson =
      people.length === 1 ? people[0] : people.find((person) => person.userAccountId === data?.values);
    if (chosenPerson) {
      await this.joinTeam(chosenPerson, team, messageId);
    } else {
      await this.toasts.presentToast('chatView.join.pleaseChoose');
    }
  }

  /**
   * If only the signed-in person is invited, their children can join in their place. Clubs often invite the parents of
   * young children, who have no email address or phone number.
   */
  private addChildrenOfReader(invitedPeople: Contact[]): Contact[] {
    const user = this.account.getCurrentUser();
    const isReaderInvitedAlone =
      invitedPeople.length === 1 && invitedPeople[0]?.userAccountId === user.userAccountId;
    if (!isReaderInvitedAlone) return invitedPeople;

    const { addressBookId } = this.account.clubService.getCurrentClub();
    const children = dependantIdsOf(user, addressBookId)
      .flatMap((id) => this.addressBook.getContactSync(id) ?? [])
      .filter((child) => !isWaiting(child) && !isDeletedMember(child));
    return [...children, ...invitedPeople];
  }

  private async findTeamOfLink(link: string): Promise<ContactLabel | undefined> {
    const [, teamId] = /^join:team.(\d+)$/.exec(link) ?? [];
    const teams = await firstDefinedValue(this.labels.labels);
    return teams.find(
      (team) => team.contactLabelId === Number(teamId) && isLive(team) && isInCurrentSeason(team),
    );
  }

  private createJoinAlert(team: ContactLabel, people: Contact[]) {
    const headerKey = team.displayTeam ? 'chatView.join.team' : 'chatView.join.group';
    const isChoice = people.length > 1;
    const options = people.map(({ userAccountId, firstName, lastName }) => ({
      type: 'radio' as const,
      name: `user${userAccountId}`,
      label: fullName({ firstName, lastName }),
      value: userAccountId,
    }));
    return this.alerts.create({
      header: this.language.text(headerKey, { name: team.name }),
      message: isChoice ? this.language.text('chatView.join.choose') : this.explainForChild(people[0]),
      inputs: isChoice ? options : [],
      buttons: [
        { text: 'No', role: 'cancel' },
        { text: 'Yes', role: 'yes' },
      ],
    });
  }

  /** The text that tells parents which of their children would join. Undefined if the signed-in person would join. */
  private explainForChild(person: Contact | undefined) {
    const isChild = person && person.userAccountId !== this.account.getCurrentUser().userAccountId;
    if (!isChild) return undefined;
    return markup`<strong>${this.language.text('chatView.join.about')}</strong> ${fullName(person)}`;
  }

  /**
   * If the chat belongs to a child of the person, returns only that child's id. Otherwise returns the ids of all members
   * of the family who are in the chat.
   */
  private familyIdsInChat(conversation: Conversation | undefined): number[] {
    if (!conversation) return [];

    const user = this.account.getCurrentUser();
    const dependantIds = relativeIds(user.dependants, conversation.addressBookId);
    const familyIds = new Set([user.userAccountId, ...dependantIds]);
    const familyInChat = conversation.conversationUsers.filter(
      (participant) => isInConversation(participant) && familyIds.has(participant.userAccountId),
    );
    const child = familyInChat.find(({ primaryUser }) => primaryUser);
    return child ? [child.userAccountId] : familyInChat.map(({ userAccountId }) => userAccountId);
  }

  private async joinTeam(member: Contact, team: ContactLabel, messageId?: number): Promise<void> {
    const club = this.account.clubService.getCurrentClub();
    const stay = false;
    await this.roles.assignRole(member, team, club, stay, messageId);
  }
}
