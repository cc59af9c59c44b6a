import { DestroyRef, inject, Injector } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { SUPPORT_CLUB } from '@app/session/data/club.service';
import { RequestError, type RequestOptions } from '@app/session/data/websocket.service';
import { hasDraft } from '@app/session/data/written-here';
import { UserActionService } from '@app/shared/data/user-action.service';
import { isDeletedMessage, isInConversation, isMuted } from '@common/conversations';
import { wait } from '@common/wait';
import {
  type Attachment,
  type BotOptions,
  type BroadcastList,
  type ChatStatusMessage,
  type Conversation,
  type ConversationMessage,
  type ConversationUser,
  type Draft,
  type OtherAdultNeeded,
  type OutgoingMessage,
  POLL_TIME_MESSAGE,
  type PollQuestion,
  type Receipt,
  type SentMessage,
} from '@common/wire/chats';
import { SIGNED_OUT_MESSAGE } from '@common/wire/connection';
import type { Push, Request } from '@common/wire/wire';
import { BehaviorSubject, filter, firstValueFrom, map, merge, race, Subject, timer } from 'rxjs';
import { isBroadcastMessage, lateJoinTimestamp } from './chat-list';
import { conversationKey } from './conversations';
import { FilesFirstService } from './files-first.service';
import { isSent } from './message-merge';
import { plainText, putBeforeDraft, replaceItalicsIfNotUrlOrEmail } from './message-text';
import { fillPlaceholders, findAddressee, marksMessagesByHand } from './message-view';
import { Messages, updateLatestMessage } from './messages';
import { pickDraft } from './stored-conversations.service';

const VIEWED_REPORT_INTERVAL_MS = 2000;
const TYPING_REPORT_INTERVAL_MS = 3000;
const DRAFT_SAVE_DELAY_MS = 1000;
/** If the device's clock is slow, a new message gets a time that is this much later than that of the latest message. */
const SLOW_CLOCK_STEP_MS = 5000;
/** The time limit for sending the message of a poll. After it, the person sees an error. */
const POLL_MESSAGE_TIMEOUT_MS = 20_000;
/** After so many attempts without an answer from the server, a message is shown as failed. */
const MAX_SEND_ATTEMPTS = 2;
/** How long to wait for the news that the person was removed from the club, after a message was refused. */
const CLUB_UPDATE_TIMEOUT_MS = 10_000;
/** A toast shows this in place of a message without text. */
const SYMBOL_FOR_PICTURES = '✨';
/** How long the confirmation of a broadcast is shown. */
const SENT_CONFIRMATION_MS = 2000;

/** The settings with which the server handles the files of a message. Only a broadcast sets `broadcast` to true. */
const SEND_SETTINGS = {
  broadcast: false,
  keepAudio: true,
  overwriteExisting: false,
  removeWatermark: true,
  mobileFirst: true,
  makePdfThumbs: true,
} as const;

/** A draft that is sent to the app's other tabs. */
interface DraftUpdate {
  userAccountId: number;
  conversationId: number;
  draft: Draft;
}

/** The server's news that somebody has received a message, or has read it. */
type ReceiptPush = Receipt & { deliveredTimestamp?: number } & Partial<Push<'viewedMessage'>>;

/** Sends the person's messages, receives those of others, and keeps track of who has read them. */
export abstract class Sending extends Messages {
  protected readonly userActions = inject(UserActionService);
  private readonly dates = inject(DateTimeService);
  private readonly filesFirst = inject(FilesFirstService);
  private readonly injector = inject(Injector);
  private readonly loader = inject(LoaderService);

  /** Emits true after each broadcast, once the confirmation was shown. */
  readonly broadcastSubject = new BehaviorSubject(false);

  /**
   * The last message that is being sent in each conversation. The next one waits for it, so that they arrive in the
   * right order.
   */
  private readonly lastSends = new Map<number, Promise<unknown>>();
  /** Emits when another page or tab has changed the draft of a conversation. */
  readonly draftChanges = new Subject<{ conversationId: number; draft: Draft }>();
  /** The text that a page has last put into the draft of each conversation. */
  private readonly preparedTexts = new Map<number, string>();
  /** When each message was last reported as read. */
  protected readonly viewReportedAt = new Map<number, number>();
  /** Open chats that the person has marked as unread, with the id of their latest message at that time. */
  protected readonly markedAsUnread = new Map<number, number>();
  /** When the person was last reported as typing, by conversation. */
  private readonly typingReportedAt = new Map<number, number>();
  private lastMessageTimestamp = 0;
  /** The messages of polls that the server hasn't confirmed yet, by conversation. */
  protected readonly unfinishedPolls = new Map<number, ConversationMessage>();
  private messageQueuedThisSession = false;
  /** The conversations whose drafts still have to be stored on the device. */
  private readonly unsavedDraftIds = new Set<number>();
  private draftTimer?: ReturnType<typeof setTimeout>;
  /** Sends drafts to the app's other tabs. */
  private readonly draftChannel?: BroadcastChannel;

  constructor() {
    super();
    this.newMessageSubscribe();
    this.statusSubscribes();
    this.messageStatusSubscribes();
    if (!('BroadcastChannel' in globalThis)) return;

    this.draftChannel = new BroadcastChannel('drafts');
    this.draftChannel.onmessage = ({ data }: MessageEvent<DraftUpdate>) => this.applyDraftOfOtherTab(data);
    inject(DestroyRef).onDestroy(() => this.draftChannel?.close());
  }

  /** Creates a message from the signed-in person. It isn't sent yet. */
  newMessage(message: string, chat?: Conversation): ConversationMessage {
    const timestamp = this.nextMessageTimestamp(chat);
    return {
      conversationMessageId: 0,
      conversationId: chat?.conversationId ?? 0,
      conversationHash: chat?.conversationHash,
      message,
      sentLocal: timestamp,
      localId: timestamp,
      sentTimestamp: timestamp,
      userAccountId: this.account.getCurrentUser().userAccountId,
      conversationUserId: chat?.userConversationData?.conversationUserId ?? -1,
      previousMessageId: 0,
      pinMessage: false,
      statusMessage: false,
      attachments: [],
      quotedMessageId: chat?.pendingQuotedMessage?.conversationMessageId ?? -1,
    };
  }

