import { inject, Injector, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService, type RequestOptions } from '@app/session/data/websocket.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { wait } from '@common/wait';
import {
  ChatStatusMessage,
  type BotOptions,
  type BroadcastList,
  type Conversation,
  type ConversationMessage,
  type SentMessage,
} from '@common/wire/chats';
import { SIGNED_OUT_MESSAGE } from '@common/wire/connection';
import { BehaviorSubject, filter, firstValueFrom, map, race, timer } from 'rxjs';
import { ChatDisplayService } from './chat-display.service';
import {
  conversationKey,
  logUnexpectedError,
  needsOtherAdult,
  NOT_DELETED,
  runInBackground,
} from './chat-requests';
import { ChatUtilsService } from './chat-utils.service';
import { ConversationSyncService } from './conversation-sync.service';
import { FilesFirstService } from './files-first.service';
import { isSent, updateLatestMessage } from './message-merge';
import { MessageSyncService } from './message-sync.service';
import { formatMessage, toOutgoingMessage, withoutFileData, withServerAttachments } from './outgoing-message';
import { StoredConversationsService } from './stored-conversations.service';

/** If the device's clock is slow, a new message gets a time that is this much later than that of the latest message. */
const SLOW_CLOCK_STEP_MS = 5000;
/** After so many attempts without an answer from the server, a message is shown as failed. */
const MAX_SEND_ATTEMPTS = 2;
/** How long to wait for the news that the person was removed from the club, after a message was refused. */
const CLUB_UPDATE_TIMEOUT_MS = 10_000;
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

interface SendOptions {
  requestOptions?: RequestOptions;
  /** The members who also get the message by email. */
  emailUserAccountIds?: number[];
  onError?: (error: RequestError) => void;
}

interface BroadcastOptions {
  /** Shows for a moment that the message was sent. */
  showSentIndicator?: boolean;
  list?: BroadcastList;
}

/** Sends the person's messages, and deletes them. */
@Service()
export class MessageSendingService {
  private readonly account = inject(UserAccountService);
  private readonly stored = inject(StoredConversationsService);
  private readonly clubs = inject(ClubService);
  private readonly socket = inject(WebsocketService);
  private readonly userActions = inject(UserActionService);
  private readonly loader = inject(LoaderService);
  private readonly filesFirst = inject(FilesFirstService);
  private readonly injector = inject(Injector);
  private readonly utils = inject(ChatUtilsService);
  private readonly toasts = inject(ToastService);
  private readonly language = inject(LanguageService);
  private readonly conversationSync = inject(ConversationSyncService);
  private readonly display = inject(ChatDisplayService);
  private readonly messageSync = inject(MessageSyncService);

  /** Emits true after each broadcast, once the confirmation was shown. */
  readonly broadcastSubject = new BehaviorSubject(false);
  /**
   * The last message that is being sent in each conversation. The next one waits for it, so that they arrive in the
   * right order.
   */
  private readonly lastSends = new Map<number, Promise<unknown>>();
  private lastMessageTimestamp = 0;
  private messageQueuedThisSession = false;

  constructor() {
    // Some messages were still waiting when the app or another tab was closed.
    this.conversationSync.chatsReady
      .pipe(filter(Boolean))
      .subscribe(() => this.sendUnsentMessages(this.stored.list.flatMap(({ messages }) => messages)));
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

  /** Shows a message in its conversation while its files are still being uploaded. */
  async preSendMessage(
    message: ConversationMessage,
    { conversationId }: Conversation,
    bot?: BotOptions,
  ): Promise<void> {
    await this.stored.mergeMessages(conversationId, [formatMessage(message, bot)]);
  }

  /** Sends a message to a chat. If the server refuses the message, it is marked as failed. */
  async sendToChat(
    message: ConversationMessage,
    conversation: Conversation,
    bot?: BotOptions,
  ): Promise<SentMessage | undefined> {
    const formattedMessage = formatMessage(message, bot);
    const readyMessage = withServerAttachments(formattedMessage);
    // If the message may have arrived already, it keeps its id, so that the server doesn't add it twice.
    const sendUuid = message.sendUuid ?? crypto.randomUUID();
    this.addUnsentMessage({ ...formattedMessage, sendUuid }, conversation);
    return this.sendAndShowResult(conversation.conversationId, readyMessage, sendUuid, bot);
  }

  /** Adds an unsent message to its conversation, and stores it on the device. */
  private addUnsentMessage(message: ConversationMessage, { conversationId }: Conversation): void {
    const unsentMessage = { ...message, pendingAttachments: [], sendFailed: undefined };
    // Nothing waits for the storage, because the person may close the app right after sending.
    runInBackground(this.stored.storeUnsentMessage(unsentMessage));
    runInBackground(this.stored.mergeMessages(conversationId, [unsentMessage]));
  }

  /** Sends a message to several people individually. If the server refuses it, this throws a `RequestError`. */
  async sendBroadcast(
    message: ConversationMessage,
    userAccountIds: number[] | undefined,
    { showSentIndicator = false, list }: BroadcastOptions = {},
  ): Promise<SentMessage> {
    const readyMessage = withServerAttachments(formatMessage(message));
    const request = {
      ...toOutgoingMessage(readyMessage, 'broadcast'),
      ...SEND_SETTINGS,
      ...list,
      broadcast: true,
      userAccountIds,
    };
    // The request names the club, so that the message is sent even if the person changes to another club. Without a
    // connection, the request waits on the device, also after a restart of the app.
    const { club } = this.clubs.getCurrentClub();
    const sentMessage = await this.socket.request('sendMessageMkII', request, { club, persisted: true });
    this.userActions.recordOnce('sent1Message');
    runInBackground(this.conversationSync.sync({ lastDay: true }));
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

  async resendMessage(message: ConversationMessage, bot?: BotOptions): Promise<void> {
    const conversation = this.stored.get(message.conversationId);
    if (conversation) {
      await this.sendToChat(message, conversation, bot);
    }
  }

  sendUnsentMessages(messages: readonly ConversationMessage[]): void {
    for (const message of messages) {
      if (isSent(message) || message.sendFailed) continue;

      const hasFilesToUpload = !!message.pendingAttachments?.length;
      const sending = hasFilesToUpload
        ? this.filesFirst.delayLaterMessages(message, this.sendMessageWithFiles(message))
        : this.sendAndShowResult(message.conversationId, withServerAttachments(message));
      runInBackground(sending);
    }
  }

  /** Sends a message whose files were stored on the device. */
  private async sendMessageWithFiles(message: ConversationMessage): Promise<void> {
    const { ChatAttachmentsService } = await import('./chat-attachments.service');
    await this.injector.get(ChatAttachmentsService).continueSending(message);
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
      return logUnexpectedError(error);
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
      this.socket.request('sendMessageMkII', request, { ...this.utils.clubOf(conversation), uuid }),
    );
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
      await this.markAsFailed({ ...message, sendUuid: undefined });
      // The person may have been removed from the conversation, so it is loaded again.
      void this.conversationSync.getConversationWs(conversationId);
      runInBackground(this.reportUnsentToFormerMember(conversationId));
    }
    if (isAnswerMissing) {
      await this.markAsFailed({ ...message, sendUuid: uuid });
    }
  }

