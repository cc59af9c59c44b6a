import { DestroyRef, inject, Injector } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { SUPPORT_CLUB } from '@app/session/data/club.service';
import { runInBackground } from '@app/session/data/quietly';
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
  type OutgoingMessage,
  POLL_TIME_MESSAGE,
  type Receipt,
  type SentMessage,
} from '@common/wire/chats';
import { SIGNED_OUT_MESSAGE } from '@common/wire/connection';
import type { Push } from '@common/wire/wire';
import { BehaviorSubject, filter, firstValueFrom, map, merge, race, Subject, timer } from 'rxjs';
import { lateJoinTimestamp } from './chat-list';
import { conversationKey } from './conversations';
import { FilesFirstService } from './files-first.service';
import { isSent } from './message-merge';
import { plainText, putBeforeDraft, replaceItalicsIfNotUrlOrEmail } from './message-text';
import { fillPlaceholders, findPlaceholderPerson } from './message-view';
import { Messages, updateLatestMessage } from './messages';
import { pickDraft } from './stored-conversations.service';

const VIEWED_REPORT_INTERVAL_MS = 2000;
const TYPING_REPORT_INTERVAL_MS = 3000;
const DRAFT_SAVE_DELAY_MS = 1000;
/** The time limit for sending the message of a poll. After it, the person sees an error. */
const POLL_MESSAGE_TIMEOUT_MS = 20_000;
/** The number of attempts before a message without an answer is shown as failed. Each attempt sends it twice. */
const MAX_SEND_ATTEMPTS = 2;
/** How long to wait for the news that the person was removed from the club, after a message was refused. */
const CLUB_UPDATE_TIMEOUT_MS = 10_000;
/** How long the confirmation of a broadcast is shown, in milliseconds. */
const SENT_CONFIRMATION_MS = 2000;