  /** The time for a new message. It is later than the latest message of the chat, and no other message has it. */
  private nextMessageTimestamp(chat: Conversation | undefined): number {
    const latestTimestamp = chat?.messages.at(-1)?.sentTimestamp ?? 0;
    const now = Date.now();
    const isClockSlow = now <= latestTimestamp;
    const timestamp = isClockSlow ? latestTimestamp + SLOW_CLOCK_STEP_MS : now;
    this.lastMessageTimestamp = Math.max(timestamp, this.lastMessageTimestamp + 1);
    return this.lastMessageTimestamp;
  }

  /** Sets the message to which the person is replying, or removes it. */
  async setQuotedMessage(conversationId: number, message: ConversationMessage | undefined): Promise<void> {
    await this.stored.change(conversationId, (chat) => ({ ...chat, pendingQuotedMessage: message }));
    this.sendDraftToOtherTabs(conversationId);
  }

  /**
   * Changes a draft. It is stored on the device when the person stops typing for a moment, or at once if the draft is
   * empty.
   */
  updateDraft(conversationId: number, draft: Draft): void {
    this.stored.changeInMemory(conversationId, (chat) => ({ ...chat, ...draft }));
    this.sendDraftToOtherTabs(conversationId);
    this.unsavedDraftIds.add(conversationId);
    clearTimeout(this.draftTimer);
    const delay = hasDraft(draft) ? DRAFT_SAVE_DELAY_MS : 0;
    this.draftTimer = setTimeout(() => this.storeDrafts(), delay);
  }

  private storeDrafts(): void {
    for (const conversationId of this.unsavedDraftIds) {
      this.runInBackground(this.stored.storeDraft(conversationId));
    }
    this.unsavedDraftIds.clear();
  }

  /** Puts a text into the draft of a conversation. */
  async prepareMessage(conversationId: number, message: string): Promise<void> {
    const previousText = this.preparedTexts.get(conversationId);
    const chat = await this.stored.change(conversationId, (current) => ({
      ...current,
      pendingMessageText: putBeforeDraft(message, current.pendingMessageText, previousText),
    }));
    this.preparedTexts.set(conversationId, message);
    this.draftChanges.next({ conversationId, draft: chat ?? { pendingMessageText: message } });
    this.sendDraftToOtherTabs(conversationId);
  }

  private sendDraftToOtherTabs(conversationId: number): void {
    const { userAccountId } = this.account.getCurrentUser();
    const draft = pickDraft(this.stored.get(conversationId));
    const update: DraftUpdate = { userAccountId, conversationId, draft };
    this.draftChannel?.postMessage(update);
  }

  private applyDraftOfOtherTab({ userAccountId, conversationId, draft }: DraftUpdate): void {
    // In the other tab, another person may be signed in.
    if (userAccountId !== this.account.getCurrentUser().userAccountId) return;

    this.stored.changeInMemory(conversationId, (chat) => ({ ...chat, ...draft }));
    this.draftChanges.next({ conversationId, draft });
  }

  /** Shows a message in its conversation while its files are still being uploaded. */
  async preSendMessage(
    message: ConversationMessage,
    { conversationId }: Conversation,
    bot?: BotOptions,
  ): Promise<void> {
    await this.stored.mergeMessages(conversationId, [formatMessage(message, bot)]);
  }

  /**
   * Sends a message to a conversation, or with `broadcast` to several people individually. If the server refuses a
   * broadcast, this throws a `RequestError`. A message to a conversation is marked as failed instead.
   */
  async sendMessageMkII(
    message: ConversationMessage,
    conversation?: Conversation,
    showSentIndicator = false,
    broadcast = false,
    userAccountIds?: number[],
    bot?: BotOptions,
    list?: BroadcastList,
  ): Promise<SentMessage | undefined> {
    const formattedMessage = formatMessage(message, bot);
    const readyMessage = withServerAttachments(formattedMessage);
    if (conversation && !broadcast) {
      // If the message may have arrived already, it keeps its id, so that the server doesn't add it twice.
      const sendUuid = message.sendUuid ?? crypto.randomUUID();
      this.addUnsentMessage({ ...formattedMessage, sendUuid }, conversation);
      return this.sendAndShowResult(conversation.conversationId, readyMessage, sendUuid, bot);
    }

    const request = {
      ...toOutgoingMessage(readyMessage, 'broadcast'),
      ...SEND_SETTINGS,
      bot,
      ...list,
      broadcast,
      userAccountIds,
    };
    return this.sendBroadcastRequest(request, showSentIndicator);
  }

  private async sendBroadcastRequest(
    request: Request<'sendMessageMkII'>,
    showSentIndicator: boolean,
  ): Promise<SentMessage> {
    // The request names the club, so that the message is sent even if the person changes to another club. Without a
    // connection, the request waits on the device, also after a restart of the app.
    const { club } = this.clubs.getCurrentClub();
    const sentMessage = await this.socket.request('sendMessageMkII', request, { club, persisted: true });
    this.userActions.recordOnce('sent1Message');
    const isFullSync = false;
    const includesLastDay = true;
    this.runInBackground(this.wsSyncConversations(isFullSync, includesLastDay));
    if (showSentIndicator) {
      await this.showSentConfirmation();
    }
    return sentMessage;
  }

  private async showSentConfirmation(): Promise<void> {
    const timeoutMs = 10_000;
    await this.loader.withLoader(() => wait(SENT_CONFIRMATION_MS), timeoutMs, {
      offline: true,
      spinner: null,
      translucent: true,
      message: markup`<ion-icon name="paper-plane"></ion-icon>`,
    });
    this.broadcastSubject.next(true);
  }

