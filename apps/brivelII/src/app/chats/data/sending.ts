import { DestroyRef, inject, Injector } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { SUPPORT_CLUB } from '@app/session/data/club.service';
import { quietly } from '@app/session/data/quietly';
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
import { joinedLater } from './chat-list';
import { keyOf } from './conversations';
import { FilesFirstService } from './files-first.service';
import { isSent } from './message-merge';
import { plainText, replaceItalicsIfNotUrlOrEmail, withDraft } from './message-text';
import { addressee, personalised } from './message-view';
import { Messages, withLatest } from './messages';
import { draftOf } from './stored-conversations.service';

const VIEWED_PAUSE = 2000;
const TYPING_PAUSE = 3000;
const DRAFT_PAUSE = 1000;
/** By then the message of a poll is there, or the person hears that it isn't. */
const POLL_PATIENCE = 20_000;
/** How often a message that gets no answer is sent, each time twice, before the person is asked. */
const ROUNDS = 2;
/** By then it is known whether the person is still in the club of a refused message. */
const CLUB_PAUSE = 10_000;
/** How long it shows that a message to many has gone out. */
const SENT_SHOWS = 2000;

/** What somebody is writing in one tab, for the others. */
interface DraftNews {
  userAccountId: number;
  conversationId: number;
  draft: Draft;
}

/** The person's messages on their way out, those of others coming in, and who has seen what. */
export abstract class Sending extends Messages {
  protected readonly userActions = inject(UserActionService);
  private readonly dates = inject(DateTimeService);
  private readonly filesFirst = inject(FilesFirstService);
  private readonly injector = inject(Injector);
  private readonly loader = inject(LoaderService);

  /** True each time a message to many people has gone out, once that was shown. */
  readonly broadcastSubject = new BehaviorSubject(false);

  /** Each conversation's messages leave one after another, in the order in which they were written. */
  private readonly leaving = new Map<number, Promise<unknown>>();
  /** Another page or tab has written something for a conversation, which may be open. */
  readonly prepared = new Subject<{ conversationId: number; draft: Draft }>();
  private readonly preparedTexts = new Map<number, string>();
  /** When each message was reported as seen. */
  protected readonly viewedAt = new Map<number, number>();
  /** Of open chats that the person marked as unread: their latest message then. */
  protected readonly keptUnread = new Map<number, number>();
  private readonly typedAt = new Map<number, number>();
  private lastWritten = 0;
  protected readonly unansweredPolls = new Map<number, ConversationMessage>();
  private messageQueuedThisSession = false;
  private readonly drafted = new Set<number>();
  private draftTimer?: ReturnType<typeof setTimeout>;
  /** The app's other tabs, in which the same chat may be open. */
  private readonly tabs?: BroadcastChannel;

  constructor() {
    super();
    this.newMessageSubscribe();
    this.statusSubscribes();
    this.messageStatusSubscribes();
    if (!('BroadcastChannel' in globalThis)) return;

    this.tabs = new BroadcastChannel('drafts');
    this.tabs.onmessage = ({ data }: MessageEvent<DraftNews>) => this.heardOf(data);
    inject(DestroyRef).onDestroy(() => this.tabs?.close());
  }