/** A draft that is sent to the app's other tabs. */
interface DraftUpdate {
  userAccountId: number;
  conversationId: number;
  draft: Draft;
}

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
  private readonly preparedTexts = new Map<number, string>();
  /** When each message was last reported as read. */
  protected readonly viewReportedAt = new Map<number, number>();
  /** Open chats that the person has marked as unread, with their latest message at that time. */
  protected readonly markedAsUnread = new Map<number, number>();
  private readonly typingReportedAt = new Map<number, number>();
  private lastMessageTimestamp = 0;
  protected readonly unfinishedPolls = new Map<number, ConversationMessage>();
  private messageQueuedThisSession = false;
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
    const last = chat?.messages.at(-1)?.sentTimestamp ?? 0;
    // The time has to be after the latest message, even if the device's clock is slow. It also has to be unique.
    const now = Math.max(Date.now() > last ? Date.now() : last + 5000, this.lastMessageTimestamp + 1);
    this.lastMessageTimestamp = now;
    return {
      conversationMessageId: 0,
      conversationId: chat?.conversationId ?? 0,
      conversationHash: chat?.conversationHash,
      message,
      sentLocal: now,
      localId: now,
      sentTimestamp: now,
      userAccountId: this.account.getCurrentUser().userAccountId,
      conversationUserId: chat?.userConversationData?.conversationUserId ?? -1,
      previousMessageId: 0,
      pinMessage: false,
      statusMessage: false,
      attachments: [],
      quotedMessageId: chat?.pendingQuotedMessage?.conversationMessageId ?? -1,
    };
  }

  /** Sets the message that the next one will answer, or removes it. */
  async setQuotedMessage(conversationId: number, message: ConversationMessage | undefined): Promise<void> {
    await this.stored.change(conversationId, (chat) => ({ ...chat, pendingQuotedMessage: message }));
    this.sendDraftToOtherTabs(conversationId);
  }

  /**
   * Keeps a draft. It is stored on the device when the person stops typing for a moment, or at once if the draft is
   * empty.
   */
  updateDraft(conversationId: number, draft: Draft): void {
    this.stored.changeInMemory(conversationId, (chat) => ({ ...chat, ...draft }));
    this.sendDraftToOtherTabs(conversationId);
    this.unsavedDraftIds.add(conversationId);
    clearTimeout(this.draftTimer);
    this.draftTimer = setTimeout(
      () => {
        for (const id of this.unsavedDraftIds) {
          runInBackground(this.stored.storeDraft(id), 'The chats');
        }
        this.unsavedDraftIds.clear();
      },
      hasDraft(draft) ? DRAFT_SAVE_DELAY_MS : 0,
    );
  }

  /** Puts a text into the draft of a conversation. */
  async prepareMessage(conversationId: number, message: string): Promise<void> {
    const before = this.preparedTexts.get(conversationId);
    const changed = await this.stored.change(conversationId, (chat) => ({
      ...chat,
      pendingMessageText: putBeforeDraft(message, chat.pendingMessageText, before),
    }));
    this.preparedTexts.set(conversationId, message);
    this.draftChanges.next({ conversationId, draft: changed ?? { pendingMessageText: message } });
    this.sendDraftToOtherTabs(conversationId);
  }

  private sendDraftToOtherTabs(conversationId: number): void {
    const { userAccountId } = this.account.getCurrentUser();
    const draft = pickDraft(this.stored.get(conversationId));
    this.draftChannel?.postMessage({ userAccountId, conversationId, draft } satisfies DraftUpdate);
  }

  private applyDraftOfOtherTab({ userAccountId, conversationId, draft }: DraftUpdate): void {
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
    await this.stored.mergeMessages(conversationId, [this.formatMessage(message, bot)]);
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
    const written = this.formatMessage(message, bot);
    const ready = { ...written, attachments: written.attachments.map(toServerAttachment) };
    if (conversation && !broadcast) {
      // If the message may have arrived already, it keeps its id, so that the server doesn't add it twice.
      const sendUuid = message.sendUuid ?? crypto.randomUUID();
      const waiting = { ...written, sendUuid, pendingAttachments: [], sendFailed: undefined };
      runInBackground(this.stored.storeUnsentMessage(waiting), 'The chats');
      const kept = this.stored.mergeMessages(conversation.conversationId, [waiting]);
      // This doesn't wait for the storage, because the person may close the app right after sending.
      runInBackground(kept, 'The chats');
      return this.sendAndUpdate(conversation.conversationId, ready, sendUuid, bot);
    }

    const request = {
      ...toOutgoingMessage(ready, 'broadcast'),
      ...this.createSendOptions(bot),
      ...list,
      broadcast,
      userAccountIds,
    };
    // The request names the club, as the person may change to another one. Without a connection, it waits on the
    // device, even if the app is restarted.
    const { club } = this.clubs.getCurrentClub();
    const sent = await this.wss.request('sendMessageMkII', request, { club, persisted: true });
    this.userActions.recordOnce('sent1Message');
    runInBackground(this.wsSyncConversations(false, true), 'The chats');
    if (showSentIndicator) {
      await this.showSentConfirmation();
    }
    return sent;
  }

  /**
   * Sends a message without showing it first. `emailUserAccountIds` get a copy by email, and `failed` receives the
   * error if the server refuses.
   */
  async sendMessage(
    message: ConversationMessage,
    conversation: Conversation,
    options: RequestOptions = { persisted: true },
    emailUserAccountIds?: number[],
    failed?: (error: RequestError) => void,
  ): Promise<SentMessage | undefined> {
    const ready = { ...message, attachments: message.attachments.map(withoutFileData) };
    const request = { ...toOutgoingMessage(ready, conversation.conversationHash), emailUserAccountIds };
    try {
      const sent = await this.sendAfterPrevious(conversation.conversationId, () =>
        this.wss.request('sendMessage', request, { ...this.clubOf(conversation), ...options }),
      );
      await this.replaceWithSentVersion(message, sent);
      return sent;
    } catch (error) {
      if (error instanceof RequestError) {
        failed?.(error);
      }
      return this.logUnexpectedError(error);
    }
  }

  async resendMessage(message: ConversationMessage, bot?: BotOptions): Promise<void> {
    const conversation = this.stored.get(message.conversationId);
    if (conversation) {
      await this.sendMessageMkII(message, conversation, false, false, undefined, bot);
    }
  }

  /** Marks a message as failed, for example because a file couldn't be uploaded. */
  async messageFailed({ conversationId, sentLocal, sendUuid }: ConversationMessage): Promise<void> {
    await this.stored.changeMessages(conversationId, (other) =>
      !isSent(other) && other.sentLocal === sentLocal ? { ...other, sendUuid, sendFailed: true } : undefined,
    );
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
    const message =
      this.unfinishedPolls.get(conversationId) ?? this.newMessage(POLL_TIME_MESSAGE, conversation);
    this.unfinishedPolls.set(conversationId, message);
    const poll = { ...message, quotedMessageId: -1 };
    // The poll may be about files that are still being uploaded.
    await this.filesFirst.earlierFilesSent(message);
    // The person has cancelled the poll in the meantime.
    if (!this.unfinishedPolls.has(conversationId)) return undefined;

    const sent = await this.sendMessage(poll, conversation, { timeLimit: POLL_MESSAGE_TIMEOUT_MS });
    if (sent) {
      this.unfinishedPolls.delete(conversationId);
    }
    return sent;
  }

  /** Sends an automatic message to new members, only once until the app is closed. */
  async sendAutoMessage(fields: Record<string, unknown>): Promise<string> {
    if (this.messageQueuedThisSession) return 'already queued this session';
    this.messageQueuedThisSession = true;
    try {
      const { message = '' } = await this.wss.request('addAutoMessage', { broadcast: true, ...fields });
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

  /** The text of a status message, as this person sees it. Empty if the message isn't meant for them. */
  prepareStatusMessage(
    text: string,
    conversation: Pick<Conversation, 'title'>,
    sender: { userAccountId?: number; firstName?: string } | undefined,
    own: boolean,
  ): string {
    if (text.includes('getAppVersionAnd')) return '';
    if (text.includes('AppVersion')) return own ? '' : text;

    const name =
      sender?.firstName || this.addressBook.getContactSync(sender?.userAccountId ?? 0)?.firstName || '';
    const blank = text.indexOf(' ', 1);
    if (blank < 0) {
      const values = { groupName: conversation.title, name };
      return this.language.text(`chatView.${text}.${own ? 'sent' : 'received'}`, values);
    }

    const key = text.slice(0, blank);
    const data = text.slice(blank + 1);
    if (key === 'youJoined') return this.youJoined(Number(data));
    return this.language.text(`chatView.${key}.${own ? 'sent' : 'received'}`, { data, name });
  }

  youJoined(time: number): string {
    return this.language.text('chatView.youJoined', {
      data: this.dates.toFormat(time, 'dd/MM/yyyy, HH:mm'),
    });
  }

  /** Adds the latest message as a single line of text for the list. */
  updateRecentMessage(conversation: Conversation): Conversation {
    const message = conversation.messages.at(-1);
    if (!message) {
      const joined = lateJoinTimestamp(conversation);
      const recentMessage = joined ? this.youJoined(joined) : this.language.text('chatView.noMessage');
      return { ...conversation, recentMessage };
    }

    const sender = conversation.conversationUsers.find(
      ({ conversationUserId, userAccountId }) =>
        conversationUserId === message.conversationUserId || userAccountId === message.userAccountId,
    );
    const own = message.userAccountId === this.account.getCurrentUser().userAccountId;
    const recentMessage = message.statusMessage
      ? sender && this.prepareStatusMessage(message.message, conversation, sender, own)
      : this.previewText(message, sender, conversation);
    return { ...conversation, recentMessage };
  }

  /** A message without markup. For a GIF, it tells who has sent it. */
  sanitizeString(
    text: string,
    sender?: Pick<ConversationUser, 'userAccountId' | 'firstName'> | null,
  ): string {
    if (!text.includes('giphy.gif') || sender === null) return plainText(text);
    const own = sender?.userAccountId === this.account.getCurrentUser().userAccountId;
    const name = own ? this.language.text('chatView.you') : (sender?.firstName ?? '');
    return `${name} ${this.language.text('chatView.sharedGif')}`.trim();
  }

  /** Reports the newest message that the person has seen. */
  async viewedMessage(conversation: Conversation, conversationMessageId: number): Promise<void> {
    const last = this.viewReportedAt.get(conversationMessageId) ?? 0;
    if (Date.now() - last < VIEWED_REPORT_INTERVAL_MS) return;

    this.viewReportedAt.set(conversationMessageId, Date.now());
    const conversationUserId = conversation.userConversationData?.conversationUserId ?? -1;
    const receipt = { ...conversationKey(conversation), conversationMessageId, conversationUserId };
    this.wss.push('viewedMessage', receipt, this.clubOf(conversation));
    await this.stored.change(conversation.conversationId, (chat) => {
      const own = chat.userConversationData;
      const marks = { viewedId: conversationMessageId, viewedDateTimestamp: Date.now() };
      const isLater = own && own.viewedId < conversationMessageId;
      return {
        ...chat,
        newMessages: this.unreadCountAfterViewing(chat),
        userConversationData: isLater ? { ...own, ...marks } : own,
      };
    });
  }

  /** Whether the person has marked the open chat as unread, and no message has arrived since. */
  isKeptUnread(conversationId: number): boolean {
    const latest = this.markedAsUnread.get(conversationId);
    return !!latest && latest === this.latestMessageIdIn(conversationId);
  }

  protected latestMessageIdIn(conversationId: number): number | undefined {
    return this.stored.get(conversationId)?.messages.filter(isSent).at(-1)?.conversationMessageId;
  }

  /** Reports that the person has opened a conversation, and updates what the other members have read. */
  async openedConversation(conversation: Conversation): Promise<void> {
    const answer = await this.wss
      .request('openedConversation', conversationKey(conversation), this.clubOf(conversation))
      .catch((error: unknown) => {
        // The chat can be read without this answer, so the error isn't shown.
        if (!(error instanceof RequestError)) throw error;
      });
    if (!answer) return;

    const users = answer.conversationUsers;
    const present = users.filter(isInConversation);
    if (!present.length) return;

    const chat = await this.stored.change(conversation.conversationId, (held) => ({
      ...held,
      // Messages only count as read when the person scrolls to them.
      newMessages: this.isKeptUnread(held.conversationId)
        ? held.newMessages
        : this.unreadCountAfterViewing(held, held.newMessages),
      conversationUsers: users.map((user) => ({
        ...held.conversationUsers.find((known) => known.conversationUserId === user.conversationUserId),
        ...user,
      })),
    }));
    const sentId = Math.max(...present.map((user) => user.sentId));
    if (chat && sentId > (chat.latestMessageId ?? 0)) {
      await this.getMessage(sentId, chat.conversationId);
    }
  }

  /** Tells the others that the person is typing, but not with every key. */
  typingMessage(conversation: Conversation): void {
    const { conversationId } = conversation;
    if (Date.now() - (this.typingReportedAt.get(conversationId) ?? 0) < TYPING_REPORT_INTERVAL_MS) return;
    this.typingReportedAt.set(conversationId, Date.now());
    // This information is only useful right now, so it doesn't wait for a connection.
    if (this.wss.connected !== 'isOpenWs') return;
    this.wss.push('typingMessage', conversationKey(conversation), this.clubOf(conversation));
  }

  protected sendUnsentMessages(messages: readonly ConversationMessage[]): void {
    for (const message of messages) {
      if (isSent(message) || message.sendFailed) continue;
      const { conversationId, attachments, pendingAttachments } = message;
      if (pendingAttachments?.length) {
        runInBackground(
          this.filesFirst.delayLaterMessages(message, this.sendMessageWithFiles(message)),
          'The chats',
        );
      } else {
        runInBackground(
          this.sendAndUpdate(conversationId, {
            ...message,
            attachments: attachments.map(toServerAttachment),
          }),
          'The chats',
        );
      }
    }
  }

  /** Sends a message whose files were stored on the device. */
  private async sendMessageWithFiles(message: ConversationMessage): Promise<void> {
    const { ChatAttachmentsService } = await import('./chat-attachments.service');
    await this.injector.get(ChatAttachmentsService).continueSending(message);
  }

  /**
   * The number of unread messages. In the mode "resolve" of support staff, it is counted from the last message that
   * they have read.
   */
  private unreadCountAfterViewing({ messages, userConversationData: own }: Conversation, unread = 0): number {
    const isWorkedThrough =
      this.account.getCurrentUser().brivelSettings?.contactsFilter?.['messageMode'] === 'resolve';
    if (!isWorkedThrough || !own) return unread;
    const others = messages.filter(
      ({ conversationMessageId, userAccountId }) =>
        conversationMessageId > own.viewedId && userAccountId !== own.userAccountId,
    );
    return Math.max(0, others.length - 1);
  }

  private formatMessage(message: ConversationMessage, bot?: BotOptions): ConversationMessage {
    const { preUploadedAttachments = [], ...rest } = message;
    return {
      ...rest,
      message: replaceItalicsIfNotUrlOrEmail(message.message),
      attachments: [...message.attachments, ...preUploadedAttachments],
      ...(bot?.sendToBot && { toBot: true }),
    };
  }

  private createSendOptions(bot?: BotOptions) {
    return {
      broadcast: false,
      keepAudio: true,
      overwriteExisting: false,
      removeWatermark: true,
      mobileFirst: true,
      makePdfThumbs: true,
      bot,
    } as const;
  }

  private async sendAndUpdate(
    conversationId: number,
    message: ConversationMessage,
    uuid = message.sendUuid,
    bot?: BotOptions,
  ): Promise<SentMessage | undefined> {
    try {
      const files = this.filesFirst.earlierFilesSent(message);
      if (files) {
        await files;
      }
      const sent = await this.sendAfterPrevious(conversationId, () => {
        const conversation = this.stored.get(conversationId);
        const isMine = Number(message.userAccountId) === Number(this.account.getCurrentUser().userAccountId);
        if (!conversation || !isMine) throw new RequestError('The conversation is gone', 'signedOut');
        const request = {
          ...toOutgoingMessage(message, conversation.conversationHash),
          ...this.createSendOptions(bot),
        };
        return this.retryAfterTimeout(() =>
          this.wss.request('sendMessageMkII', request, { ...this.clubOf(conversation), uuid }),
        );
      });
      await this.replaceWithSentVersion(message, sent);
      this.userActions.recordOnce('sent1Message');
      return sent;
    } catch (error) {
      const { reason, serverMessage } = error instanceof RequestError ? error : {};
      // If the person was signed out elsewhere, the message waits until they sign in again.
      if (reason === 'refused' && serverMessage !== SIGNED_OUT_MESSAGE) {
        await this.messageFailed({ ...message, sendUuid: undefined });
        // The person may have been removed from the conversation, so it is loaded again.
        void this.getConversationWs(conversationId);
        runInBackground(this.reportUnsentToFormerMember(conversationId), 'The chats');
      }
      if (reason === 'late') {
        await this.messageFailed({ ...message, sendUuid: uuid });
      }
      return this.logUnexpectedError(error);
    }
  }

  /**
   * Tells people who were removed from the club that their message wasn't sent. They can't see this in the chat any
   * more.
   */
  private async reportUnsentToFormerMember(conversationId: number): Promise<void> {
    const chat = await firstValueFrom(this.watchConversation(conversationId));
    const { addressBookId: support } = this.clubs.SUPPORT_USER;
    if (!chat || chat.addressBookId === support) return;

    const isOut = this.clubs.clubsSubscriber.pipe(
      map((clubs) => clubs.every(({ addressBookId }) => addressBookId !== chat.addressBookId)),
      filter(Boolean),
    );
    // The server may report the change of the club shortly after refusing the message.
    if (!(await firstValueFrom(race(isOut, timer(CLUB_UPDATE_TIMEOUT_MS).pipe(map(() => false)))))) return;

    const id = `unsent-${conversationId}`;
    await this.toasts.dismiss(id);
    void this.toasts.presentError(id, this.language.text('chatView.unsentOutside', { title: chat.title }));
  }

  private async retryAfterTimeout<T>(send: () => Promise<T>, rounds = MAX_SEND_ATTEMPTS): Promise<T> {
    try {
      return await send();
    } catch (error) {
      const isLate = error instanceof RequestError && error.reason === 'late';
      if (!isLate || rounds <= 1) throw error;
      return this.retryAfterTimeout(send, rounds - 1);
    }
  }

  /** Sends a message when the previous one in this conversation has arrived or failed. */
  private sendAfterPrevious<T>(conversationId: number, send: () => Promise<T>): Promise<T> {
    const done = (this.lastSends.get(conversationId) ?? Promise.resolve()).then(send);
    const settled = done.catch(() => undefined);
    this.lastSends.set(conversationId, settled);
    return done;
  }

  /** Updates a message that the server has received. */
  private async replaceWithSentVersion(message: ConversationMessage, sent: SentMessage): Promise<void> {
    const { conversationMessageId, previousMessageId, conversationUserId, sentTimestamp, attachments } = sent;
    const numbered: ConversationMessage = {
      ...message,
      sendUuid: undefined,
      sendFailed: undefined,
      pendingAttachments: undefined,
      conversationMessageId,
      previousMessageId: previousMessageId || message.previousMessageId,
      ...(conversationUserId > 0 && { conversationUserId }),
      ...(sentTimestamp && { sentTimestamp }),
      attachments: attachments ?? message.attachments,
    };
    const merged = await this.stored.mergeMessages(sent.conversationId, [numbered], updateLatestMessage);
    if (merged) {
      runInBackground(this.loadMissingContent(merged), 'The chats');
    }
  }

  private async showSentConfirmation(): Promise<void> {
    await this.loader.withLoader(() => wait(SENT_CONFIRMATION_MS), 10_000, {
      offline: true,
      spinner: null,
      translucent: true,
      message: markup`<ion-icon name="paper-plane"></ion-icon>`,
    });
    this.broadcastSubject.next(true);
  }

  private previewText(
    message: ConversationMessage,
    sender: ConversationUser | undefined,
    conversation: Conversation,
  ): string {
    if (isDeletedMessage(message)) return this.language.text('chatView.messageDeleted');
    const { poll } = message;
    if (message.message === POLL_TIME_MESSAGE) {
      const question = poll && plainText(poll.questionText);
      return question ? this.language.text('chatView.poll', { question }) : POLL_TIME_MESSAGE.slice(0, -1);
    }
    const text = this.sanitizeString(this.fillPlaceholdersIn(message, conversation), sender);
    return [this.describeFiles(message), text].filter(Boolean).join(' · ');
  }

  private fillPlaceholdersIn(
    { message, userAccountId }: ConversationMessage,
    conversation: Conversation,
  ): string {
    if (!message.includes('!{')) return message;
    const reader = findPlaceholderPerson(
      userAccountId,
      conversation.conversationUsers,
      this.account.getCurrentUser(),
    );
    const { club } = this.clubOf(conversation);
    const title = this.clubs.getClubs().find((other) => other.club === club)?.title ?? '';
    return fillPlaceholders(message, reader, title);
  }

  /** Describes the files of a message, including those that are still being uploaded. */
  private describeFiles({
    attachments,
    preUploadedAttachments = [],
    pendingAttachments = [],
  }: ConversationMessage): string {
    const kinds = [
      ...[...attachments, ...preUploadedAttachments].map(({ contentType, sketchData }) =>
        contentType === 'SessionEntity' ? 'document' : fileKind(sketchData?.mimeType),
      ),
      ...pendingAttachments.map(({ type }) => fileKind(type)),
    ];
    if (!kinds.length) return '';
    const kind = kinds.every((other) => other === kinds[0]) ? kinds[0] : 'file';
    return this.language.text(`chatView.attached.${kind}`, { count: kinds.length });
  }

  private newMessageSubscribe(): void {
    this.wss
      .pushes('sendMessage', { everyClub: true })
      .subscribe((message) => runInBackground(this.receiveMessage(message), 'The chats'));
  }

  private async receiveMessage(message: ConversationMessage): Promise<void> {
    const { conversationId, conversationMessageId } = message;
    if (this.adminLogin || !this.stored.isLoaded) return;

    const me = this.account.getCurrentUser().userAccountId;
    const isOwn = message.userAccountId === me;
    if (!this.stored.get(conversationId)) {
      const isBroadcast = message.broadcastMessage || message.broadcastConversationMessage;
      if (!isBroadcast || isOwn) {
        await this.wsSyncConversations(true, true);
      } else {
        await this.getConversationWs(conversationId);
      }
      return;
    }

    const known = await this.stored.findMessage(conversationId, conversationMessageId);
    const isNews = !known || isDeletedMessage(message) !== isDeletedMessage(known);
    if (!isNews) return;

    const news = this.withoutOldDeletedMessages(conversationId, [message]);
    const chat = await this.getMergeConversationMessages(conversationId, news);
    if (chat && isDeletedMessage(message)) {
      await this.uncountDeletedMessage(chat, message);
    }
    if (!chat || known || isOwn || isDeletedMessage(message)) return;

    const isSender = (user: ConversationUser) => user.conversationUserId === message.conversationUserId;
    // If the sender has only just joined the team, the chat has to be loaded again to know them.
    const isStranger = !chat.conversationUsers.some(isSender);
    const current = isStranger ? await this.getConversationWs(conversationId) : chat;
    const sender = current && current.conversationUsers.find(isSender);
    if (!sender) return;

    const isOpen = this.openChatIdSubject.value === conversationId;
    const isMerged = chat.messages.some((other) => other.conversationMessageId === conversationMessageId);
    if (isMerged && !message.statusMessage) {
      await this.stored.change(conversationId, (held) => {
        // The server may have counted the message already, or the person has read it in the open chat.
        const { userConversationData: own, countedId = 0, newMessages = 0 } = held;
        const isNew = conversationMessageId > Math.max(own?.viewedId ?? 0, countedId);
        return isNew ? { ...held, newMessages: newMessages + 1 } : undefined;
      });
    }
    // The sender has stopped typing.
    this.stored.changeInMemory(conversationId, ({ info, ...held }) => (info ? held : undefined));
    if (message.statusMessage) return this.processStatusMessage(chat);
    if (isOpen || isMuted(chat)) return;

    const isPicture = message.message.includes('brivelPureImage');
    const said = !isPicture && this.previewText(message, sender, current);
    const text = `${sender.firstName}: ${said || '✨'}`;
    const go = async () => {
      const [{ OpenChatService }, { ModalService }] = await Promise.all([
        import('./open-chat.service'),
        import('@app/shared/modal.service'),
      ]);
      // The person may be asked whether to discard unsaved changes. If they stay, the chat isn't opened.
      if (!(await this.injector.get(ModalService).dismissAll())) return;
      await this.injector.get(OpenChatService).openConversation(conversationId);
    };
    // The message is from another club. Its name is shown, because "Open" changes to that club.
    const { club } = this.clubOf(chat);
    const isElsewhere = club !== this.clubs.getCurrentClub().club && club !== SUPPORT_CLUB;
    const title = isElsewhere ? this.clubs.getClubs().find((other) => other.club === club)?.title : undefined;
    void this.toasts.presentToast(text, title, { text: 'chatView.openRename', action: go });
  }

  /** Reduces the number of unread messages if one of them was deleted. */
  private async uncountDeletedMessage(
    { conversationId }: Conversation,
    message: ConversationMessage,
  ): Promise<void> {
    await this.stored.change(conversationId, (chat) => {
      const { newMessages = 0, userConversationData: own } = chat;
      const isUnseen = own && message.conversationMessageId > own.viewedId;
      const isOthers = message.userAccountId !== own?.userAccountId;
      return isUnseen && isOthers && newMessages ? { ...chat, newMessages: newMessages - 1 } : undefined;
    });
  }

  /** Loads the conversation again, because its members or its title have changed. */
  private async processStatusMessage({ conversationId, conversationHash }: Conversation): Promise<void> {
    await this.getConversationWs(conversationId, conversationHash);
  }

  private statusSubscribes(): void {
    const notice = (key: string) => (push: { conversationId: number; userAccountId: number }) => {
      const { conversationId, userAccountId } = push;
      const chat = this.stored.get(conversationId);
      const member = chat?.conversationUsers.find((user) => user.userAccountId === userAccountId);
      if (!member || userAccountId === this.account.getCurrentUser().userAccountId) return;

      const statusJSON = { firstName: member.firstName, text: this.language.text(key) };
      this.stored.changeInMemory(conversationId, (held) => ({ ...held, statusJSON }));
      // If the member continues to type, a newer status has replaced this one, which then stays.
      const shown = this.utils.timeOutStatus(conversationId, this.stored.list, ({ info }) =>
        this.stored.changeInMemory(conversationId, (held) =>
          held.info === shown?.info ? { ...held, info } : undefined,
        ),
      );
      this.stored.changeInMemory(conversationId, (held) => ({ ...held, info: shown?.info }));
    };
    this.wss.pushes('typingMessage', { everyClub: true }).subscribe(notice('chatView.isTyping'));
    this.wss.pushes('openedConversation', { everyClub: true }).subscribe(notice('chatView.isOnline'));
  }

  private messageStatusSubscribes(): void {
    const delivered = this.wss.pushes('deliveredMessage', { everyClub: true });
    const viewed = this.wss.pushes('viewedMessage', { everyClub: true });
    merge(delivered, viewed).subscribe((receipt) => runInBackground(this.applyReceipt(receipt), 'The chats'));
    this.wss
      .pushes('markedConversation', { everyClub: true })
      .subscribe(({ conversationUser, newMessages }) =>
        runInBackground(this.applyOwnSettings(conversationUser, newMessages), 'The chats'),
      );
  }

  /**
   * Applies changes from another device, where the person has archived or muted the conversation, or marked it as
   * unread.
   */
  private async applyOwnSettings(row: ConversationUser, newMessages: number): Promise<void> {
    const { conversationId } = row;
    const latest = this.latestMessageIdIn(conversationId);
    if (newMessages && latest && conversationId === this.openChatIdSubject.value) {
      this.markedAsUnread.set(conversationId, latest);
    }
    await this.stored.change(conversationId, (chat) => ({
      ...chat,
      newMessages,
      userConversationData: { ...chat.userConversationData, ...row },
    }));
  }

  private async applyReceipt(
    receipt: Receipt & { deliveredTimestamp?: number } & Partial<Push<'viewedMessage'>>,
  ): Promise<void> {
    const { conversationId, userAccountId, conversationMessageId: id } = receipt;
    const { deliveredTimestamp, viewedTimestamp, counted } = receipt;
    const isOwn = userAccountId === this.account.getCurrentUser().userAccountId;
    const marks = viewedTimestamp
      ? { viewedId: id, viewedDateTimestamp: viewedTimestamp }
      : { deliveredId: id, deliveredDateTimestamp: deliveredTimestamp ?? -1 };
    // Another device may report an older message than the one that is already known.
    const marked = (user: ConversationUser) =>
      (viewedTimestamp ? user.viewedId : user.deliveredId) > id ? user : { ...user, ...marks };
    await this.stored.change(conversationId, (chat) => ({
      ...chat,
      // If more messages were read on this device, the server already knows and will send a new number.
      ...(counted &&
        id >= (chat.userConversationData?.viewedId ?? 0) && {
          newMessages: this.unreadCountAfterViewing(chat, counted.newMessages),
          countedId: Math.max(counted.countedId, chat.countedId ?? 0),
        }),
      ...(isOwn && chat.userConversationData && { userConversationData: marked(chat.userConversationData) }),
      conversationUsers: chat.conversationUsers.map((user) =>
        user.userAccountId === userAccountId ? marked(user) : user,
      ),
    }));
  }
}

const fileKind = (type = '') =>
  type.includes('video') ? 'video' : !type || type.startsWith('image') ? 'photo' : 'document';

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
  const sent = { ...message, conversationHash };
  for (const field of DEVICE_ONLY_FIELDS) {
    delete sent[field];
  }
  return sent;
}

/** Prepares an attachment in the form that the server expects. */
function toServerAttachment(attachment: Attachment): Attachment {
  const { contentData, contentType } = attachment;
  const rest = { ...attachment };
  delete rest.contentData;
  if (!contentData) return rest;

  const { externalFilePath = '', mimeType = '', title } = contentData;
  if (contentType === 'CustomPractice') {
    const customPracticeId = contentData.customPracticeId ?? attachment.contentId;
    return { ...rest, sketchData: { mimeType, customPracticeId, externalFilePath, title } };
  }

  const { awsData, sessionData } = attachment;
  const isStored =
    sessionData?.pdfUrl || sessionData?.resourceLocation || (awsData?.fullKey && awsData.awsDirectoryKey);
  if (!isStored) throw new Error('Failed to get AWS Data');

  const place = `standard${externalFilePath}`;
  const sessionEntityId = contentData.sessionEntityId ?? attachment.contentId;
  return { ...rest, sessionData: { sessionEntityId, fullKey: place, resourceLocation: place } };
}

function withoutFileData(attachment: Attachment): Attachment {
  const rest = { ...attachment };
  for (const field of ['sketchData', 'sessionData', 'awsData', 'contentData'] as const) {
    delete rest[field];
  }
  return rest;
}
