import { inject, Injectable } from '@angular/core';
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
import { ClubService } from '@app/session/data/club.service';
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
import type { ConversationInput } from './chat.service';
import { describeConversation, type DisplayContext } from './conversation-display';
import { emojisForCongratulations, rainEmojis } from './easter-egg';
import { SupportQuestionService } from './support-question.service';

/** Who a new chat is with: a member's id, a team, or the data of a new group or of a match's chat. */
export type ChatTarget = number | ContactLabel | ConversationInput;

/** Only messages newer than this can start the confetti. */
const CONFETTI_MAX_AGE_MS = MINUTE_MS;
/** The account that replaces people whose data was erased. */
const ARCHIVE_USER = 100;
/** Finds a link to a web page, such as "www.example.org". */
const WEB_LINK = /\b(?:[a-z]{3,9}:(?:\/\/)?|www\.)[a-z\d.-]+/i;

/** The team or group in the current season, as each season may have its own copy. Undefined if it was deleted. */
function findCurrentLabel(contactLabelId: number, labels: readonly ContactLabel[]): ContactLabel | undefined {
  const label = labels.find((one) => one.contactLabelId === contactLabelId);
  if (!label || isInCurrentSeason(label)) return label && isLive(label) ? label : undefined;
  return label.newSeasonId ? findCurrentLabel(label.newSeasonId, labels) : undefined;
}

/** Functions for chats, for lists of chats, and for pages that start a chat. */
@Injectable({ providedIn: 'root' })
export class ChatUtilsService {
  private readonly contactCreator = inject(AddContactService);
  private readonly access = inject(RightsService);
  private readonly rights = this.access.rights;
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(StoredEventsService);
  private readonly labels = inject(ContactLabelService);
  private readonly modals = inject(ModalService);
  private readonly resolution = inject(ResolutionService);
  private readonly supportQuestion = inject(SupportQuestionService);
  private readonly teams = inject(ChooseTeamService);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  /** How long a member is shown as typing or online, in milliseconds. */
  readonly STATUS_TIME = 6000;

  private readonly lastingContacts = new Map<number, Contact>();

  constructor() {
    inject(StoreWorkerAdapterService)
      .clubIsLoaded.pipe(filter(Boolean))
      .subscribe(() => {
        for (const id of [this.clubs.SUPPORT_USER.userAccountId, ARCHIVE_USER]) {
          void this.missingContact(id);
        }
      });
  }

  /**
   * Asks what kind of chat to start, and with whom. Returns undefined if the person cancels or is sent to another page.
   */
  async showNewChatOptions(user: CurrentUser): Promise<ChatTarget | undefined> {
    const kind = await this.modals.open(newChat, {}, bottomSheet);
    return kind && this.startNew(kind, user);
  }

  /** Does the same as `showNewChatOptions()`, but first explains each kind of chat. */
  async explainChatOptions(user: CurrentUser): Promise<ChatTarget | undefined> {
    const kind = await this.modals.open(chatOptionsExplainer, { priority: '' });
    return kind && this.startNew(kind, user);
  }

  /**
   * Asks with whom to start a chat of this kind. Returns undefined if the person cancels or is sent to another page.
   */
  async startNew(kind: ChatType, user: CurrentUser): Promise<ChatTarget | undefined> {
    const isManager = this.rights().clubAdmin;
    switch (kind) {
      case ChatType.INDIVIDUAL:
        return this.chooseMember(isManager);
      case ChatType.GROUP:
        return this.chooseGroupMembers();
      case ChatType.TEAM:
        if (isWaiting(user)) {
          void this.toasts.presentToast('memberPicker.waitingText', 'memberPicker.waiting');
          return undefined;
        }
        return (await this.teams.chooseTeam(user, 'chat'))?.[0];
      case ChatType.BROADCAST:
        await this.startBroadcast(user);
        return undefined;
      case ChatType.EVENT:
        await this.explainEventChats();
        return undefined;
      case ChatType.SUPPORT: {
        // Right after the app starts, the person's rights may not be loaded yet.
        const isAdministrator = await this.access.hasAnyRight('clubAdmin');
        // Others are asked whether they would rather write to their club's administrators. People who wait to be
        // accepted can't see these.
        const isDecided = isAdministrator || isWaiting(user);
        const wantsSupport = isDecided || (await this.supportQuestion.ask(this.supportContact));
        return wantsSupport ? this.clubs.SUPPORT_USER.userAccountId : undefined;
      }
      default:
        return undefined;
    }
  }

