import { inject, Service } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { injectLater } from '@app/platform/data/inject-later';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { SimpleScoreService } from '@app/shared/data/simple-score.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { isSelected } from '@common/events';
import { dependantIdsOf, managerLabelIds } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { Competition, EventFixture, EventUser } from '@common/wire/events';
import { NavController } from '@ionic/angular/nav-controller';
import { EventFixtureService } from './event-fixture.service';
import { EventPickersService } from './event-pickers.service';
import { eventTable, invitedPeopleTable } from './event-tables';
import { takesPartThemselves } from './invite-summary';
import { answerOrTicket } from './invited';

/** A list of an event's people, such as those with the same answer. */
export type InviteList =
  'invited' | 'selected' | 'notSelected' | 'available' | 'maybe' | 'notAvailable' | 'unknown' | 'attendance';

/** Sends messages to the people of an event, and downloads its lists. */
@Service()
export class EventMessagesService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly clubs = inject(ClubService);
  private readonly contactLabels = toSignal(inject(ContactLabelService).currentContactLabels);
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(EventFixtureService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly pickers = inject(EventPickersService);
  private readonly resolution = inject(ResolutionService);
  private readonly scores = inject(SimpleScoreService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);
  private readonly account = inject(UserAccountService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly downloads = inject(DownloadCVSService);
  private readonly loadChatService = injectLater(async () => {
    const { ChatService } = await import('@app/chats/data/chat.service');
    return ChatService;
  });

  /** Opens the chat for the selected players, their parents and the managers of their team. */
  async matchDayChat(selected: readonly EventUser[], event: EventFixture): Promise<void> {
    const { userAccountId, dependants } = this.account.getCurrentUser();
    const { eventUserStatus } = event;
    const people = eventUserStatus && this.isEventManager(event) ? [...selected, eventUserStatus] : selected;
    const family = [userAccountId, ...dependantIdsOf({ dependants }, event.addressBookId)];
    const selectedRelative = family.find((id) => people.some((user) => user.userAccountId === id));
    if (!selectedRelative) {
      void this.alerts.showMessage('events.matchDayChat.notInTeam', 'events.matchDayChat.notInTeamText');
      return;
    }

    const findChat = () => this.findAndOpenEventChat(event, true, people, selectedRelative);
    // Only a new chat needs a network. Without the loader, it might open much later, when the network is back.
    const hasChat = !!event.conversationMap?.SelectedTeam;
    const conversationId = await (hasChat ? findChat() : this.loader.withLoader(findChat));
    if (conversationId) {
      await this.openChat(conversationId);
    }
  }

  /** Whether the signed-in person manages the event, because of their role in it or on one of its teams. */
  private isEventManager({ eventUserStatus, contactLabelIds }: EventFixture): boolean {
    const roleInEvent = eventUserStatus?.userType;
    if (roleInEvent) return roleInEvent.toLowerCase() === 'manager';

    // Clubs have their own names for managers, such as "Coach", so look up the rights of the role.
    const managedTeamIds = managerLabelIds(this.account.getCurrentUser().addressLabels);
    return contactLabelIds.some((id) => managedTeamIds.has(id));
  }

  /**
   * Finds the chat of the selected players. With `create`, it creates a missing one. Returns null if there is no chat.
   */
  async findAndOpenEventChat(
    event: EventFixture,
    create: boolean,
    selected: readonly EventUser[],
    userAccountId: number,
  ): Promise<number | null> {
    const chatId = event.conversationMap?.SelectedTeam;
    if (chatId) {
      const isInTeam = selected.some((user) => user.userAccountId === userAccountId);
      if (isInTeam) return chatId;
      return create ? this.findChatOnServer(chatId) : null;
    }

    const latestEvent = await this.events.getEventFixture(event.eventFixtureId);
    if (!latestEvent) return null;

    const wasCreatedMeanwhile = !!latestEvent.conversationMap?.SelectedTeam;
    if (wasCreatedMeanwhile) {
      return this.findAndOpenEventChat(latestEvent, create, selected, userAccountId);
    }
    return create ? this.createChat(latestEvent) : null;
  }

  /** Asks the server whether the person may see the chat. If not, shows a message and returns null. */
  private async findChatOnServer(chatId: number): Promise<number | null> {
    const chats = await this.loadChatService();
    const forceReload = true;
    const { chat } = await chats.getConversation(chatId, forceReload);
    if (chat?.conversationId) return chat.conversationId;

    void this.alerts.showMessage(undefined, 'events.matchDayChat.notFound');
    return null;
  }

  private async createChat(event: EventFixture): Promise<number | null> {
    const { eventFixtureId } = event;
    const chats = await this.loadChatService();
    const chat = await chats.createOrFindConversation({
      conversationType: 'SelectedTeam',
      eventFixtureId,
    });
    if (!chat?.conversationId) return null;

    const eventWithChat = { ...event, conversationMap: { SelectedTeam: chat.conversationId } };
    await this.events.mergeEvents([eventWithChat], { knownOnly: true });
    return chat.conversationId;
  }

  /** Opens a chat from an event. If the event was opened from the list of chats, the chat replaces it. */
  async openChat(conversationId: number): Promise<void> {
    const isInChats = location.pathname.includes('app/chats');
    if (!isInChats) {
      await this.chatOpener.navToParamFake({ chatId: conversationId });
      return;
    }
    await this.pickers.closeTopModal();
    const routeSuffix = this.resolution.isMobileResolution ? '' : '-md';
    await this.navigation.navigateBack(`/app/chats/open${routeSuffix}/${conversationId}`);
  }

  /** Writes to all invited people, or to those with a certain answer, as the person chooses. */
  async messageInvited(event: EventFixture, invited: readonly EventUser[]): Promise<void> {
    const groups: [InviteList, readonly EventUser[]][] = [
      ['unknown', invited.filter((user) => !answerOrTicket(event, user))],
      ['available', invited.filter((user) => answerOrTicket(event, user) === 'Yes')],
      ['selected', invited.filter(isSelected)],
    ];
    if (event.eventType === 'Fixture') {
      // If guardians are listed, too, those of selected children mustn't read that somebody wasn't selected.
      const participants = invited.filter(takesPartThemselves);
      groups.push(['notSelected', participants.filter((user) => !isSelected(user))]);
    }
    const usefulGroups = groups.filter(([, people]) => people.length && people.length < invited.length);
    const allGroups: [InviteList, readonly EventUser[]][] = [...usefulGroups, ['invited', invited]];
    const chosenName = usefulGroups.length ? await this.chooseRecipients(allGroups) : 'invited';
    const chosenGroup = allGroups.find(([name]) => name === chosenName);
    if (chosenGroup) {
      const [name, people] = chosenGroup;
      await this.sendEventBroadcastMessage(event, people, name);
    }
  }

  /** How many people get a message from the signed-in person. */
  private recipientCount(people: readonly EventUser[]): number {
    const senderId = this.account.getCurrentUser().userAccountId;
    const recipients = this.withMemberRecords(people).filter(
      ({ contact }) => contact.userAccountId !== senderId,
    );
    return recipients.length;
  }

  private chooseRecipients(
    groups: readonly [InviteList, readonly EventUser[]][],
  ): Promise<InviteList | undefined> {
    const choices = groups.map(([name, people]) => ({
      label: this.language.text(`eventMessaging.messageAll.${name}`, { count: this.recipientCount(people) }),
      value: name,
    }));
    return this.sheets.choose('eventMessaging.toWhom', choices);
  }

  /** Sends a message to some of an event's people, or only a notification if `asNotification` is set. */
  async sendEventBroadcastMessage(
    event: EventFixture,
    invitees: readonly EventUser[],
    messageType: InviteList,
    asNotification = false,
  ): Promise<void> {
    const senderId = this.account.getCurrentUser().userAccountId;
    const recipientUserAccounts = this.withMemberRecords(invitees)
      .map(({ contact }) => contact)
      .filter(({ userAccountId }) => userAccountId !== senderId);
    const count = recipientUserAccounts.length;
    void this.toasts.presentToast(this.language.text(`eventMessaging.messageAll.${messageType}`, { count }));
    const inputs = {
      sendType: asNotification ? 'notification' : 'broadcast',
      showChoice: false,
      isModal: true,
      event,
      recipientUserAccounts,
      messageType,
    } as const;
    const { broadcastComposer } = await import('@app/chats/chats.screens');
    await this.modals.open(broadcastComposer, inputs, sidePanel);
  }

  /** Downloads a table of an event's people. */
  async inviteDataDownload(
    event: EventFixture,
    invitees: readonly EventUser[],
    listName: InviteList,
  ): Promise<void> {
    const { addressBookId } = this.clubs.getCurrentClub();
    const isMatch = event.eventType === 'Fixture';
    const teamsOf = (contact: Contact) =>
      this.contactUtils.calcTeams(contact, this.contactLabels() ?? [], addressBookId);
    const rows = this.withMemberRecords(invitees).map(({ contact, eventUser }) => ({
      contact,
      eventUser,
      teams: isMatch ? undefined : teamsOf(contact),
    }));
    const message = this.language.text(`eventDownload.downloadAll.${listName}`, { count: rows.length });
    void this.toasts.presentToast(message);
    const withAnswers = listName === 'invited';
    const { header, cells } = invitedPeopleTable(rows, event.eventType, withAnswers, this.tableText);
    await this.downloads.makeCVS(header, cells, `inviteData_${listName}`);
  }

  /** Downloads a table of events. In `competitions`, -1 stands for friendlies. */
  async download(
    events: readonly EventFixture[],
    labels: ReadonlyMap<number, ContactLabel>,
    competitions: ReadonlyMap<number, Pick<Competition, 'title'>>,
  ): Promise<void> {
    const { header, cells } = eventTable(events, {
      labels,
      competitions,
      format: (time, format) => this.dates.toFormat(time, format),
      score: (event) => this.scores.formatResult(event),
      text: this.tableText,
    });
    await this.downloads.makeCVS(header, cells, 'events');
  }

  private readonly tableText = (key: string) => this.language.text(`eventDownload.${key}`);

  /** The member records of invited people. Unknown people are left out. */
  private withMemberRecords(invitees: readonly EventUser[]): { contact: Contact; eventUser: EventUser }[] {
    return invitees.flatMap((eventUser) => {
      const contact = eventUser.contact ?? this.addressBook.getContactSync(eventUser.userAccountId);
      return contact ? [{ contact, eventUser }] : [];
    });
  }
}
