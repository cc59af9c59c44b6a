import { inject, Service } from '@angular/core';
import { memberPicker } from '@app/contacts/contacts.screens';
import { AddContactService } from '@app/contacts/data/add-contact.service';
import { createNonMemberContact } from '@app/contacts/data/address-book';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { StoredEventsService } from '@app/events/data/stored-events.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService, SUPPORT_CLUB } from '@app/session/data/club.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { RightsService } from '@app/session/data/rights.service';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import { wasMemberWhenSent } from '@common/conversations';
import { firstDefinedValue } from '@common/loadable';
import { isDeletedMember, isInCurrentSeason, isLive, isWaiting } from '@common/members';
import { MINUTE_MS } from '@common/time';
import { ChatType, type Conversation, type ConversationMessage, type LinkPreview } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { filter } from 'rxjs';
import {
  broadcastComposer,
  chatOptionsExplainer,
  newChat,
  newGroupChat,
  type SavedList,
} from '../chats.screens';
import type { ConversationInput } from './chat-creation.service';
import { describeConversation, type DisplayContext } from './conversation-display';
import { emojisForCongratulations, rainEmojis } from './easter-egg';
import { SupportQuestionService } from './support-question.service';

/** Who a new chat is with: a member's id, a team, or the data of a new group or of a match's chat. */
export type ChatTarget = number | ContactLabel | ConversationInput;