  /** Adds an unsent message to its conversation, and stores it on the device. */
  private addUnsentMessage(message: ConversationMessage, { conversationId }: Conversation): void {
    const unsentMessage = { ...message, pendingAttachments: [], sendFailed: undefined };
    // Nothing waits for the storage, because the person may close the app right after sending.
    this.runInBackground(this.stored.storeUnsentMessage(unsentMessage));
    this.runInBackground(this.stored.mergeMessages(conversationId, [unsentMessage]));
  }

  /**
   * Sends a message without showing it first. `emailUserAccountIds` get a copy by email, and `onError` receives the
   * error if the request fails.
   */
  async sendMessage(
    message: ConversationMessage,
    conversation: Conversation,
    options: RequestOptions = { persisted: true },
    emailUserAccountIds?: number[],
    onError?: (error: RequestError) => void,
  ): Promise<SentMessage | undefined> {
    const readyMessage = { ...message, attachments: message.attachments.map(withoutFileData) };
    const request = {
      ...toOutgoingMessage(readyMessage, conversation.conversationHash),
      emailUserAccountIds,
    };
    try {
      const sentMessage = await this.sendAfterPrevious(conversation.conversationId, () =>
        this.socket.request('sendMessage', request, { ...this.clubOf(conversation), ...options }),
      );
      await this.replaceWithSentVersion(message, sentMessage);
      return sentMessage;
    } catch (error) {
      if (error instanceof RequestError) {
        onError?.(error);
      }
      return this.logUnexpectedError(error);
    }
  }

  async resendMessage(message: ConversationMessage, bot?: BotOptions): Promise<void> {
    const conversation = this.stored.get(message.conversationId);
    if (conversation) {
      const showSentIndicator = false;
      const isBroadcast = false;
      await this.sendMessageMkII(message, conversation, showSentIndicator, isBroadcast, undefined, bot);
    }
  }

  /** Marks a message as failed, for example because a file couldn't be uploaded. */
  async messageFailed({ conversationId, sentLocal, sendUuid }: ConversationMessage): Promise<void> {
    await this.stored.changeMessages(conversationId, (message) => {
      const isFailedMessage = !isSent(message) && message.sentLocal === sentLocal;
      return isFailedMessage ? { ...message, sendUuid, sendFailed: true } : undefined;
    });
  }

  /** Removes a message that was never sent. */
  async removeUnsent({ conversationId, sentLocal }: ConversationMessage): Promise<void> {
    await this.stored.removeUnsent(conversationId, sentLocal);
  }

  /** Sends the message for a poll. It doesn't wait for a connection, because the poll itself has to follow. */
  async sendPollMessage(conversationId: number): Promise<SentMessage | undefined> {
    const conversation = this.stored.get(conversationId);
    if (!conversation) return undefined;

    // If the answer to the first attempt got lost, the message may already be in the chat. So the next attempt sends
    // the same one.
    const previousAttempt = this.unfinishedPolls.get(conversationId);
    const message = previousAttempt ?? this.newMessage(POLL_TIME_MESSAGE, conversation);
    this.unfinishedPolls.set(conversationId, message);
    // The poll may be about files that are still being uploaded.
    await this.filesFirst.waitForEarlierFiles(message);
    const isCancelled = !this.unfinishedPolls.has(conversationId);
    if (isCancelled) return undefined;

    const messageWithoutQuote = { ...message, quotedMessageId: -1 };
    const sentMessage = await this.sendMessage(messageWithoutQuote, conversation, {
      timeLimit: POLL_MESSAGE_TIMEOUT_MS,
    });
    if (sentMessage) {
      this.unfinishedPolls.delete(conversationId);
    }
    return sentMessage;
  }

  /** Sends an automatic message to new members, only once until the app is closed. */
  async sendAutoMessage(fields: Record<string, unknown>): Promise<string> {
    if (this.messageQueuedThisSession) return 'already queued this session';

    this.messageQueuedThisSession = true;
    try {
      const { message = '' } = await this.socket.request('addAutoMessage', { broadcast: true, ...fields });
      return `Success ${message}`;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return error.message;
    }
  }

  /** Adds a status message to a conversation, which tells what has happened there. */
  async sendStatusMessage(key: ChatStatusMessage, conversationId: number, data?: string): Promise<void> {
    const conversation = this.stored.get(conversationId);
    if (!conversation) return;

    const message = this.newMessage(data ? `${key} ${data}` : key, conversation);
    await this.sendMessage({ ...message, statusMessage: true, quotedMessageId: -1 }, conversation);
  }

  /**
   * Translates a status message, such as "addUserToGroup Noor", into a sentence for this person. Returns an empty text if
   * the message isn't meant for them.
   */
  prepareStatusMessage(
    text: string,
    conversation: Pick<Conversation, 'title'>,
    sender: { userAccountId?: number; firstName?: string } | undefined,
    isOwn: boolean,
  ): string {
    // Some messages ask the app of another person for its version. Only the answer is shown, but not to its sender.
    const isVersionRequest = text.includes('getAppVersionAnd');
    if (isVersionRequest) return '';
    const isVersionAnswer = text.includes('AppVersion');
    if (isVersionAnswer) return isOwn ? '' : text;

    const name = sender?.firstName || this.firstNameOf(sender?.userAccountId) || '';
    const perspective = isOwn ? 'sent' : 'received';
    const { key, detail } = splitStatusText(text);
    if (detail === undefined) {
      const values = { groupName: conversation.title, name };
      return this.language.text(`chatView.${key}.${perspective}`, values);
    }
    if (key === 'youJoined') return this.youJoined(Number(detail));
    return this.language.text(`chatView.${key}.${perspective}`, { data: detail, name });
  }

  private firstNameOf(userAccountId = 0): string | undefined {
    return this.addressBook.getContactSync(userAccountId)?.firstName;
  }

  youJoined(time: number): string {
    const date = this.dates.toFormat(time, 'dd/MM/yyyy, HH:mm');
    return this.language.text('chatView.youJoined', { data: date });
  }