  async newChatForContactLabel(contactLabel: ContactLabel): Promise<ConversationInput | undefined> {
    return this.modals.open(
      newGroupChat,
      { contactLabel },
      this.resolution.isMobileResolution ? {} : bottomSheet,
    );
  }

  private async chooseMember(isManager: boolean): Promise<number | undefined> {
    const picked = await this.modals.open(memberPicker, { action: 'newChat', isManager });
    if (typeof picked === 'number') return picked;
    if (picked !== 'selectedNew') return undefined;
    return new Promise((chosen) => {
      const asked = this.contactCreator.showOptions(undefined, ({ userAccountId }) => chosen(userAccountId));
      void asked.then(() => chosen(undefined));
    });
  }

  /**
   * Opens the member picker, followed by the page for the group's name. The modal closes with the result of that second
   * page.
   */
  private async chooseGroupMembers(): Promise<ConversationInput | undefined> {
    const inputs = { action: 'newGroup', allowMultiple: true, next: newGroupChat } as const;
    const made: unknown = await this.modals.open(memberPicker, inputs, { hasPageStack: true });
    if (made === 'selectedNew') {
      await this.contactCreator.showOptions();
    }
    return typeof made === 'object' && made && 'subject' in made ? (made as ConversationInput) : undefined;
  }

  /**
   * Starts a new message to a saved list. It goes to the current members of its teams, but not to people who have left
   * the club.
   */
  async writeToSavedList(user: CurrentUser, { title, sentTo = [], chosen }: Conversation): Promise<void> {
    const labels = chosen?.teamIds.length ? await firstDefinedValue(this.labels.allContactLabels) : [];
    const teams = (chosen?.teamIds ?? []).flatMap((id) => findCurrentLabel(id, labels) ?? []);
    // If one of the teams no longer exists, the message goes to everybody who got the last one.
    const isWhole = chosen && teams.length === chosen.teamIds.length;
    const found = await Promise.all(
      (isWhole ? chosen.memberIds : sentTo).map(
        (id) => this.addressBook.getContactSync(id, true) ?? this.missingContact(id),
      ),
    );
    const members = found.filter((member) => !!member && !isDeletedMember(member)) as Contact[];
    await this.startBroadcast(user, members.length || teams.length ? { title, members, teams } : undefined);
  }

  private async startBroadcast(user: CurrentUser, savedList?: SavedList): Promise<void> {
    if (!(await this.canBroadcast(user))) {
      return this.toasts.presentToast('newChat.noBroadcasts');
    }
    const inputs = { sendType: 'broadcast', showChoice: false, isModal: true, savedList } as const;
    void this.modals.open(broadcastComposer, inputs, { id: 'push-notifications' });
  }

  private async explainEventChats(): Promise<void> {
    void this.alerts.showMessage('chatView.eventChatHeading', 'chatView.eventChatMessage');
  }

  /** Administrators, the support, and managers of a team or group may write to many people at once. */
  private async canBroadcast(user: CurrentUser): Promise<boolean> {
    if (this.rights().clubAdmin) return true;
    if (user.userAccountId === this.clubs.SUPPORT_USER.userAccountId) return true;
    // In a club without teams, the request below would never be answered.
    const leads = user.addressLabels?.some((place) => isLive(place) && place.clubRole.isManager);
    if (!leads) return false;
    return (await firstDefinedValue(this.labels.getTeamsIManage(user.addressLabels, true))).length > 0;
  }