  /** A message of the signed-in person, ready to be sent. */
  newMessage(message: string, chat?: Conversation): ConversationMessage {
    const last = chat?.messages.at(-1)?.sentTimestamp ?? 0;
    // Behind what is there, even when the device's clock is late. No two are of the same moment.
    const now = Math.max(Date.now() > last ? Date.now() : last + 5000, this.lastWritten + 1);
    this.lastWritten = now;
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

  /** Has the next message answer this one, or none. */
  async quote(conversationId: number, message: ConversationMessage | undefined): Promise<void> {
    await this.stored.change(conversationId, (chat) => ({ ...chat, pendingQuotedMessage: message }));
    this.tellTabs(conversationId);
  }

  /** Keeps what is being written; it is stored once the person pauses, and what was sent is gone at once. */
  keepDraft(conversationId: number, draft: Draft): void {
    this.stored.show(conversationId, (chat) => ({ ...chat, ...draft }));
    this.tellTabs(conversationId);
    this.drafted.add(conversationId);
    clearTimeout(this.draftTimer);
    this.draftTimer = setTimeout(
      () => {
        for (const id of this.drafted) {
          quietly(this.stored.keepDraft(id), 'The chats');
        }
        this.drafted.clear();
      },
      hasDraft(draft) ? DRAFT_PAUSE : 0,
    );
  }

  /** Has a text wait in a conversation, ready to be sent. */
  async prepareMessage(conversationId: number, message: string): Promise<void> {
    const before = this.preparedTexts.get(conversationId);
    const changed = await this.stored.change(conversationId, (chat) => ({
      ...chat,
      pendingMessageText: withDraft(message, chat.pendingMessageText, before),
    }));
    this.preparedTexts.set(conversationId, message);
    this.prepared.next({ conversationId, draft: changed ?? { pendingMessageText: message } });
    this.tellTabs(conversationId);
  }

  private tellTabs(conversationId: number): void {
    const { userAccountId } = this.account.getCurrentUser();
    const draft = draftOf(this.stored.get(conversationId));
    this.tabs?.postMessage({ userAccountId, conversationId, draft } satisfies DraftNews);
  }

  private heardOf({ userAccountId, conversationId, draft }: DraftNews): void {
    if (userAccountId !== this.account.getCurrentUser().userAccountId) return;
    this.stored.show(conversationId, (chat) => ({ ...chat, ...draft }));
    this.prepared.next({ conversationId, draft });
  }

  /** Shows a message in its conversation at once, while its files still go up. */
  async preSendMessage(
    message: ConversationMessage,
    { conversationId }: Conversation,
    bot?: BotOptions,
  ): Promise<void> {
    await this.stored.merge(conversationId, [this.written(message, bot)]);
  }

  /**
   * Sends a message to a conversation, or with `broadcast` to each of some people on their own. That one fails with
   * a `RequestError` when the server refuses; what becomes of one to a conversation shows there.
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
    const written = this.written(message, bot);
    const ready = { ...written, attachments: written.attachments.map(toSend) };
    if (conversation && !broadcast) {
      // One that may have arrived keeps its name, so that nobody gets it twice.
      const sendUuid = message.sendUuid ?? crypto.randomUUID();
      const waiting = { ...written, sendUuid, pendingAttachments: [], sendFailed: undefined };
      quietly(this.stored.keepUnsent(waiting), 'The chats');
      const kept = this.stored.merge(conversation.conversationId, [waiting]);
      // It leaves at once: who closes the app right after sending means to have sent it.
      quietly(kept, 'The chats');
      return this.leave(conversation.conversationId, ready, sendUuid, bot);
    }

    const request = {
      ...outgoing(ready, 'broadcast'),
      ...this.extras(bot),
      ...list,
      broadcast,
      userAccountIds,
    };
    // The chats that get it too follow, wherever the person is by then. Without a network it waits, also over a restart.
    const { club } = this.clubs.getCurrentClub();
    const sent = await this.wss.request('sendMessageMkII', request, { club, persisted: true });
    this.userActions.recordOnce('sent1Message');
    quietly(this.wsSyncConversations(false, true), 'The chats');
    if (showSentIndicator) {
      await this.showSent();
    }
    return sent;
  }

  /**
   * Sends a message as it is; it shows once the server has it. Some of the conversation may get a copy by mail. Why it
   * didn't get there hears only who asks for it.
   */
  async sendMessage(
    message: ConversationMessage,
    conversation: Conversation,
    options: RequestOptions = { persisted: true },
    emailUserAccountIds?: number[],
    failed?: (error: RequestError) => void,
  ): Promise<SentMessage | undefined> {
    const ready = { ...message, attachments: message.attachments.map(withoutData) };
    const request = { ...outgoing(ready, conversation.conversationHash), emailUserAccountIds };
    try {
      const sent = await this.inTurn(conversation.conversationId, () =>
        this.wss.request('sendMessage', request, { ...this.clubOf(conversation), ...options }),
      );
      await this.arrived(message, sent);
      return sent;
    } catch (error) {
      if (error instanceof RequestError) {
        failed?.(error);
      }
      return this.giveUp(error);
    }
  }

  /** Tries a failed message once more. */
  async resendMessage(message: ConversationMessage, bot?: BotOptions): Promise<void> {
    const conversation = this.stored.get(message.conversationId);
    if (conversation) {
      await this.sendMessageMkII(message, conversation, false, false, undefined, bot);
    }
  }

  /** Shows that a message can't go out, such as when one of its files didn't get up. */
  async messageFailed({ conversationId, sentLocal, sendUuid }: ConversationMessage): Promise<void> {
    await this.stored.changeMessages(conversationId, (other) =>
      !isSent(other) && other.sentLocal === sentLocal ? { ...other, sendUuid, sendFailed: true } : undefined,
    );
  }

  /** Takes away a message that never went out. */
  async removeUnsent({ conversationId, sentLocal }: ConversationMessage): Promise<void> {
    await this.stored.removeUnsent(conversationId, sentLocal);
  }

  /** The message that will hold a poll. It goes out now or not at all: the poll has to follow. */
  async sendPollMessage(conversationId: number): Promise<SentMessage | undefined> {
    const conversation = this.stored.get(conversationId);
    if (!conversation) return undefined;

    // One whose answer got lost may stand there already, without its question: another try is the same message.
    const message =
      this.unansweredPolls.get(conversationId) ?? this.newMessage(POLL_TIME_MESSAGE, conversation);
    this.unansweredPolls.set(conversationId, message);
    const poll = { ...message, quotedMessageId: -1 };
    // It may ask about them.
    await this.filesFirst.before(message);
    // The person has turned back meanwhile.
    if (!this.unansweredPolls.has(conversationId)) return undefined;

    const sent = await this.sendMessage(poll, conversation, { timeLimit: POLL_PATIENCE });
    if (sent) {
      this.unansweredPolls.delete(conversationId);
    }
    return sent;
  }

  /** A word of the app's own to new members, once while the app runs. */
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

  /** Has a conversation say what happened in it. */
  async sendStatusMessage(key: ChatStatusMessage, conversationId: number, data?: string): Promise<void> {
    const conversation = this.stored.get(conversationId);
    if (!conversation) return;
    const message = this.newMessage(data ? `${key} ${data}` : key, conversation);
    await this.sendMessage({ ...message, statusMessage: true, quotedMessageId: -1 }, conversation);
  }

  /** What a status message says to the person; nothing for what is none of their business. */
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

  /** Adds the last message in a line. */
  updateRecentMessage(conversation: Conversation): Conversation {
    const message = conversation.messages.at(-1);
    if (!message) {
      const joined = joinedLater(conversation);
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
      : this.preview(message, sender, conversation);
    return { ...conversation, recentMessage };
  }

  /** A message as text, or who sent a moving picture. */
  sanitizeString(
    text: string,
    sender?: Pick<ConversationUser, 'userAccountId' | 'firstName'> | null,
  ): string {
    if (!text.includes('giphy.gif') || sender === null) return plainText(text);
    const own = sender?.userAccountId === this.account.getCurrentUser().userAccountId;
    const name = own ? this.language.text('chatView.you') : (sender?.firstName ?? '');
    return `${name} ${this.language.text('chatView.sharedGif')}`.trim();
  }

  /** Reports the newest message that the person has before their eyes. */
  async viewedMessage(conversation: Conversation, conversationMessageId: number): Promise<void> {
    const last = this.viewedAt.get(conversationMessageId) ?? 0;
    if (Date.now() - last < VIEWED_PAUSE) return;

    this.viewedAt.set(conversationMessageId, Date.now());
    const conversationUserId = conversation.userConversationData?.conversationUserId ?? -1;
    const receipt = { ...keyOf(conversation), conversationMessageId, conversationUserId };
    this.wss.push('viewedMessage', receipt, this.clubOf(conversation));
    await this.stored.change(conversation.conversationId, (chat) => {
      const own = chat.userConversationData;
      const marks = { viewedId: conversationMessageId, viewedDateTimestamp: Date.now() };
      const isLater = own && own.viewedId < conversationMessageId;
      return {
        ...chat,
        newMessages: this.leftToResolve(chat),
        userConversationData: isLater ? { ...own, ...marks } : own,
      };
    });
  }

  /** Whether the person marked a chat as unread that they still have open, and nothing has come since. */
  staysUnread(conversationId: number): boolean {
    const latest = this.keptUnread.get(conversationId);
    return !!latest && latest === this.latestIn(conversationId);
  }

  protected latestIn(conversationId: number): number | undefined {
    return this.stored.get(conversationId)?.messages.filter(isSent).at(-1)?.conversationMessageId;
  }

  /** Says that the person looks at a conversation, and learns how far the others are. */
  async openedConversation(conversation: Conversation): Promise<void> {
    const answer = await this.wss
      .request('openedConversation', keyOf(conversation), this.clubOf(conversation))
      .catch((error: unknown) => {
        // Nobody waits for it, and the chat can be read all the same.
        if (!(error instanceof RequestError)) throw error;
      });
    if (!answer) return;

    const users = answer.conversationUsers;
    const present = users.filter(isInConversation);
    if (!present.length) return;

    const chat = await this.stored.change(conversation.conversationId, (held) => ({
      ...held,
      // What is new is read once the person gets there.
      newMessages: this.staysUnread(held.conversationId)
        ? held.newMessages
        : this.leftToResolve(held, held.newMessages),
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

  /** Says now and then that the person is writing. */
  typingMessage(conversation: Conversation): void {
    const { conversationId } = conversation;
    if (Date.now() - (this.typedAt.get(conversationId) ?? 0) < TYPING_PAUSE) return;
    this.typedAt.set(conversationId, Date.now());
    // Nobody wants to know later.
    if (this.wss.connected !== 'isOpenWs') return;
    this.wss.push('typingMessage', keyOf(conversation), this.clubOf(conversation));
  }

  protected sendWaiting(messages: readonly ConversationMessage[]): void {
    for (const message of messages) {
      if (isSent(message) || message.sendFailed) continue;
      const { conversationId, attachments, pendingAttachments } = message;
      if (pendingAttachments?.length) {
        quietly(this.filesFirst.hold(message, this.sendFiles(message)), 'The chats');
      } else {
        quietly(
          this.leave(conversationId, { ...message, attachments: attachments.map(toSend) }),
          'The chats',
        );
      }
    }
  }

  /** The device has kept them. */
  private async sendFiles(message: ConversationMessage): Promise<void> {
    const { ChatAttachmentsService } = await import('./chat-attachments.service');
    await this.injector.get(ChatAttachmentsService).goOn(message);
  }

  /** A conversation that support staff work through keeps its count when they only look at it. */
  private leftToResolve({ messages, userConversationData: own }: Conversation, unread = 0): number {
    const isWorkedThrough =
      this.account.getCurrentUser().brivelSettings?.contactsFilter?.['messageMode'] === 'resolve';
    if (!isWorkedThrough || !own) return unread;
    const others = messages.filter(
      ({ conversationMessageId, userAccountId }) =>
        conversationMessageId > own.viewedId && userAccountId !== own.userAccountId,
    );
    return Math.max(0, others.length - 1);
  }

  private written(message: ConversationMessage, bot?: BotOptions): ConversationMessage {
    const { preUploadedAttachments = [], ...rest } = message;
    return {
      ...rest,
      message: replaceItalicsIfNotUrlOrEmail(message.message),
      attachments: [...message.attachments, ...preUploadedAttachments],
      ...(bot?.sendToBot && { toBot: true }),
    };
  }

  private extras(bot?: BotOptions) {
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

  private async leave(
    conversationId: number,
    message: ConversationMessage,
    uuid = message.sendUuid,
    bot?: BotOptions,
  ): Promise<SentMessage | undefined> {
    try {
      const files = this.filesFirst.before(message);
      if (files) {
        await files;
      }
      const sent = await this.inTurn(conversationId, () => {
        const conversation = this.stored.get(conversationId);
        const isMine = Number(message.userAccountId) === Number(this.account.getCurrentUser().userAccountId);
        if (!conversation || !isMine) throw new RequestError('The conversation is gone', 'signedOut');
        const request = { ...outgoing(message, conversation.conversationHash), ...this.extras(bot) };
        return this.untilAnswered(() =>
          this.wss.request('sendMessageMkII', request, { ...this.clubOf(conversation), uuid }),
        );
      });
      await this.arrived(message, sent);
      this.userActions.recordOnce('sent1Message');
      return sent;
    } catch (error) {
      const { reason, serverMessage } = error instanceof RequestError ? error : {};
      // Signed out elsewhere: it waits until the person has signed in again.
      if (reason === 'refused' && serverMessage !== SIGNED_OUT_MESSAGE) {
        await this.messageFailed({ ...message, sendUuid: undefined });
        // The person may have been taken out of it.
        void this.getConversationWs(conversationId);
        quietly(this.tellOutsider(conversationId), 'The chats');
      }
      if (reason === 'late') {
        await this.messageFailed({ ...message, sendUuid: uuid });
      }
      return this.giveUp(error);
    }
  }

  /** Who was taken out of the club has its chats in no list, where the message would stand as not sent. */
  private async tellOutsider(conversationId: number): Promise<void> {
    const chat = await firstValueFrom(this.watchConversation(conversationId));
    const { addressBookId: support } = this.clubs.SUPPORT_USER;
    if (!chat || chat.addressBookId === support) return;

    const isOut = this.clubs.clubsSubscriber.pipe(
      map((clubs) => clubs.every(({ addressBookId }) => addressBookId !== chat.addressBookId)),
      filter(Boolean),
    );
    // The server may tell of the club a little later than of the message.
    if (!(await firstValueFrom(race(isOut, timer(CLUB_PAUSE).pipe(map(() => false)))))) return;

    const id = `unsent-${conversationId}`;
    await this.toasts.dismiss(id);
    void this.toasts.presentRefusal(id, this.language.text('chatView.unsentOutside', { title: chat.title }));
  }

  private async untilAnswered<T>(send: () => Promise<T>, rounds = ROUNDS): Promise<T> {
    try {
      return await send();
    } catch (error) {
      const isLate = error instanceof RequestError && error.reason === 'late';
      if (!isLate || rounds <= 1) throw error;
      return this.untilAnswered(send, rounds - 1);
    }
  }

  /** The next one leaves when this one has arrived or failed. */
  private inTurn<T>(conversationId: number, send: () => Promise<T>): Promise<T> {
    const done = (this.leaving.get(conversationId) ?? Promise.resolve()).then(send);
    const settled = done.catch(() => undefined);
    this.leaving.set(conversationId, settled);
    return done;
  }

  /** The server has numbered the message. */
  private async arrived(message: ConversationMessage, sent: SentMessage): Promise<void> {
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
    const merged = await this.stored.merge(sent.conversationId, [numbered], withLatest);
    if (merged) {
      quietly(this.complete(merged), 'The chats');
    }
  }

  private async showSent(): Promise<void> {
    await this.loader.withLoader(() => wait(SENT_SHOWS), 10_000, {
      offline: true,
      spinner: null,
      translucent: true,
      message: markup`<ion-icon name="paper-plane"></ion-icon>`,
    });
    this.broadcastSubject.next(true);
  }

  private preview(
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
    const text = this.sanitizeString(this.toReader(message, conversation), sender);
    return [this.attached(message), text].filter(Boolean).join(' · ');
  }

  private toReader({ message, userAccountId }: ConversationMessage, conversation: Conversation): string {
    if (!message.includes('!{')) return message;
    const reader = addressee(userAccountId, conversation.conversationUsers, this.account.getCurrentUser());
    const { club } = this.clubOf(conversation);
    const title = this.clubs.getClubs().find((other) => other.club === club)?.title ?? '';
    return personalised(message, reader, title);
  }

  /** Files count already while they are on their way. */
  private attached({
    attachments,
    preUploadedAttachments = [],
    pendingAttachments = [],
  }: ConversationMessage): string {
    const kinds = [
      ...[...attachments, ...preUploadedAttachments].map(({ contentType, sketchData }) =>
        contentType === 'SessionEntity' ? 'document' : kindOf(sketchData?.mimeType),
      ),
      ...pendingAttachments.map(({ type }) => kindOf(type)),
    ];
    if (!kinds.length) return '';
    const kind = kinds.every((other) => other === kinds[0]) ? kinds[0] : 'file';
    return this.language.text(`chatView.attached.${kind}`, { count: kinds.length });
  }

  private newMessageSubscribe(): void {
    this.wss
      .pushes('sendMessage', { everyClub: true })
      .subscribe((message) => quietly(this.receive(message), 'The chats'));
  }

  private async receive(message: ConversationMessage): Promise<void> {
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

    const news = this.withoutIslands(conversationId, [message]);
    const chat = await this.getMergeConversationMessages(conversationId, news);
    if (chat && isDeletedMessage(message)) {
      await this.forgetUnseen(chat, message);
    }
    if (!chat || known || isOwn || isDeletedMessage(message)) return;

    const isSender = (user: ConversationUser) => user.conversationUserId === message.conversationUserId;
    // Who has only just come onto a team isn't known in its chat.
    const isStranger = !chat.conversationUsers.some(isSender);
    const current = isStranger ? await this.getConversationWs(conversationId) : chat;
    const sender = current && current.conversationUsers.find(isSender);
    if (!sender) return;

    const isOpen = this.openChatIdSubject.value === conversationId;
    const isMerged = chat.messages.some((other) => other.conversationMessageId === conversationMessageId);
    if (isMerged && !message.statusMessage) {
      await this.stored.change(conversationId, (held) => {
        // By now the server may have counted it, or who has the chat open have seen it.
        const { userConversationData: own, countedId = 0, newMessages = 0 } = held;
        const isNew = conversationMessageId > Math.max(own?.viewedId ?? 0, countedId);
        return isNew ? { ...held, newMessages: newMessages + 1 } : undefined;
      });
    }
    // Who has sent it types no more.
    this.stored.show(conversationId, ({ info, ...held }) => (info ? held : undefined));
    if (message.statusMessage) return this.processStatusMessage(chat);
    if (isOpen || isMuted(chat)) return;

    const isPicture = message.message.includes('brivelPureImage');
    const said = !isPicture && this.preview(message, sender, current);
    const text = `${sender.firstName}: ${said || '✨'}`;
    const go = async () => {
      const [{ OpenChatService }, { ModalService }] = await Promise.all([
        import('./open-chat.service'),
        import('@app/shared/modal.service'),
      ]);
      // What is being written may be for the club that this leaves.
      if (!(await this.injector.get(ModalService).dismissAll())) return;
      await this.injector.get(OpenChatService).openConversation(conversationId);
    };
    // "Open" leads into another club then.
    const { club } = this.clubOf(chat);
    const isElsewhere = club !== this.clubs.getCurrentClub().club && club !== SUPPORT_CLUB;
    const title = isElsewhere ? this.clubs.getClubs().find((other) => other.club === club)?.title : undefined;
    void this.toasts.presentToast(text, title, { text: 'chatView.openRename', go });
  }

  /** What was deleted before the person saw it needs no looking at. */
  private async forgetUnseen({ conversationId }: Conversation, message: ConversationMessage): Promise<void> {
    await this.stored.change(conversationId, (chat) => {
      const { newMessages = 0, userConversationData: own } = chat;
      const isUnseen = own && message.conversationMessageId > own.viewedId;
      const isOthers = message.userAccountId !== own?.userAccountId;
      return isUnseen && isOthers && newMessages ? { ...chat, newMessages: newMessages - 1 } : undefined;
    });
  }

  /** Who takes part, or how it is called, has changed. */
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
      this.stored.show(conversationId, (held) => ({ ...held, statusJSON }));
      // Who goes on typing is shown anew.
      const shown = this.utils.timeOutStatus(conversationId, this.stored.list, ({ info }) =>
        this.stored.show(conversationId, (held) =>
          held.info === shown?.info ? { ...held, info } : undefined,
        ),
      );
      this.stored.show(conversationId, (held) => ({ ...held, info: shown?.info }));
    };
    this.wss.pushes('typingMessage', { everyClub: true }).subscribe(notice('chatView.isTyping'));
    this.wss.pushes('openedConversation', { everyClub: true }).subscribe(notice('chatView.isOnline'));
  }

  private messageStatusSubscribes(): void {
    const delivered = this.wss.pushes('deliveredMessage', { everyClub: true });
    const viewed = this.wss.pushes('viewedMessage', { everyClub: true });
    merge(delivered, viewed).subscribe((receipt) => quietly(this.mark(receipt), 'The chats'));
    this.wss
      .pushes('markedConversation', { everyClub: true })
      .subscribe(({ conversationUser, newMessages }) =>
        quietly(this.markedElsewhere(conversationUser, newMessages), 'The chats'),
      );
  }

  /** The person archived or muted a conversation on another device, or left it unread there. */
  private async markedElsewhere(row: ConversationUser, newMessages: number): Promise<void> {
    const { conversationId } = row;
    const latest = this.latestIn(conversationId);
    if (newMessages && latest && conversationId === this.openChatIdSubject.value) {
      this.keptUnread.set(conversationId, latest);
    }
    await this.stored.change(conversationId, (chat) => ({
      ...chat,
      newMessages,
      userConversationData: { ...chat.userConversationData, ...row },
    }));
  }

  private async mark(
    receipt: Receipt & { deliveredTimestamp?: number } & Partial<Push<'viewedMessage'>>,
  ): Promise<void> {
    const { conversationId, userAccountId, conversationMessageId: id } = receipt;
    const { deliveredTimestamp, viewedTimestamp, counted } = receipt;
    const isOwn = userAccountId === this.account.getCurrentUser().userAccountId;
    const marks = viewedTimestamp
      ? { viewedId: id, viewedDateTimestamp: viewedTimestamp }
      : { deliveredId: id, deliveredDateTimestamp: deliveredTimestamp ?? -1 };
    // Another device of theirs may be behind.
    const marked = (user: ConversationUser) =>
      (viewedTimestamp ? user.viewedId : user.deliveredId) > id ? user : { ...user, ...marks };
    await this.stored.change(conversationId, (chat) => ({
      ...chat,
      // Who has seen more here by now has told the server, which counts anew.
      ...(counted &&
        id >= (chat.userConversationData?.viewedId ?? 0) && {
          newMessages: this.leftToResolve(chat, counted.newMessages),
          countedId: Math.max(counted.countedId, chat.countedId ?? 0),
        }),
      ...(isOwn && chat.userConversationData && { userConversationData: marked(chat.userConversationData) }),
      conversationUsers: chat.conversationUsers.map((user) =>
        user.userAccountId === userAccountId ? marked(user) : user,
      ),
    }));
  }
}

const kindOf = (type = '') =>
  type.includes('video') ? 'video' : !type || type.startsWith('image') ? 'photo' : 'document';

const DEVICE_ONLY = [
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

function outgoing(message: ConversationMessage, conversationHash: string): OutgoingMessage {
  const sent = { ...message, conversationHash };
  for (const field of DEVICE_ONLY) {
    delete sent[field];
  }
  return sent;
}

/** A file as the server needs it to file it with the message. */
function toSend(attachment: Attachment): Attachment {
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

function withoutData(attachment: Attachment): Attachment {
  const rest = { ...attachment };
  for (const field of ['sketchData', 'sessionData', 'awsData', 'contentData'] as const) {
    delete rest[field];
  }
  return rest;
}
