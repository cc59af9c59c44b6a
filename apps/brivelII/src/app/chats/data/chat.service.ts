/*
 * Gives callers one object for loading, syncing, sending and managing chats, and passes their
 * calls on to the more specialised services. It holds no chat data itself: conversations are read
 * from and written to the stored conversations service, and the observables it exposes belong to
 * the sync, display, count, route and sending services. A few methods add logic of their own, such
 * as choosing between the stored copy and the server, picking a single or a broadcast send,
 * caching resources, reporting a chat and listing app versions. Creating the service also starts
 * the two listeners for incoming messages and typing.
 */
import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { MINUTE_MS } from '@common/time';
import {
  ChatStatusMessage,
  POLL_TIME_MESSAGE,
  type Attachment,
  type BotOptions,
  type BroadcastList,
  type Conversation,
  type ConversationMessage,
  type ConversationUser,
  type ObjectData,
  type PollNews,
  type PollQuestion,
  type SentMessage,
  type SessionData,
  type SketchData,
} from '@common/wire/chats';
import type { Contact } from '@common/wire/contacts';
import type { ResourceTag } from '@common/wire/media';
import type { CurrentUser } from '@common/wire/session';
import type { Reply } from '@common/wire/wire';
import { firstValueFrom, type Observable } from 'rxjs';
import { ChatCreationService, ConversationInput } from './chat-creation.service';
import { ChatDisplayService } from './chat-display.service';
import { ChatDraftsService } from './chat-drafts.service';
import { ChatMembersService } from './chat-members.service';
import { runInBackground } from './chat-requests';
import { ChatRouteService } from './chat-route.service';
import { ARCHIVE_CHAT, ChatSettingsService, RESTORE_CHAT, SWITCH_ARCHIVED } from './chat-settings.service';
import { ConversationSyncService, SyncCallback } from './conversation-sync.service';
import { DeliveryReceiptsService } from './delivery-receipts.service';
import { IdleChatsService } from './idle-chats.service';
import { IncomingMessagesService } from './incoming-messages.service';
import { MessageCountsService } from './message-counts.service';
import { MessageFilesService } from './message-files.service';
import { MessagePollsService } from './message-polls.service';
import { MessagePreviewService } from './message-preview.service';
import { MessageSearchService } from './message-search.service';
import { MessageSendingService } from './message-sending.service';
import { MessageSyncService } from './message-sync.service';
import { NewPollService } from './new-poll.service';
import { QuotedMessagesService } from './quoted-messages.service';
import { ReadReceiptsService } from './read-receipts.service';
import { StoredConversationsService } from './stored-conversations.service';
import { TypingStatusService } from './typing-status.service';

/** How long the answers of `getResources()` are cached. */
const RESOURCES_CACHE_MS = MINUTE_MS;
/** `lastChatWithSupport()` returns this time if nobody has written to the support yet. */
const NO_MESSAGE_TIMESTAMP = 1;

/**
 * All chats of the signed-in person, in all their clubs. If the server refuses a request, the person sees the reason.
 *
 * Most methods only call the class that does the work, where they are also explained.
 */