  /** The heading above the first message of each day, such as "Today" or "Tuesday". Empty for all other messages. */
  calcDayHeader(index: number, messages: readonly ConversationMessage[], zone?: string): string {
    const dayOf = (message: ConversationMessage) => {
      const time = this.dates.fromMillis(message.sentTimestamp);
      return (zone ? time.setZone(zone) : time).startOf('day');
    };
    const message = messages[index];
    if (!message) return '';

    const day = dayOf(message);
    const before = messages[index - 1];
    if (before && dayOf(before).hasSame(day, 'day')) return '';

    // The current day is read each time, because a chat may stay open past midnight.
    const today = this.dates.fromMillis(this.dates.startOfToday());
    const ago = Math.round((zone ? this.dates.getLocal(zone).startOf('day') : today).diff(day, 'days').days);
    if (ago < 2) return this.dates.dayDivider(message.sentTimestamp);

    const name = ago <= 5 ? day.toFormat('cccc') : day.toLocaleString(FULL_DATE_FORMAT);
    return name.charAt(0).toLocaleUpperCase() + name.slice(1);
  }

  /** All day headings, by the index of the message below them. */
  dayHeaders(messages: readonly ConversationMessage[]): Map<number, string> {
    const headers = new Map<number, string>();
    // Calculating with dates is slow, so it is done only once for each day.
    let [begins, ends] = [0, 0];
    messages.forEach(({ sentTimestamp }, at) => {
      if (sentTimestamp >= begins && sentTimestamp < ends) return;
      const day = this.dates.fromMillis(sentTimestamp).startOf('day');
      [begins, ends] = [day.toMillis(), day.plus({ days: 1 }).toMillis()];
      headers.set(at, this.calcDayHeader(at, messages));
    });
    return headers;
  }

  /**
   * Adds the latest message to the list of messages if it is missing there. Messages from before the person joined are
   * left out.
   */
  injectLatestMessage(conversation: Conversation): Conversation {
    const { latestMessage, userConversationData, messages } = conversation;
    if (!latestMessage || !userConversationData || !wasMemberWhenSent(userConversationData, latestMessage)) {
      return conversation;
    }
    const id = conversation.latestMessageId ?? latestMessage.conversationMessageId;
    if (messages?.some(({ conversationMessageId }) => conversationMessageId === id)) return conversation;
    return { ...conversation, messages: [...(messages ?? []), latestMessage] };
  }

  injectLatestMessages(conversations: readonly Conversation[]): Conversation[] {
    return conversations.map((conversation) => this.injectLatestMessage(conversation));
  }

  /**
   * Gets a preview of the page to which a text links, or false if there is none. Errors are shown unless `quiet` is
   * set.
   */
  async getUrlScrape(text: string, quiet = false): Promise<LinkPreview | false> {
    if (text.includes('@') || !WEB_LINK.test(text)) return false;
    const asked = { scrapeUrl: text, scrapeUrlOutput: 'test2' } as const;
    try {
      return await this.wss.request('scrapeUrl', asked, { noDuplicates: true });
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (!quiet && isWorthReporting(error)) {
        void this.toasts.presentToast(error.message);
      }
      return false;
    }
  }

  /**
   * Adds a line with the current status to a conversation, such as who is typing. After `STATUS_TIME`, `callback`
   * receives the conversation without this line.
   */
  timeOutStatus(
    conversationId: number,
    conversations: readonly Conversation[],
    callback: (conversation: Conversation) => void,
  ): Conversation | undefined {
    const conversation = conversations.find((other) => other.conversationId === conversationId);
    if (!conversation) return undefined;

    const { statusJSON } = conversation;
    if (!statusJSON) return { ...conversation, info: undefined };

    setTimeout(() => callback({ ...conversation, info: undefined }), this.STATUS_TIME);
    const message = `${statusJSON.firstName} ${statusJSON.text}`;
    return { ...conversation, info: { message, style: 'alert' } };
  }