  /** Adds the latest message as a single line of text for the list. */
  updateRecentMessage(conversation: Conversation): Conversation {
    return { ...conversation, recentMessage: this.describeLatestMessage(conversation) };
  }

  private describeLatestMessage(conversation: Conversation): string | undefined {
    const latestMessage = conversation.messages.at(-1);
    if (!latestMessage) {
      const joinTimestamp = lateJoinTimestamp(conversation);
      return joinTimestamp ? this.youJoined(joinTimestamp) : this.language.text('chatView.noMessage');
    }

    const sender = conversation.conversationUsers.find(
      ({ conversationUserId, userAccountId }) =>
        conversationUserId === latestMessage.conversationUserId ||
        userAccountId === latestMessage.userAccountId,
    );
    if (!latestMessage.statusMessage) return this.previewText(latestMessage, sender, conversation);

    const isOwn = latestMessage.userAccountId === this.account.getCurrentUser().userAccountId;
    return sender && this.prepareStatusMessage(latestMessage.message, conversation, sender, isOwn);
  }

  /** A message without markup. For a GIF, it tells who has sent it. */
  sanitizeString(
    text: string,
    sender?: Pick<ConversationUser, 'userAccountId' | 'firstName'> | null,
  ): string {
    const isGif = text.includes('giphy.gif');
    const hidesSender = sender === null;
    if (!isGif || hidesSender) return plainText(text);

    const isOwn = sender?.userAccountId === this.account.getCurrentUser().userAccountId;
    const name = isOwn ? this.language.text('chatView.you') : (sender?.firstName ?? '');
    return `${name} ${this.language.text('chatView.sharedGif')}`.trim();
  }

  /** Reports the newest message that the person has seen. */
  async viewedMessage(conversation: Conversation, conversationMessageId: number): Promise<void> {
    const lastReport = this.viewReportedAt.get(conversationMessageId) ?? 0;
    const isJustReported = Date.now() - lastReport < VIEWED_REPORT_INTERVAL_MS;
    if (isJustReported) return;

    this.viewReportedAt.set(conversationMessageId, Date.now());
    const conversationUserId = conversation.userConversationData?.conversationUserId ?? -1;
    const receipt = { ...conversationKey(conversation), conversationMessageId, conversationUserId };
    this.socket.push('viewedMessage', receipt, this.clubOf(conversation));
    await this.stored.change(conversation.conversationId, (chat) => {
      const ownEntry = chat.userConversationData;
      const isNewer = ownEntry && ownEntry.viewedId < conversationMessageId;
      const userConversationData = isNewer
        ? { ...ownEntry, viewedId: conversationMessageId, viewedDateTimestamp: Date.now() }
        : ownEntry;
      return { ...chat, newMessages: this.unreadCountAfterViewing(chat), userConversationData };
    });
  }

  /** Whether the person has marked the open chat as unread, and no message has arrived since. */
  isKeptUnread(conversationId: number): boolean {
    const latestIdWhenMarked = this.markedAsUnread.get(conversationId);
    return !!latestIdWhenMarked && latestIdWhenMarked === this.latestMessageIdIn(conversationId);
  }

  protected latestMessageIdIn(conversationId: number): number | undefined {
    const messages = this.stored.get(conversationId)?.messages ?? [];
    return messages.filter(isSent).at(-1)?.conversationMessageId;
  }

  /** Reports that the person has opened a conversation, and updates what the other members have read. */
  async openedConversation(conversation: Conversation): Promise<void> {
    const answer = await this.socket
      .request('openedConversation', conversationKey(conversation), this.clubOf(conversation))
      .catch((error: unknown) => {
        // The chat can be read without this answer, so the error isn't shown.
        if (!(error instanceof RequestError)) throw error;
      });
    if (!answer) return;

    const { conversationUsers } = answer;
    const presentUsers = conversationUsers.filter(isInConversation);
    if (!presentUsers.length) return;

    const chat = await this.updateOpenedChat(conversation.conversationId, conversationUsers);
    // Somebody may have sent a message that hasn't arrived on this device.
    const latestSentId = Math.max(...presentUsers.map(({ sentId }) => sentId));
    if (chat && latestSentId > (chat.latestMessageId ?? 0)) {
      await this.getMessage(latestSentId, chat.conversationId);
    }
  }

  /** Updates the members of an open chat, and its number of unread messages. */
  private updateOpenedChat(
    conversationId: number,
    conversationUsers: ConversationUser[],
  ): Promise<Conversation | undefined> {
    return this.stored.change(conversationId, (chat) => {
      const usersWithAllFields = conversationUsers.map((user) => ({
        ...chat.conversationUsers.find((other) => other.conversationUserId === user.conversationUserId),
        ...user,
      }));
      // Messages only count as read when the person scrolls to them.
      const newMessages = this.isKeptUnread(conversationId)
        ? chat.newMessages
        : this.unreadCountAfterViewing(chat, chat.newMessages);
      return { ...chat, newMessages, conversationUsers: usersWithAllFields };
    });
  }

  /** Tells the others that the person is typing, but not with every key. */
  typingMessage(conversation: Conversation): void {
    const { conversationId } = conversation;
    const lastReport = this.typingReportedAt.get(conversationId) ?? 0;
    const isJustReported = Date.now() - lastReport < TYPING_REPORT_INTERVAL_MS;
    if (isJustReported) return;

    this.typingReportedAt.set(conversationId, Date.now());
    // This information is only useful right now, so it doesn't wait for a connection.
    const isConnected = this.socket.connected === 'isOpenWs';
    if (isConnected) {
      this.socket.push('typingMessage', conversationKey(conversation), this.clubOf(conversation));
    }
  }

  protected sendUnsentMessages(messages: readonly ConversationMessage[]): void {
    for (const message of messages) {
      if (isSent(message) || message.sendFailed) continue;

      const hasFilesToUpload = !!message.pendingAttachments?.length;
      const sending = hasFilesToUpload
        ? this.filesFirst.delayLaterMessages(message, this.sendMessageWithFiles(message))
        : this.sendAndShowResult(message.conversationId, withServerAttachments(message));
      this.runInBackground(sending);
    }
  }