@Service()
export class ChatService {
  /**
   * The injected services must stay above the public fields further down. Class fields are
   * initialised from top to bottom, and those public fields read from these.
   */
  private readonly chatRoute = inject(ChatRouteService);
  private readonly sending = inject(MessageSendingService);
  private readonly creation = inject(ChatCreationService);
  private readonly idleChats = inject(IdleChatsService);
  private readonly messageSync = inject(MessageSyncService);
  private readonly deliveryReceipts = inject(DeliveryReceiptsService);
  private readonly messageSearch = inject(MessageSearchService);
  private readonly messageFiles = inject(MessageFilesService);
  private readonly quotes = inject(QuotedMessagesService);
  private readonly messagePolls = inject(MessagePollsService);
  private readonly drafts = inject(ChatDraftsService);
  private readonly newPolls = inject(NewPollService);
  private readonly previews = inject(MessagePreviewService);
  private readonly readReceipts = inject(ReadReceiptsService);
  private readonly settings = inject(ChatSettingsService);
  private readonly members = inject(ChatMembersService);
  private readonly stored = inject(StoredConversationsService);
  private readonly clubs = inject(ClubService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly socket = inject(WebsocketService);
  private readonly toasts = inject(ToastService);
  private readonly cache = inject(SocketSubjectCacheService);
  private readonly addressBook = inject(AddressBookService);
  private readonly account = inject(UserAccountService);
  private readonly conversationSync = inject(ConversationSyncService);
  private readonly display = inject(ChatDisplayService);
  private readonly counts = inject(MessageCountsService);

  /**
   * Lets code that holds this service read the constant without its own import, for example a
   * template, which can't see module imports.
   */
  readonly POLL_TIME_MESSAGE = POLL_TIME_MESSAGE;
  /**
   * This field and the ones below are read once, when the service is created, and refer to the
   * same objects as their owners. A subscriber here therefore sees what the owning service emits.
   * If an owner later replaced its field with a new object, the old one would stay in use here.
   */
  readonly chatsReady = this.conversationSync.chatsReady;
  readonly chatsReady2022 = this.conversationSync.chatsReady2022;
  readonly openChatIdSubject = this.chatRoute.openChatIdSubject;
  readonly viewConversation = this.display.viewConversation;
  readonly lastMessageUsersMap = this.display.lastMessageUsersMap;
  readonly unreadTotal = this.counts.unreadTotal;
  readonly unsentTotal = this.counts.unsentTotal;
  readonly broadcastSubject = this.sending.broadcastSubject;

  /**
   * The field initialisers have already run when this body starts, so the services above exist
   * before the two listeners are created.
   */
  constructor() {
    // These two only react to the server, so nothing else starts them.
    inject(IncomingMessagesService);
    // The returned instance isn't kept, because creating it is all that is needed here. Removing
    // the line as an unused result would leave nothing in this class that starts it.
    inject(TypingStatusService);
  }

  /** True while an administrator views the app as another member. That member's chats stay private. */
  get adminLogin(): boolean {
    // Read from the account on each access and not stored here, so the answer follows a change of
    // the account's state.
    return this.account.isAdministratorAsMember;
  }

  /** When idle chats were last removed from the device. If it is 0, the next sync does this again. */
  get lastCleared(): number {
    return this.idleChats.lastCleared;
  }

  /**
   * Writes straight through to the idle chats service, which holds the only value, so the getter
   * returns what that service has. Setting 0 is the way to request another removal at the next
   * sync.
   */
  set lastCleared(timestamp: number) {
    this.idleChats.lastCleared = timestamp;
  }

  getViewConversations(): Observable<Conversation[] | undefined> {
    return this.display.getViewConversations();
  }

  /** Finds a conversation on the device. It is loaded from the server if it isn't there, or if `reload` is set. */
  async getConversation(conversationId: number, reload = false): Promise<{ chat?: Conversation }> {
    // A stored chat is returned without asking the server, so it can be older than the server's
    // copy. Callers that need the current state have to pass `reload`.
    const storedChat = this.stored.get(conversationId);
    if (storedChat && !reload) return { chat: storedChat };

    const loadedChat = await this.conversationSync.getConversationWs(conversationId);
    // The sync service answers false when it has no conversation to give. That becomes undefined
    // here, so callers only need to check whether `chat` is present, and they get an object in
    // either case.
    return { chat: loadedChat || undefined };
  }

  /**
   * Resolves to the conversation itself, not to an object with a `chat` field as
   * `getConversation()` does, so the two can't be swapped without changing the caller.
   */
  getStoredConversation(conversationId: number): Promise<Conversation | undefined> {
    return this.stored.loadNewestMessages(conversationId);
  }

  /** Stores a conversation. If there is already one with this id, the messages of both are kept. */
  async upsertConversation(conversation: Conversation): Promise<Conversation> {
    // The callback ignores whatever is stored already and always hands over the new conversation.
    // Combining the messages of both is left to `upsert()`, and callers should go on with the
    // conversation it returns, not with the one they passed in.
    return this.stored.upsert(conversation.conversationId, () => conversation);
  }

  findOrCreateChatWith(userAccountId: number): Promise<Conversation | undefined> {
    return this.creation.findOrCreateChatWith(userAccountId);
  }

  createOrFindConversation(input: ConversationInput): Promise<Conversation | undefined> {
    return this.creation.createOrFindConversation(input);
  }

  /**
   * When the last message was sent in a chat with the support. The result is 1 if there was none, and false if there are
   * no chats at all.
   */
  lastChatWithSupport(): number | false {
    // Only the chats in the stored list are considered, and nothing is loaded here. Before the
    // first sync has filled the list, the answer can therefore be false although the server has
    // chats.
    const chats = this.stored.list;
    // False and 1 must stay distinct: false means that nothing can be said because the list is
    // empty, while 1 is truthy and means that chats exist but none with a message to or from the
    // support.
    if (!chats.length) return false;

    const supportId = this.clubs.SUPPORT_USER.userAccountId;
    // A chat counts as soon as the support account is among its members, so a group that includes
    // the support counts too.
    const supportChats = chats.filter(({ conversationUsers }) =>
      conversationUsers.some(({ userAccountId }) => userAccountId === supportId),
    );
    // The latest message counts whoever sent it, the support included. A chat without any message
    // gets the placeholder 1, so it can't win against a real timestamp.
    const lastTimestamps = supportChats.map(
      ({ latestMessage }) => latestMessage?.sentTimestamp ?? NO_MESSAGE_TIMESTAMP,
    );
    // The extra first argument is needed when there is no support chat, as `Math.max()` without
    // arguments gives -Infinity. Timestamps 500 and 900 give max(1, 500, 900) = 900, and an empty
    // list gives max(1) = 1.
    return Math.max(NO_MESSAGE_TIMESTAMP, ...lastTimestamps);
  }

  openChatChecker(address: string): void {
    this.chatRoute.openChatChecker(address);
  }

  /**
   * Returns before the older messages are unloaded, and callers have no promise to wait for. Code
   * that runs directly after this call must not rely on them being gone.
   */
  closeConversation(conversationId: number): void {
    this.readReceipts.forgetUnreadMark(conversationId);
    runInBackground(this.stored.unloadOlderMessages(conversationId));
  }

  /**
   * Collects the positional arguments into the options object that `sync()` takes. Arguments left
   * out arrive there as undefined, not as false. The result can be undefined, so callers must
   * check it before using the list.
   */
  wsSyncConversations(
    full?: boolean,
    lastDay?: boolean,
    onResult?: SyncCallback,
    canReuseRequest?: boolean,
  ): Promise<Conversation[] | undefined> {
    return this.conversationSync.sync({ full, lastDay, onResult, canReuseRequest });
  }

  ensureAllChatsAreLoaded(): Promise<boolean> {
    return this.conversationSync.ensureAllChatsAreLoaded();
  }

  reSyncAll(onResult?: SyncCallback): Promise<void> {
    return this.conversationSync.reSyncAll(onResult);
  }

  calcResumeTime(): Promise<number | undefined> {
    return this.conversationSync.calcResumeTime();
  }

  /**
   * Gives false when there is no conversation, whereas `getConversation()` turns that into a
   * missing `chat`. Callers of this method must test for false themselves.
   */
  getConversationWs(conversationId: number, conversationHash?: string): Promise<Conversation | false> {
    return this.conversationSync.getConversationWs(conversationId, conversationHash);
  }

  mergeConversations(conversations: readonly Conversation[]): Promise<Conversation[]> {
    return this.conversationSync.mergeConversations(conversations);
  }

  cleanConversations(conversations: readonly Conversation[]): Conversation[] {
    return this.idleChats.cleanConversations(conversations);
  }

  updateNewMessageCount(): void {
    this.counts.updateNewMessageCount();
  }

  /**
   * Has an effect only for the signed-in person's own id: if that is 7, a call with 8 does
   * nothing. The count isn't set to zero here, but brought up to date in the same way as by
   * `updateNewMessageCount()`.
   */
  redisNewMessagesCount(userAccountId: number, action: 'reset'): void {
    const isOwn = userAccountId === this.account.getCurrentUser().userAccountId;
    if (isOwn && action === 'reset') {
      this.counts.updateNewMessageCount();
    }
  }

  loadStoredConversationMessages(conversationId: number): Promise<Conversation | undefined> {
    return this.messageSync.loadStoredConversationMessages(conversationId);
  }

  wsSyncMessages(conversationId: number, lastReceivedMessageId?: number): Promise<ConversationMessage[]> {
    return this.messageSync.wsSyncMessages(conversationId, lastReceivedMessageId);
  }

  wsSyncMessagesSince(conversationId: number, syncTimestamp: number): Promise<ConversationMessage[]> {
    return this.messageSync.wsSyncMessagesSince(conversationId, syncTimestamp);
  }

  wsPreviousMessages(conversationId: number): Promise<boolean> {
    return this.messageSync.wsPreviousMessages(conversationId);
  }

  /**
   * The promise only tells when the work is finished and carries no messages. The same holds for
   * `getMessage()` below, despite its name.
   */
  getMissingPrevious(conversationMessageId: number, conversationId: number): Promise<void> {
    return this.messageSync.getMissingPrevious(conversationMessageId, conversationId);
  }

  getMessage(conversationMessageId: number, conversationId: number): Promise<void> {
    return this.messageSync.getMessage(conversationMessageId, conversationId);
  }

  getMergeConversationMessages(
    conversationId: number,
    messages: readonly ConversationMessage[],
  ): Promise<Conversation | undefined> {
    return this.messageSync.getMergeConversationMessages(conversationId, messages);
  }

  withNewestMessages(conversations: readonly Conversation[], maxMessages: number): Promise<Conversation[]> {
    return this.messageSearch.withNewestMessages(conversations, maxMessages);
  }

  newMessage(message: string, chat?: Conversation): ConversationMessage {
    return this.sending.newMessage(message, chat);
  }

  prepareMessage(conversationId: number, message: string): Promise<void> {
    return this.drafts.prepareMessage(conversationId, message);
  }

  preSendMessage(message: ConversationMessage, conversation: Conversation, bot?: BotOptions): Promise<void> {
    return this.sending.preSendMessage(message, conversation, bot);
  }

  /** Sends a message to a conversation, or with `broadcast` to several people individually. */
  sendMessageMkII(
    message: ConversationMessage,
    conversation?: Conversation,
    showSentIndicator?: boolean,
    broadcast?: boolean,
    userAccountIds?: number[],
    bot?: BotOptions,
    list?: BroadcastList,
  ): Promise<SentMessage | undefined> {
    // Each branch ignores the arguments of the other. A send to a chat uses `bot` but neither the
    // recipients, the list nor the indicator; a broadcast uses those three but neither `bot` nor
    // the conversation. Without a conversation the message goes out as a broadcast even if
    // `broadcast` is false, and with a conversation and `broadcast` set it is a broadcast too.
    return conversation && !broadcast
      ? this.sending.sendToChat(message, conversation, bot)
      : this.sending.sendBroadcast(message, userAccountIds, { showSentIndicator, list });
  }

  /** Sends a message to each of these people in a chat of their own, and shows the person when it is sent. */
  sendIndividually(message: ConversationMessage, userAccountIds: number[]): Promise<SentMessage> {
    // Takes the same path as a broadcast in `sendMessageMkII()`, but the recipients are required,
    // no list is passed and the indicator is always requested.
    return this.sending.sendBroadcast(message, userAccountIds, { showSentIndicator: true });
  }

  sendMessage(message: ConversationMessage, conversation: Conversation): Promise<SentMessage | undefined> {
    return this.sending.sendMessage(message, conversation);
  }

  sendStatusMessage(key: ChatStatusMessage, conversationId: number, data?: string): Promise<void> {
    return this.sending.sendStatusMessage(key, conversationId, data);
  }

  sendPollMessage(conversationId: number): Promise<SentMessage | undefined> {
    return this.newPolls.sendPollMessage(conversationId);
  }

  sendAutoMessage(fields: Record<string, unknown>): Promise<string> {
    return this.sending.sendAutoMessage(fields);
  }

  markAsDeleted(message: ConversationMessage, conversation: Conversation): Promise<boolean> {
    return this.sending.markAsDeleted(message, conversation);
  }

  registeredDelivered(conversation: Conversation, conversationMessageId: number): void {
    this.deliveryReceipts.registeredDelivered(conversation, conversationMessageId);
  }

  viewedMessage(conversation: Conversation, conversationMessageId: number): Promise<void> {
    return this.readReceipts.viewedMessage(conversation, conversationMessageId);
  }

  markUnread(conversationId: number): Promise<boolean> {
    return this.readReceipts.markUnread(conversationId);
  }

  fetchAttachmentData(attachment: Attachment, conversation: Conversation): Promise<void> {
    return this.messageFiles.fetchAttachmentData(attachment, conversation);
  }

  fetchAttachmentsData(conversation: Conversation, conversationMessageId?: number): Promise<void> {
    return this.messageFiles.fetchAttachmentsData(conversation, conversationMessageId);
  }

  processAttachmentData(
    objectData: ObjectData,
    sketch?: SketchData,
    session?: SessionData,
  ): Promise<Conversation | undefined> {
    return this.messageFiles.processAttachmentData(objectData, sketch, session);
  }

  getMessageAttachments(message: ConversationMessage): Promise<ConversationMessage> {
    return this.messageFiles.getMessageAttachments(message);
  }

  getCustomPracticeJson(customPracticeId: number): Promise<{ sketch?: SketchData }> {
    return this.messageFiles.getCustomPracticeJson(customPracticeId);
  }

  getSessionEntityJson(sessionEntityId: number): Promise<{ session?: SessionData }> {
    return this.messageFiles.getSessionEntityJson(sessionEntityId);
  }

  wsGetMessage(
    conversation: Conversation,
    conversationMessageId: number,
  ): Promise<Reply<'getConversationMessage'> | undefined> {
    return this.quotes.wsGetMessage(conversation, conversationMessageId);
  }

  fetchQuoted(conversation: Conversation): Promise<void> {
    return this.quotes.fetchQuoted(conversation);
  }

  fetchPollData(
    message: ConversationMessage,
    returnMessage?: boolean,
  ): Promise<ConversationMessage | undefined> {
    return this.messagePolls.fetchPollData(message, returnMessage);
  }

  fetchPollsData(conversation: Conversation): Promise<void> {
    return this.messagePolls.fetchPollsData(conversation);
  }

  updateChatPolls(pollNews: PollNews): Promise<void> {
    return this.messagePolls.updateChatPolls(pollNews);
  }

  updateMessagePoll(
    conversationMessageId: number,
    poll: PollQuestion,
    conversationId: number,
  ): Promise<void> {
    return this.messagePolls.updateMessagePoll(conversationMessageId, poll, conversationId);
  }

  /**
   * Loads everything that is linked to a record. If this was done in the last minute, returns the same answer again,
   * unless `ignoresCache` is set.
   */
  async getResources(
    targetId: number,
    targetType: string,
    ignoresCache = false,
    refreshOnServer = false,
  ): Promise<ResourceTag[]> {
    // The server accepts several targets per request, but this method asks for one record at a
    // time, so the answer belongs to that record alone and can be cached under its key.
    const request = { targets: [{ targetType, targetId }], refresh: refreshOnServer };
    // The type is part of the key because records of different types can have the same id: type
    // `session` with id 12 gives `session_12`. The refresh flag isn't part of it, so a call with
    // `refreshOnServer` can still get an answer from the cache unless `ignoresCache` is set as
    // well.
    const cacheKey = `${targetType}_${targetId}`;
    // With a maximum age of 0, no earlier answer is recent enough, so the request goes to the
    // server.
    const maxAgeMs = ignoresCache ? 0 : RESOURCES_CACHE_MS;
    const { resources } = await this.cache.request('getResources', request, cacheKey, maxAgeMs);
    return resources;
  }

  /**
   * Only the title of the conversation is needed, so callers can pass a partial object. The sender
   * may be undefined, and the text is returned directly, without a promise.
   */
  prepareStatusMessage(
    text: string,
    conversation: Pick<Conversation, 'title'>,
    sender: { userAccountId?: number; firstName?: string } | undefined,
    isOwn: boolean,
  ): string {
    return this.previews.prepareStatusMessage(text, conversation, sender, isOwn);
  }

  updateRecentMessage(conversation: Conversation): Conversation {
    return this.previews.updateRecentMessage(conversation);
  }

  sanitizeString(
    text: string,
    sender?: Pick<ConversationUser, 'userAccountId' | 'firstName'> | null,
  ): string {
    return this.previews.sanitizeString(text, sender);
  }

  updateClubConversationLastMessageUsersMap(conversations: readonly Conversation[]): Map<number, Contact> {
    return this.display.updateClubConversationLastMessageUsersMap(conversations);
  }

  updateConversation(title: string, description: string, conversationId: number): Promise<boolean> {
    return this.settings.updateConversation(title, description, conversationId);
  }

  /**
   * The optional second argument accepts only the three constants of the settings service. If it
   * is left out, undefined is passed on and that service decides what happens.
   */
  toggleArchiveChat(
    conversation: Conversation,
    overrideToggle?: typeof ARCHIVE_CHAT | typeof RESTORE_CHAT | typeof SWITCH_ARCHIVED,
  ): Promise<boolean> {
    return this.settings.toggleArchiveChat(conversation, overrideToggle);
  }

  muteConversation(conversation: Conversation, muteUntil: number): Promise<boolean> {
    return this.settings.muteConversation(conversation, muteUntil);
  }

  toggleSilenceConversation(conversation: Conversation, silence?: boolean): Promise<boolean> {
    return this.settings.toggleSilenceConversation(conversation, silence);
  }

  async reportConversation(conversationId: number, description: string): Promise<'success' | false> {
    // Checked before the request is built, so nothing is sent while offline. This method shows no
    // toast in that case; the caller only gets false.
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    const request = this.socket.request('reportConversation', { conversationId, description });
    const answer = await toastOnError(this.toasts, request);
    // A refused request can leave no answer, hence the check before reading the field. Success
    // requires the server's explicit confirmation; false stands for being offline, for a refusal
    // and for a missing confirmation alike, so callers can't tell these apart.
    return answer && answer.conversationReported ? 'success' : false;
  }

  /**
   * On success this gives a list of members, while `conversationRemoveUser()` gives the text
   * 'success'. Both give false on failure, so compare with false and not with true.
   */
  conversationAddUser(
    conversation: Conversation,
    targetUserAccountId: number,
  ): Promise<ConversationUser[] | false> {
    return this.members.conversationAddUser(conversation, targetUserAccountId);
  }

  conversationRemoveUser(
    conversation: Conversation,
    targetUserAccountId: number,
  ): Promise<'success' | false> {
    return this.members.conversationRemoveUser(conversation, targetUserAccountId);
  }

  makeUserArray(conversation: Conversation): Observable<Map<number, Contact | CurrentUser>> {
    return this.members.makeUserArray(conversation);
  }

  /** For support staff: shows the clubs of a conversation's members, and their versions of the app. */
  async conversationsUsersAppVersions(conversationId: number): Promise<void> {
    // Takes the first value that the observable emits and then unsubscribes, so later changes
    // don't update the toast. That value may be undefined, which leads to the same message as an
    // unknown id.
    const conversations = await firstValueFrom(this.display.getViewConversations());
    const conversation = conversations?.find((other) => other.conversationId === conversationId);
    if (!conversation) {
      // The toast isn't awaited, so the method finishes without waiting for it.
      void this.toasts.presentToastWithOptions('chatView.noConversations');
      return;
    }

    const supportId = this.clubs.SUPPORT_USER.userAccountId;
    // The support account is left out, as only the other members are of interest here. A member
    // without a contact in the address book yields an empty array, which `flatMap()` drops: with
    // members 1, 2 and the support, and no contact for 2, only the contact of 1 remains.
    const members = conversation.conversationUsers
      .filter(({ userAccountId }) => userAccountId !== supportId)
      .flatMap(({ userAccountId }) => this.addressBook.getContactSync(userAccountId) ?? []);
    // Empty if the support is the only member or if no contact was found for the others. Without
    // this check an empty toast would appear.
    if (!members.length) {
      await this.toasts.presentToast('chatView.noData');
      return;
    }
    const lines = members.map(describeAppVersions);
    await this.toasts.presentToastWithOptions(lines.join('\n'), 'chatView.appVersions', 'top');
  }
}

/** A line with a member's clubs and the versions of the app that they use. */
function describeAppVersions({ firstName, lastName, dravoVouchers = [], brivelSettings }: Contact): string {
  // A contact without vouchers gets an empty list through the default in the parameters, so the
  // club part is then just empty. Clubs North and South become `North, South`.
  const clubs = dravoVouchers.map(({ club }) => club).join(', ');
  // Missing settings or missing versions count as an empty object, so the contact still gets a
  // line. Apps with an empty version are left out: `{ ios: '2.1', web: '' }` gives only
  // `ios>>2.1`.
  const versions = Object.entries(brivelSettings?.['appVersions'] ?? {})
    .filter(([, version]) => version)
    .map(([appName, version]) => `${appName}>>${version}`);
  // With the values from the examples above, the line reads `First Last : North, South ios>>2.1`.
  // It must not contain a line break, because the caller joins the members' lines with one.
  return `${firstName} ${lastName} : ${clubs} ${versions.join(', ')}`;
}