  /** Loads a person who may not be in the address book, such as Brivel's support. */
  async missingContact(userAccountId: number): Promise<Contact | undefined> {
    const known = this.lastingContacts.get(userAccountId);
    if (known) return known;

    const [contact] = await this.addressBook.getMissingContact(userAccountId);
    const isLasting = [this.clubs.SUPPORT_USER.userAccountId, ARCHIVE_USER].includes(userAccountId);
    if (contact && isLasting) {
      this.lastingContacts.set(userAccountId, contact);
    }
    return contact;
  }

  /** Brivel's support as a contact. */
  get supportContact(): Contact {
    const { SUPPORT_USER } = this.clubs;
    const known = this.lastingContacts.get(SUPPORT_USER.userAccountId);
    return (
      known ?? createNonMemberContact({ ...SUPPORT_USER, isSupportUser: true }, SUPPORT_USER.addressBookId)
    );
  }

  /** The chats of a club and those with the support, with the latest first. */
  conversationClubFilter(
    conversations: readonly Conversation[],
    club: Pick<ClubRecord, 'addressBookId'> | undefined,
  ): Conversation[] {
    if (!club) return [];
    const shown = [club.addressBookId, this.clubs.SUPPORT_USER.addressBookId];
    const latest = ({ latestMessage }: Conversation) => latestMessage?.sentTimestamp ?? -1;
    return conversations
      .filter(({ addressBookId }) => shown.includes(addressBookId))
      .sort((one, other) => latest(other) - latest(one));
  }

  /** A copy of `target`, with all fields of `source` that aren't empty. */
  updateConvoMessage<Message extends Partial<ConversationMessage>>(
    target: Message,
    source: Message,
  ): Message {
    const said = Object.entries(source).filter(([, value]) => value);
    return { ...target, ...Object.fromEntries(said) };
  }

  /** Adds the title, type and picture that this person sees. */
  updateConversationUserProfiles(conversation: Conversation, around: DisplayContext): Conversation {
    return { ...conversation, ...describeConversation(conversation, around) };
  }

  updateConversationsUserProfiles(
    conversations: readonly Conversation[],
    around: DisplayContext,
  ): Conversation[] {
    return conversations.map((conversation) => this.updateConversationUserProfiles(conversation, around));
  }

  /** Everything on the device that is needed to name conversations. */
  createDisplayContext(user: CurrentUser, labels: readonly ContactLabel[]): DisplayContext {
    const byId = new Map(labels.map((label) => [label.contactLabelId, label]));
    return {
      user,
      supportContact: this.supportContact,
      findContact: (id) => this.addressBook.getContactSync(id),
      findLabel: (id) => byId.get(id),
      findEvent: (id) => this.events.get(id),
    };
  }

  /** Reads a parameter after the "#" in the page's address. */
  findGetParameter(name: string): string | null {
    const { href } = location;
    const pairs = href
      .slice(href.indexOf('#') + 1)
      .split('&')
      .map((pair) => pair.split('='));
    const value = pairs.filter(([key]) => key === name).at(-1)?.[1];
    return value === undefined ? null : decodeURIComponent(value);
  }

  countChar(text: string, pattern: string): number {
    return text.match(new RegExp(pattern, 'g'))?.length ?? 0;
  }

  /** Shows confetti for a new message with congratulations. */
  checkEasterEgg({ message, sentTimestamp, statusMessage }: ConversationMessage): void {
    const signs =
      statusMessage || Date.now() - sentTimestamp > CONFETTI_MAX_AGE_MS
        ? undefined
        : emojisForCongratulations(message);
    if (signs) {
      rainEmojis(signs, this.randomInRange);
    }
  }

  randomInRange(min: number, max: number): number {
    return min + Math.random() * (max - min);
  }
}

const FULL_DATE_FORMAT = { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' } as const;