  /** Sends a message whose files were stored on the device. */
  private async sendMessageWithFiles(message: ConversationMessage): Promise<void> {
    const { ChatAttachmentsService } = await import('./chat-attachments.service');
    await this.injector.get(ChatAttachmentsService).continueSending(message);
  }

  /**
   * The number of unread messages after the person has opened the chat. In the mode "resolve" of support staff, it is
   * counted from the last message that they have read.
   */
  private unreadCountAfterViewing(chat: Conversation, unreadCount = 0): number {
    const { messages, userConversationData: ownEntry } = chat;
    if (!ownEntry || !marksMessagesByHand(this.account.getCurrentUser())) return unreadCount;

    const unreadMessages = messages.filter(
      ({ conversationMessageId, userAccountId }) =>
        conversationMessageId > ownEntry.viewedId && userAccountId !== ownEntry.userAccountId,
    );
    const messagesReadByOpening = 1;
    return Math.max(0, unreadMessages.length - messagesReadByOpening);
  }

  /**
   * Sends a message after all earlier ones, and shows the result in its conversation. If the server refuses the message,
   * it is marked as failed.
   */
  private async sendAndShowResult(
    conversationId: number,
    message: ConversationMessage,
    uuid = message.sendUuid,
    bot?: BotOptions,
  ): Promise<SentMessage | undefined> {
    try {
      const earlierFiles = this.filesFirst.waitForEarlierFiles(message);
      if (earlierFiles) {
        await earlierFiles;
      }
      const sentMessage = await this.sendAfterPrevious(conversationId, () =>
        this.requestSending(conversationId, message, uuid, bot),
      );
      await this.replaceWithSentVersion(message, sentMessage);
      this.userActions.recordOnce('sent1Message');
      return sentMessage;
    } catch (error) {
      await this.showSendError(error, conversationId, message, uuid);
      return this.logUnexpectedError(error);
    }
  }

  private async requestSending(
    conversationId: number,
    message: ConversationMessage,
    uuid: string | undefined,
    bot: BotOptions | undefined,
  ): Promise<SentMessage> {
    const conversation = this.stored.get(conversationId);
    const { userAccountId } = this.account.getCurrentUser();
    const isOwnMessage = Number(message.userAccountId) === Number(userAccountId);
    if (!conversation || !isOwnMessage) throw new RequestError('The conversation is gone', 'signedOut');

    const request = {
      ...toOutgoingMessage(message, conversation.conversationHash),
      ...SEND_SETTINGS,
      bot,
    };
    return this.retryAfterTimeout(() =>
      this.socket.request('sendMessageMkII', request, { ...this.clubOf(conversation), uuid }),
    );
  }

  /** Marks a message as failed if the server has refused it or hasn't answered. */
  private async showSendError(
    error: unknown,
    conversationId: number,
    message: ConversationMessage,
    uuid: string | undefined,
  ): Promise<void> {
    if (!(error instanceof RequestError)) return;

    // If the person was signed out elsewhere, the message waits until they sign in again.
    const isSignedOut = error.serverMessage === SIGNED_OUT_MESSAGE;
    const isMessageRefused = error.reason === 'refused' && !isSignedOut;
    const isAnswerMissing = error.reason === 'late';
    if (needsOtherAdult(error)) {
      void this.toasts.presentError(`alone-${conversationId}`, error.message);
    }
    if (isMessageRefused) {
      await this.messageFailed({ ...message, sendUuid: undefined });
      // The person may have been removed from the conversation, so it is loaded again.
      void this.getConversationWs(conversationId);
      this.runInBackground(this.reportUnsentToFormerMember(conversationId));
    }
    if (isAnswerMissing) {
      await this.messageFailed({ ...message, sendUuid: uuid });
    }
  }

  /**
   * Tells people who were removed from the club that their message wasn't sent. They can't see this in the chat any
   * more.
   */
  private async reportUnsentToFormerMember(conversationId: number): Promise<void> {
    const chat = await firstValueFrom(this.watchConversation(conversationId));
    const isSupportChat = chat?.addressBookId === this.clubs.SUPPORT_USER.addressBookId;
    if (!chat || isSupportChat) return;

    const removedFromClub = this.clubs.clubsSubscriber.pipe(
      map((clubs) => clubs.every(({ addressBookId }) => addressBookId !== chat.addressBookId)),
      filter(Boolean),
    );
    // The server may report that the person was removed from the club a moment after it has refused the message.
    const timedOut = timer(CLUB_UPDATE_TIMEOUT_MS).pipe(map(() => false));
    const isRemoved = await firstValueFrom(race(removedFromClub, timedOut));
    if (!isRemoved) return;

    const toastId = `unsent-${conversationId}`;
    await this.toasts.dismiss(toastId);
    const text = this.language.text('chatView.unsentOutside', { title: chat.title });
    void this.toasts.presentError(toastId, text);
  }

  /** Sends a request again if the server doesn't answer in time. */
  private async retryAfterTimeout<T>(send: () => Promise<T>, attempts = MAX_SEND_ATTEMPTS): Promise<T> {
    try {
      return await send();
    } catch (error) {
      const isTimeout = error instanceof RequestError && error.reason === 'late';
      if (!isTimeout || attempts <= 1) throw error;
      return this.retryAfterTimeout(send, attempts - 1);
    }
  }

  /** Sends a message when the previous one in this conversation has arrived or failed. */
  private sendAfterPrevious<T>(conversationId: number, send: () => Promise<T>): Promise<T> {
    const previousSend = this.lastSends.get(conversationId) ?? Promise.resolve();
    const currentSend = previousSend.then(send);
    this.lastSends.set(
      conversationId,
      currentSend.catch(() => undefined),
    );
    return currentSend;
  }