/** Older messages don't start the confetti any more. */
const CONFETTI_MAX_AGE_MS = MINUTE_MS;
/** The account that replaces people whose data was erased. */
const ARCHIVE_USER = 100;
/** Finds a link to a web page, such as "www.example.org". */
const WEB_LINK = /\b(?:[a-z]{3,9}:(?:\/\/)?|www\.)[a-z\d.-]+/i;
const WEEKDAY_FORMAT = 'cccc';
const FULL_DATE_FORMAT = { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' } as const;
/** For messages of the last days, the weekday is enough. */
const MAX_DAYS_WITH_WEEKDAY = 5;

/** Finds this season's version of a team or group. Returns undefined if it was deleted. */
function findTeamOfCurrentSeason(
  contactLabelId: number,
  labels: readonly ContactLabel[],
): ContactLabel | undefined {
  const label = labels.find((other) => other.contactLabelId === contactLabelId);
  if (!label) return undefined;
  if (isInCurrentSeason(label)) return isLive(label) ? label : undefined;
  return label.newSeasonId ? findTeamOfCurrentSeason(label.newSeasonId, labels) : undefined;
}

/** Reads a parameter after the "#" in a URL, such as "chatId" in "#chatId=5&detail=1". */
function readHashParameter(url: string, name: string): string | null {
  const textAfterHash = url.slice(url.indexOf('#') + 1);
  const parameters = textAfterHash.split('&').map((parameter) => parameter.split('='));
  const [, value] = parameters.filter(([key]) => key === name).at(-1) ?? [];
  return value === undefined ? null : decodeURIComponent(value);
}

/** Functions for chats, for lists of chats, and for pages that start a chat. */
@Service()
export class ChatUtilsService {
  private readonly contactCreator = inject(AddContactService);
  private readonly rights = inject(RightsService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(StoredEventsService);
  private readonly labels = inject(ContactLabelService);
  private readonly modals = inject(ModalService);
  private readonly resolution = inject(ResolutionService);
  private readonly supportQuestion = inject(SupportQuestionService);
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);

  /** How long a member is shown as typing or online, in milliseconds. */
  readonly STATUS_TIME = 6000;

  /** The contacts of the support and of the account for erased people. They are the same in every club. */
  private readonly permanentContacts = new Map<number, Contact>();

  constructor() {
    inject(StoreWorkerAdapterService)
      .clubIsLoaded.pipe(filter(Boolean))
      .subscribe(() => {
        for (const id of this.permanentContactIds) {
          void this.missingContact(id);
        }
      });
  }

  private get permanentContactIds(): number[] {
    return [this.clubs.SUPPORT_USER.userAccountId, ARCHIVE_USER];
  }

  /**
   * Asks what kind of chat to start, and with whom. Returns undefined if the person cancels or is sent to another page.
   */
  async showNewChatOptions(user: CurrentUser): Promise<ChatTarget | undefined> {
    const chatType = await this.modals.open(newChat, {}, bottomSheet);
    return chatType && this.startNew(chatType, user);
  }

  /** Does the same as `showNewChatOptions()`, but first explains each kind of chat. */
  async explainChatOptions(user: CurrentUser): Promise<ChatTarget | undefined> {
    const chatType = await this.modals.open(chatOptionsExplainer, { priority: '' });
    return chatType && this.startNew(chatType, user);
  }

  /**
   * Asks with whom to start a chat of this kind. Returns undefined if the person cancels or is sent to another page.
   */
  async startNew(chatType: ChatType, user: CurrentUser): Promise<ChatTarget | undefined> {
    switch (chatType) {
      case ChatType.INDIVIDUAL:
        return this.chooseMember();
      case ChatType.GROUP:
        return this.chooseGroupMembers();
      case ChatType.TEAM:
        return this.chooseTeam(user);
      case ChatType.BROADCAST:
        await this.startBroadcast(user);
        return undefined;
      case ChatType.EVENT:
        await this.explainEventChats();
        return undefined;
      case ChatType.SUPPORT: {
        const wantsSupport = await this.confirmSupportChat(user);
        return wantsSupport ? this.clubs.SUPPORT_USER.userAccountId : undefined;
      }
      default:
        return undefined;
    }
  }

  private async explainEventChats(): Promise<void> {
    void this.alerts.showMessage('chatView.eventChatHeading', 'chatView.eventChatMessage');
  }

  async newChatForContactLabel(contactLabel: ContactLabel): Promise<ConversationInput | undefined> {
    const modalStyle = this.resolution.isMobileResolution ? {} : bottomSheet;
    return this.modals.open(newGroupChat, { contactLabel }, modalStyle);
  }

  /** Lets the person choose a member, or add a new one to the club. Returns the member's id. */
  private async chooseMember(): Promise<number | undefined> {
    const isAdministrator = this.rights.rights().clubAdmin;
    const result = await this.modals.open(memberPicker, { action: 'newChat', isManager: isAdministrator });
    const isMemberId = typeof result === 'number';
    if (isMemberId) return result;

    const wantsToAddMember = result === 'selectedNew';
    return wantsToAddMember ? this.addMember() : undefined;
  }

  /** Lets the person add a member to the club. Returns the new member's id, or undefined if they cancel. */
  private async addMember(): Promise<number | undefined> {
    let newMemberId: number | undefined;
    await this.contactCreator.showOptions(undefined, ({ userAccountId }) => {
      newMemberId ??= userAccountId;
    });
    return newMemberId;
  }

  /**
   * Opens the member picker, followed by the page for the group's name. The modal closes with the result of that second
   * page.
   */
  async chooseGroupMembers(chosenIds: number[] = []): Promise<ConversationInput | undefined> {
    const inputs = { action: 'newGroup', allowMultiple: true, chosenIds, next: newGroupChat } as const;
    const result: unknown = await this.modals.open(memberPicker, inputs, { hasPageStack: true });
    if (result === 'selectedNew') {
      await this.contactCreator.showOptions();
    }
    const isNewGroup = typeof result === 'object' && result && 'subject' in result;
    return isNewGroup ? (result as ConversationInput) : undefined;
  }

  private async chooseTeam(user: CurrentUser): Promise<ContactLabel | undefined> {
    if (isWaiting(user)) {
      void this.toasts.presentToast('memberPicker.waitingText', 'memberPicker.waiting');
      return undefined;
    }
    const chosenTeams = await this.teamChooser.chooseTeam(user, 'chat');
    return chosenTeams?.[0];
  }

  /**
   * Asks members whether they would rather write to their club's administrators than to the support. Administrators
   * aren't asked. Neither are people who wait to be accepted, because they can't see the administrators.
   */
  private async confirmSupportChat(user: CurrentUser): Promise<boolean> {
    // This waits for the person's rights, which may not be loaded right after the start.
    const isAdministrator = await this.rights.hasAnyRight('clubAdmin');
    if (isAdministrator || isWaiting(user)) return true;
    return this.supportQuestion.confirmSupportChat(this.supportContact);
  }

  /**
   * Starts a new message to a saved list. It goes to the current members of its teams, but not to people who have left
   * the club.
   */
  async writeToSavedList(user: CurrentUser, savedList: Conversation): Promise<void> {
    const { title, sentTo: previousRecipientIds = [], chosen } = savedList;
    const teamIds = chosen?.teamIds ?? [];
    const teams = await this.findCurrentTeams(teamIds);
    // If one of the teams no longer exists, the message goes to everybody who got the previous message to this list.
    const doAllTeamsExist = chosen && teams.length === teamIds.length;
    const members = await this.findMembers(doAllTeamsExist ? chosen.memberIds : previousRecipientIds);
    const hasRecipients = members.length > 0 || teams.length > 0;
    await this.startBroadcast(user, hasRecipients ? { title, members, teams } : undefined);
  }

  /** Finds this season's versions of these teams. Teams that were deleted are left out. */
  private async findCurrentTeams(teamIds: readonly number[]): Promise<ContactLabel[]> {
    if (!teamIds.length) return [];

    const allTeams = await firstDefinedValue(this.labels.allContactLabels);
    return teamIds.flatMap((id) => findTeamOfCurrentSeason(id, allTeams) ?? []);
  }

  /** Finds the members with these ids, without those who have left the club. */
  private async findMembers(userAccountIds: readonly number[]): Promise<Contact[]> {
    const contacts = await Promise.all(
      userAccountIds.map((id) => this.addressBook.getLoadedContact(id) ?? this.missingContact(id)),
    );
    return contacts.flatMap((contact) => (contact && !isDeletedMember(contact) ? [contact] : []));
  }

  private async startBroadcast(user: CurrentUser, savedList?: SavedList): Promise<void> {
    const isAllowed = await this.canBroadcast(user);
    if (!isAllowed) {
      await this.toasts.presentToast('newChat.noBroadcasts');
      return;
    }
    const inputs = { sendType: 'broadcast', showChoice: false, isModal: true, savedList } as const;
    void this.modals.open(broadcastComposer, inputs, { id: 'push-notifications' });
  }

  /** Administrators, the support, and managers of a team or group may write to many people at once. */
  private async canBroadcast(user: CurrentUser): Promise<boolean> {
    const isSupportUser = user.userAccountId === this.clubs.SUPPORT_USER.userAccountId;
    if (this.rights.rights().clubAdmin || isSupportUser) return true;

    // In a club without teams, `getLabelsIManage()` would never emit anything.
    const hasManagerRole = user.addressLabels?.some((role) => isLive(role) && role.clubRole.isManager);
    if (!hasManagerRole) return false;

    const managedTeams = await firstDefinedValue(this.labels.getLabelsIManage(user.addressLabels));
    return managedTeams.length > 0;
  }

  /** The heading above the first message of each day, such as "Today" or "Tuesday". Empty for all other messages. */
  calcDayHeader(index: number, messages: readonly ConversationMessage[], zone?: string): string {
    const message = messages[index];
    if (!message) return '';

    const day = this.dayOf(message, zone);
    const previousMessage = messages[index - 1];
    const isFirstOfDay = !previousMessage || !this.dayOf(previousMessage, zone).hasSame(day, 'day');
    return isFirstOfDay ? this.describeDay(message, zone) : '';
  }

  /** Describes the day of a message, for example as "Today" or "Tuesday". */
  private describeDay(message: ConversationMessage, zone?: string): string {
    const day = this.dayOf(message, zone);
    // The current day is read each time, because a chat may stay open past midnight.
    const today = zone
      ? this.dates.getLocal(zone).startOf('day')
      : this.dates.fromMillis(this.dates.startOfToday());
    const daysAgo = Math.round(today.diff(day, 'days').days);
    const isTodayOrYesterday = daysAgo < 2;
    if (isTodayOrYesterday) return this.dates.dayDivider(message.sentTimestamp);

    const isThisWeek = daysAgo <= MAX_DAYS_WITH_WEEKDAY;
    const dayName = isThisWeek ? day.toFormat(WEEKDAY_FORMAT) : day.toLocaleString(FULL_DATE_FORMAT);
    return dayName.charAt(0).toLocaleUpperCase() + dayName.slice(1);
  }

  private dayOf({ sentTimestamp }: ConversationMessage, zone?: string) {
    const time = this.dates.fromMillis(sentTimestamp);
    return (zone ? time.setZone(zone) : time).startOf('day');
  }

  /** All day headings, by the index of the message below them. */
  dayHeaders(messages: readonly ConversationMessage[]): Map<number, string> {
    const headers = new Map<number, string>();
    // Calculating with dates is slow, so it is done only once for each day.
    let dayStart = 0;
    let dayEnd = 0;
    messages.forEach(({ sentTimestamp }, index) => {
      const isSameDayAsPrevious = sentTimestamp >= dayStart && sentTimestamp < dayEnd;
      if (isSameDayAsPrevious) return;

      const day = this.dates.fromMillis(sentTimestamp).startOf('day');
      dayStart = day.toMillis();
      dayEnd = day.plus({ days: 1 }).toMillis();
      headers.set(index, this.calcDayHeader(index, messages));
    });
    return headers;
  }

  /**
   * Adds the latest message to the list of messages if it is missing there. Messages from before the person joined are
   * left out.
   */
  injectLatestMessage(conversation: Conversation): Conversation {
    const { latestMessage, userConversationData, messages = [] } = conversation;
    const isVisible =
      latestMessage && userConversationData && wasMemberWhenSent(userConversationData, latestMessage);
    if (!isVisible) return conversation;

    const latestId = conversation.latestMessageId ?? latestMessage.conversationMessageId;
    const isInList = messages.some(({ conversationMessageId }) => conversationMessageId === latestId);
    return isInList ? conversation : { ...conversation, messages: [...messages, latestMessage] };
  }

  injectLatestMessages(conversations: readonly Conversation[]): Conversation[] {
    return conversations.map((conversation) => this.injectLatestMessage(conversation));
  }

  /**
   * Gets a preview of the page to which a text links, or false if there is none. Errors are shown unless `quiet` is
   * set.
   */
  async getUrlScrape(text: string, quiet = false): Promise<LinkPreview | false> {
    const hasLink = !text.includes('@') && WEB_LINK.test(text);
    if (!hasLink) return false;

    try {
      const request = { scrapeUrl: text, scrapeUrlOutput: 'test2' } as const;
      return await this.socket.request('scrapeUrl', request, { noDuplicates: true });
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;

      if (!quiet && isWorthReporting(error)) {
        void this.toasts.presentToast(error.message);
      }
      return false;
    }
  }

  /**
   * Adds a line with the current status to a conversation, such as who is typing. After `STATUS_TIME`, `onStatusEnd`
   * receives the conversation without this line.
   */
  timeOutStatus(
    conversationId: number,
    conversations: readonly Conversation[],
    onStatusEnd: (conversation: Conversation) => void,
  ): Conversation | undefined {
    const conversation = conversations.find((other) => other.conversationId === conversationId);
    if (!conversation) return undefined;

    const withoutStatus = { ...conversation, info: undefined };
    const { statusJSON: status } = conversation;
    if (!status) return withoutStatus;

    setTimeout(() => onStatusEnd(withoutStatus), this.STATUS_TIME);
    const message = `${status.firstName} ${status.text}`;
    return { ...conversation, info: { message, style: 'alert' } };
  }

  /** Loads a person who may not be in the address book, such as Brivel's support. */
  async missingContact(userAccountId: number): Promise<Contact | undefined> {
    const storedContact = this.permanentContacts.get(userAccountId);
    if (storedContact) return storedContact;

    const [contact] = await this.addressBook.getMissingContact(userAccountId);
    if (contact && this.permanentContactIds.includes(userAccountId)) {
      this.permanentContacts.set(userAccountId, contact);
    }
    return contact;
  }

  get supportContact(): Contact {
    const { SUPPORT_USER } = this.clubs;
    const loadedContact = this.permanentContacts.get(SUPPORT_USER.userAccountId);
    if (loadedContact) return loadedContact;
    return createNonMemberContact({ ...SUPPORT_USER, isSupportUser: true }, SUPPORT_USER.addressBookId);
  }

  /**
   * The club of a conversation. Requests name it, so that they are answered even if the person changes to another club.
   */
  clubOf({ addressBookId }: Pick<Conversation, 'addressBookId'>): { club: string } {
    const clubRecord = this.clubs.getClubs().find((club) => club.addressBookId === addressBookId);
    return { club: clubRecord?.club ?? SUPPORT_CLUB };
  }

  /** The chats of a club and those with the support, with the latest first. */
  conversationClubFilter(
    conversations: readonly Conversation[],
    club: Pick<ClubRecord, 'addressBookId'> | undefined,
  ): Conversation[] {
    if (!club) return [];

    const addressBookIds = [club.addressBookId, this.clubs.SUPPORT_USER.addressBookId];
    const lastSentTimestamp = ({ latestMessage }: Conversation) => latestMessage?.sentTimestamp ?? -1;
    return conversations
      .filter(({ addressBookId }) => addressBookIds.includes(addressBookId))
      .sort((first, second) => lastSentTimestamp(second) - lastSentTimestamp(first));
  }

  /** A copy of `target`, with all fields of `source` that aren't empty. */
  updateConvoMessage<Message extends Partial<ConversationMessage>>(
    target: Message,
    source: Message,
  ): Message {
    const filledFields = Object.entries(source).filter(([, value]) => value);
    return { ...target, ...Object.fromEntries(filledFields) };
  }

  /** Adds the title, type and picture that this person sees. */
  updateConversationUserProfiles(conversation: Conversation, context: DisplayContext): Conversation {
    return { ...conversation, ...describeConversation(conversation, context) };
  }

  updateConversationsUserProfiles(
    conversations: readonly Conversation[],
    context: DisplayContext,
  ): Conversation[] {
    return conversations.map((conversation) => this.updateConversationUserProfiles(conversation, context));
  }

  createDisplayContext(user: CurrentUser, labels: readonly ContactLabel[]): DisplayContext {
    const labelsById = new Map(labels.map((label) => [label.contactLabelId, label]));
    return {
      user,
      supportContact: this.supportContact,
      findContact: (userAccountId) => this.addressBook.getContactSync(userAccountId),
      findLabel: (contactLabelId) => labelsById.get(contactLabelId),
      findEvent: (eventFixtureId) => this.events.findById(eventFixtureId),
    };
  }

  /** Reads a parameter after the "#" in the page's URL. */
  findGetParameter(name: string): string | null {
    return readHashParameter(location.href, name);
  }

  countChar(text: string, pattern: string): number {
    return text.match(new RegExp(pattern, 'g'))?.length ?? 0;
  }

  /** Shows confetti for a new message with congratulations. */
  checkEasterEgg({ message, sentTimestamp, statusMessage }: ConversationMessage): void {
    const isRecent = Date.now() - sentTimestamp <= CONFETTI_MAX_AGE_MS;
    if (statusMessage || !isRecent) return;

    const emojis = emojisForCongratulations(message);
    if (emojis) {
      rainEmojis(emojis, this.randomInRange);
    }
  }

  randomInRange(min: number, max: number): number {
    return min + Math.random() * (max - min);
  }
}