  /**
   * Tells people who were removed from the club that their message wasn't sent. They can't see this in the chat any
   * more.
   */
  private async reportUnsentToFormerMember(conversationId: number): Promise<void> {
    const chat = await firstValueFrom(this.display.watchConversation(conversationId));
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

  /** Marks a message as failed, for example because a file couldn't be uploaded. */
  async markAsFailed({ conversationId, sentLocal, sendUuid }: ConversationMessage): Promise<void> {
    await this.stored.changeMessages(conversationId, (message) => {
      const isFailedMessage = !isSent(message) && message.sentLocal === sentLocal;
      return isFailedMessage ? { ...message, sendUuid, sendFailed: true } : undefined;
    });
  }

  /** Removes a message that was never sent. */
  async removeUnsent({ conversationId, sentLocal }: ConversationMessage): Promise<void> {
    await this.stored.removeUnsent(conversationId, sentLocal);
  }

  /** Sends a message that isn't shown before it has arrived. */
  async sendMessage(
    message: ConversationMessage,
    conversation: Conversation,
    { requestOptions = { persisted: true }, emailUserAccountIds, onError }: SendOptions = {},
  ): Promise<SentMessage | undefined> {
    const readyMessage = { ...message, attachments: message.attachments.map(withoutFileData) };
    const request = {
      ...toOutgoingMessage(readyMessage, conversation.conversationHash),
      emailUserAccountIds,
    };
    try {
      const sentMessage = await this.sendAfterPrevious(conversation.conversationId, () =>
        this.socket.request('sendMessage', request, {
          ...this.utils.clubOf(conversation),
          ...requestOptions,
        }),
      );
      await this.replaceWithSentVersion(message, sentMessage);
      return sentMessage;
    } catch (error) {
      if (error instanceof RequestError) {
        onError?.(error);
      }
      return logUnexpectedError(error);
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
      runInBackground(this.messageSync.loadMissingContent(chat));
    }
  }

  /** Adds a status message to a conversation, which tells what has happened there. */
  async sendStatusMessage(key: ChatStatusMessage, conversationId: number, data?: string): Promise<void> {
    const conversation = this.stored.get(conversationId);
    if (!conversation) return;

    const message = this.newMessage(data ? `${key} ${data}` : key, conversation);
    await this.sendMessage({ ...message, statusMessage: true, quotedMessageId: -1 }, conversation);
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

  /** Deletes a message for everybody. It reappears if the server refuses. */
  async markAsDeleted(message: ConversationMessage, conversation: Conversation): Promise<boolean> {
    const { conversationMessageId } = message;
    const deletorId = this.account.getCurrentUser().userAccountId;
    await this.changeMessage(message, conversation, { deleted: Date.now(), deletorId });

    const request = this.socket.request(
      'deleteMessage',
      { ...conversationKey(conversation), conversationMessageId },
      this.utils.clubOf(conversation),
    );
    const answer = await toastOnError(this.toasts, request);
    const notDeleted = { deleted: NOT_DELETED, deletorId: undefined };
    const changedChat = answer
      ? await this.stored.mergeMessages(conversation.conversationId, [answer.conversationMessage])
      : await this.changeMessage(message, conversation, notDeleted);
    if (changedChat) {
      runInBackground(this.messageSync.loadMissingContent(changedChat));
    }
    return !!answer;
  }

  private changeMessage(
    { conversationMessageId }: ConversationMessage,
    { conversationId }: Conversation,
    changes: Partial<ConversationMessage>,
  ): Promise<Conversation | undefined> {
    return this.stored.changeMessages(conversationId, (message) => {
      const isChangedMessage = message.conversationMessageId === conversationMessageId;
      return isChangedMessage ? { ...message, ...changes } : undefined;
    });
  }
}