  /** Replaces an unsent message by the version that the server has received. */
  private async replaceWithSentVersion(
    message: ConversationMessage,
    sentMessage: SentMessage,
  ): Promise<void> {
    const { conversationMessageId, previousMessageId, conversationUserId, sentTimestamp } = sentMessage;
    const sentVersion: ConversationMessage = {
      ...message,
      sendUuid: undefined,
      sendFailed: undefined,
      pendingAttachments: undefined,
      conversationMessageId,
      previousMessageId: previousMessageId || message.previousMessageId,
      attachments: sentMessage.attachments ?? message.attachments,
    };
    if (conversationUserId > 0) {
      sentVersion.conversationUserId = conversationUserId;
    }
    if (sentTimestamp) {
      sentVersion.sentTimestamp = sentTimestamp;
    }
    const { conversationId } = sentMessage;
    const chat = await this.stored.mergeMessages(conversationId, [sentVersion], updateLatestMessage);
    if (chat) {
      this.runInBackground(this.loadMissingContent(chat));
    }
  }

  /** A message as a single line of text, for the list of chats and for toasts. */
  private previewText(
    message: ConversationMessage,
    sender: ConversationUser | undefined,
    conversation: Conversation,
  ): string {
    if (isDeletedMessage(message)) return this.language.text('chatView.messageDeleted');
    if (message.message === POLL_TIME_MESSAGE) return this.previewPoll(message.poll);

    const files = this.describeFiles(message);
    const text = this.sanitizeString(this.fillPlaceholdersIn(message, conversation), sender);
    return [files, text].filter(Boolean).join(' · ');
  }

  private previewPoll(poll: PollQuestion | undefined): string {
    const question = poll && plainText(poll.questionText);
    if (question) return this.language.text('chatView.poll', { question });

    const [ballotBox = ''] = POLL_TIME_MESSAGE.split('~');
    return ballotBox;
  }

  private fillPlaceholdersIn(message: ConversationMessage, conversation: Conversation): string {
    const { message: text, userAccountId: senderId } = message;
    if (!text.includes('!{')) return text;

    const user = this.account.getCurrentUser();
    const addressee = findAddressee(senderId, conversation.conversationUsers, user);
    return fillPlaceholders(text, addressee, this.clubTitleOf(conversation) ?? '');
  }

  private clubTitleOf(conversation: Conversation): string | undefined {
    const { club } = this.clubOf(conversation);
    return this.clubs.getClubs().find((other) => other.club === club)?.title;
  }

  /** Describes the files of a message, such as "3 photos". Files that are still being uploaded are included. */
  private describeFiles(message: ConversationMessage): string {
    const { attachments, preUploadedAttachments = [], pendingAttachments = [] } = message;
    const fileKinds = [
      ...[...attachments, ...preUploadedAttachments].map(attachmentKind),
      ...pendingAttachments.map(({ type }) => fileKind(type)),
    ];
    const [firstKind] = fileKinds;
    if (!firstKind) return '';

    const isOneKind = fileKinds.every((kind) => kind === firstKind);
    const textKey = `chatView.attached.${isOneKind ? firstKind : 'file'}`;
    return this.language.text(textKey, { count: fileKinds.length });
  }

  private newMessageSubscribe(): void {
    this.socket
      .pushes('sendMessage', { everyClub: true })
      .subscribe((message) => this.runInBackground(this.receiveMessage(message)));
  }

  /** Handles a message that the server has sent. It may be new, or a message that was deleted or restored. */
  private async receiveMessage(message: ConversationMessage): Promise<void> {
    if (this.adminLogin || !this.stored.isLoaded) return;

    const { conversationId, conversationMessageId } = message;
    const isOwn = message.userAccountId === this.account.getCurrentUser().userAccountId;
    if (!this.stored.get(conversationId)) {
      await this.loadChatOfMessage(message, isOwn);
      return;
    }

    const storedVersion = await this.stored.findMessage(conversationId, conversationMessageId);
    const isDeleted = isDeletedMessage(message);
    const isUnchanged = storedVersion && isDeletedMessage(storedVersion) === isDeleted;
    if (isUnchanged) return;

    const messagesToMerge = this.withoutOldDeletedMessages(conversationId, [message]);
    const chat = await this.getMergeConversationMessages(conversationId, messagesToMerge);
    if (!chat) return;

    if (isDeleted) {
      await this.uncountDeletedMessage(message);
    } else if (!storedVersion && !isOwn) {
      await this.announceMessage(message, chat);
    }
  }

  /** Loads the conversation of a message that isn't on this device yet. */
  private async loadChatOfMessage(message: ConversationMessage, isOwn: boolean): Promise<void> {
    if (isBroadcastMessage(message) && !isOwn) {
      await this.getConversationWs(message.conversationId);
    } else {
      const isFullSync = true;
      const includesLastDay = true;
      await this.wsSyncConversations(isFullSync, includesLastDay);
    }
  }

  /** Counts a new message as unread. If its chat isn't open or muted, a toast shows the message. */
  private async announceMessage(message: ConversationMessage, chat: Conversation): Promise<void> {
    const { conversationId, conversationMessageId, statusMessage } = message;
    const isSender = (user: ConversationUser) => user.conversationUserId === message.conversationUserId;
    // If the sender has only just joined the team, the chat has to be loaded again to know them.
    const isSenderKnown = chat.conversationUsers.some(isSender);
    const currentChat = isSenderKnown ? chat : await this.getConversationWs(conversationId);
    const sender = currentChat && currentChat.conversationUsers.find(isSender);
    if (!sender) return;

    const isOpen = this.openChatIdSubject.value === conversationId;
    const isVisible = chat.messages.some((other) => other.conversationMessageId === conversationMessageId);
    if (isVisible && !statusMessage) {
      await this.countUnreadMessage(message);
    }
    this.hideTypingStatus(conversationId);
    if (statusMessage) {
      await this.processStatusMessage(chat);
    } else if (!isOpen && !isMuted(chat)) {
      this.showMessageToast(message, sender, currentChat);
    }
  }

  /** Removes the line that says who is typing, because their message has arrived. */
  private hideTypingStatus(conversationId: number): void {
    this.stored.changeInMemory(conversationId, (chat) => {
      const { info: status, ...chatWithoutStatus } = chat;
      return status ? chatWithoutStatus : undefined;
    });
  }

  private async countUnreadMessage({
    conversationId,
    conversationMessageId,
  }: ConversationMessage): Promise<void> {
    await this.stored.change(conversationId, (chat) => {
      const { userConversationData: ownEntry, countedId = 0, newMessages = 0 } = chat;
      const isRead = conversationMessageId <= (ownEntry?.viewedId ?? 0);
      const isCountedByServer = conversationMessageId <= countedId;
      return isRead || isCountedByServer ? undefined : { ...chat, newMessages: newMessages + 1 };
    });
  }

  private showMessageToast(message: ConversationMessage, sender: ConversationUser, chat: Conversation): void {
    const isPicture = message.message.includes('brivelPureImage');
    const preview = isPicture ? '' : this.previewText(message, sender, chat);
    const text = `${sender.firstName}: ${preview || SYMBOL_FOR_PICTURES}`;
    // If the message is from another club, the club's name is shown, because the button changes to that club.
    const { club } = this.clubOf(chat);
    const isOtherClub = club !== this.clubs.getCurrentClub().club && club !== SUPPORT_CLUB;
    const header = isOtherClub ? this.clubTitleOf(chat) : undefined;
    const action = () => this.openChatOfToast(chat.conversationId);
    void this.toasts.presentToast(text, header, { text: 'chatView.openRename', action });
  }

  private async openChatOfToast(conversationId: number): Promise<void> {
    const [{ OpenChatService }, { ModalService }] = await Promise.all([
      import('@app/home/data/open-chat.service'),
      import('@app/shared/modal.service'),
    ]);
    // The person may be asked whether to discard unsaved changes. If they stay, the chat isn't opened.
    const areModalsClosed = await this.injector.get(ModalService).dismissAll();
    if (areModalsClosed) {
      await this.injector.get(OpenChatService).openConversation(conversationId);
    }
  }

  /** Reduces the number of unread messages if one of them was deleted. */
  private async uncountDeletedMessage(message: ConversationMessage): Promise<void> {
    await this.stored.change(message.conversationId, (chat) => {
      const { newMessages = 0, userConversationData: ownEntry } = chat;
      const isUnread = ownEntry && message.conversationMessageId > ownEntry.viewedId;
      const isOwn = message.userAccountId === ownEntry?.userAccountId;
      const isCounted = isUnread && !isOwn && newMessages > 0;
      return isCounted ? { ...chat, newMessages: newMessages - 1 } : undefined;
    });
  }

  /** Loads the conversation again, because its members or its title have changed. */
  private async processStatusMessage({ conversationId, conversationHash }: Conversation): Promise<void> {
    await this.getConversationWs(conversationId, conversationHash);
  }

  private statusSubscribes(): void {
    this.socket
      .pushes('typingMessage', { everyClub: true })
      .subscribe((push) => this.showStatus(push, 'chatView.isTyping'));
    this.socket
      .pushes('openedConversation', { everyClub: true })
      .subscribe((push) => this.showStatus(push, 'chatView.isOnline'));
  }

  /** Shows for a moment that a member of the chat is typing or online. */
  private showStatus(
    { conversationId, userAccountId }: { conversationId: number; userAccountId: number },
    textKey: string,
  ): void {
    const chat = this.stored.get(conversationId);
    const member = chat?.conversationUsers.find((user) => user.userAccountId === userAccountId);
    const isOwn = userAccountId === this.account.getCurrentUser().userAccountId;
    if (!member || isOwn) return;

    const statusJSON = { firstName: member.firstName, text: this.language.text(textKey) };
    this.stored.changeInMemory(conversationId, (current) => ({ ...current, statusJSON }));
    const hideAgain = () => this.hideStatus(conversationId, chatWithStatus?.info);
    const chatWithStatus = this.utils.timeOutStatus(conversationId, this.stored.list, hideAgain);
    this.stored.changeInMemory(conversationId, (current) => ({ ...current, info: chatWithStatus?.info }));
  }

  /** Hides a status, unless a newer one has replaced it, for example because the member continues to type. */
  private hideStatus(conversationId: number, status: Conversation['info']): void {
    this.stored.changeInMemory(conversationId, (chat) => {
      const isReplaced = chat.info !== status;
      return isReplaced ? undefined : { ...chat, info: undefined };
    });
  }

  private messageStatusSubscribes(): void {
    const delivered = this.socket.pushes('deliveredMessage', { everyClub: true });
    const viewed = this.socket.pushes('viewedMessage', { everyClub: true });
    merge(delivered, viewed).subscribe((receipt) => this.runInBackground(this.applyReceipt(receipt)));
    this.socket
      .pushes('markedConversation', { everyClub: true })
      .subscribe(({ conversationUser, newMessages }) =>
        this.runInBackground(this.applyOwnSettings(conversationUser, newMessages)),
      );
  }

  /**
   * Applies changes from another device, where the person has archived or muted the conversation, or marked it as
   * unread.
   */
  private async applyOwnSettings(ownEntry: ConversationUser, newMessages: number): Promise<void> {
    const { conversationId } = ownEntry;
    const latestMessageId = this.latestMessageIdIn(conversationId);
    const isOpen = conversationId === this.openChatIdSubject.value;
    const isMarkedAsUnread = !!newMessages;
    if (isOpen && isMarkedAsUnread && latestMessageId) {
      this.markedAsUnread.set(conversationId, latestMessageId);
    }
    await this.stored.change(conversationId, (chat) => ({
      ...chat,
      newMessages,
      userConversationData: { ...chat.userConversationData, ...ownEntry },
    }));
  }

  /** Updates a conversation when one of its members has received or read a message. */
  private async applyReceipt(receipt: ReceiptPush): Promise<void> {
    const { conversationId, userAccountId, conversationMessageId, counted } = receipt;
    const isOwn = userAccountId === this.account.getCurrentUser().userAccountId;
    await this.stored.change(conversationId, (chat) => {
      const conversationUsers = chat.conversationUsers.map((user) =>
        user.userAccountId === userAccountId ? withReceipt(user, receipt) : user,
      );
      const changed: Conversation = { ...chat, conversationUsers };
      const ownEntry = chat.userConversationData;
      // If the person has read even newer messages on this device, the server will send another number.
      const hasReadMore = conversationMessageId < (ownEntry?.viewedId ?? 0);
      if (counted && !hasReadMore) {
        changed.newMessages = this.unreadCountAfterViewing(chat, counted.newMessages);
        changed.countedId = Math.max(counted.countedId, chat.countedId ?? 0);
      }
      if (isOwn && ownEntry) {
        changed.userConversationData = withReceipt(ownEntry, receipt);
      }
      return changed;
    });
  }
}

/**
 * Splits a status message such as "addUserToGroup Noor" into the key of its text and a detail. Some messages have no
 * detail.
 */
function splitStatusText(text: string): { key: string; detail?: string } {
  const spaceIndex = text.indexOf(' ', 1);
  if (spaceIndex === -1) return { key: text };
  return { key: text.slice(0, spaceIndex), detail: text.slice(spaceIndex + 1) };
}

/** Notes which message a member has received or read. Another device may have reported a newer one before. */
function withReceipt(user: ConversationUser, receipt: ReceiptPush): ConversationUser {
  const { conversationMessageId, viewedTimestamp, deliveredTimestamp = -1 } = receipt;
  const isReadReceipt = !!viewedTimestamp;
  if (isReadReceipt) {
    const hasReadNewerMessage = user.viewedId > conversationMessageId;
    if (hasReadNewerMessage) return user;
    return { ...user, viewedId: conversationMessageId, viewedDateTimestamp: viewedTimestamp };
  }

  const hasReceivedNewerMessage = user.deliveredId > conversationMessageId;
  if (hasReceivedNewerMessage) return user;
  return { ...user, deliveredId: conversationMessageId, deliveredDateTimestamp: deliveredTimestamp };
}

/** Prepares a typed message to be shown and sent: with bold and italic text, and with all its attachments in one list. */
function formatMessage(message: ConversationMessage, bot?: BotOptions): ConversationMessage {
  const { preUploadedAttachments = [], ...otherFields } = message;
  const formattedMessage: ConversationMessage = {
    ...otherFields,
    message: replaceItalicsIfNotUrlOrEmail(message.message),
    attachments: [...message.attachments, ...preUploadedAttachments],
  };
  if (bot?.sendToBot) {
    formattedMessage.toBot = true;
  }
  return formattedMessage;
}

type FileKind = 'photo' | 'video' | 'document';

function fileKind(mimeType = ''): FileKind {
  if (mimeType.includes('video')) return 'video';
  const isPhoto = !mimeType || mimeType.startsWith('image');
  return isPhoto ? 'photo' : 'document';
}

const attachmentKind = ({ contentType, sketchData }: Attachment): FileKind =>
  contentType === 'SessionEntity' ? 'document' : fileKind(sketchData?.mimeType);

const DEVICE_ONLY_FIELDS = [
  'pendingAttachments',
  'sendUuid',
  'sendFailed',
  'poll',
  'missingMessage',
  'viewedMessageAcked',
  'fromCurrentUser',
  'gettingMissing',
  'showUnread',
  'calculatedHeight',
  'calculatedChatWidth',
  'optimisedVersion',
  'calcHeightHasImages',
  'messageIndex',
  'quotedMessage',
] as const satisfies (keyof ConversationMessage)[];

function toOutgoingMessage(message: ConversationMessage, conversationHash: string): OutgoingMessage {
  const outgoingMessage = { ...message, conversationHash };
  for (const field of DEVICE_ONLY_FIELDS) {
    delete outgoingMessage[field];
  }
  return outgoingMessage;
}

const withServerAttachments = (message: ConversationMessage): ConversationMessage => ({
  ...message,
  attachments: message.attachments.map(toServerAttachment),
});

/** Prepares an attachment in the form that the server expects. */
function toServerAttachment(attachment: Attachment): Attachment {
  const { contentData, ...serverAttachment } = attachment;
  if (!contentData) return serverAttachment;

  const { externalFilePath = '', mimeType = '', title } = contentData;
  const isPictureOrVideo = attachment.contentType === 'CustomPractice';
  if (isPictureOrVideo) {
    const customPracticeId = contentData.customPracticeId ?? attachment.contentId;
    return { ...serverAttachment, sketchData: { mimeType, customPracticeId, externalFilePath, title } };
  }

  if (!isDocumentStored(attachment)) throw new Error('Failed to get AWS Data');

  const sessionEntityId = contentData.sessionEntityId ?? attachment.contentId;
  const filePath = `standard${externalFilePath}`;
  const sessionData = { sessionEntityId, fullKey: filePath, resourceLocation: filePath };
  return { ...serverAttachment, sessionData };
}

function isDocumentStored({ awsData, sessionData }: Attachment): boolean {
  const hasAddress = !!(sessionData?.pdfUrl || sessionData?.resourceLocation);
  const hasStorageKeys = !!(awsData?.fullKey && awsData.awsDirectoryKey);
  return hasAddress || hasStorageKeys;
}

/** Leaves out the data that the app needs to show a file. The server has its own. */
function withoutFileData(attachment: Attachment): Attachment {
  const serverAttachment = { ...attachment };
  for (const field of ['sketchData', 'sessionData', 'awsData', 'contentData'] as const) {
    delete serverAttachment[field];
  }
  return serverAttachment;
}

/** Whether the server has refused something because an adult would be alone with a child. */
export function needsOtherAdult({ data }: RequestError): boolean {
  return !!(data as Partial<OtherAdultNeeded> | undefined)?.needsOtherAdult;
}
