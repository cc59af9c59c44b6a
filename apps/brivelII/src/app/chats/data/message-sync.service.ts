import { inject, Service } from '@angular/core';
import { Router } from '@angular/router';
import { ToastService } from '@app/platform/data/toast.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { isDeletedMessage, wasMemberWhenSent } from '@common/conversations';
import type { Conversation, ConversationMessage } from '@common/wire/chats';
import type { Request } from '@common/wire/wire';
import { filter, firstValueFrom } from 'rxjs';
import { conversationKey, logUnexpectedError, runInBackground } from './chat-requests';
import { ChatUtilsService } from './chat-utils.service';
import { ConversationSyncService } from './conversation-sync.service';
import { DeliveryReceiptsService } from './delivery-receipts.service';
import { MessageFilesService } from './message-files.service';
import { isSent, updateLatestMessage } from './message-merge';
import { MessagePollsService } from './message-polls.service';
import { QuotedMessagesService } from './quoted-messages.service';
import { StoredConversationsService } from './stored-conversations.service';

/** If a request for messages isn't answered within this time, it can be sent again. */
const REQUEST_RETRY_MS = 15_000;
/** Messages that arrive within this time are merged together. */
const MERGE_DELAY_MS = 200;
/** In place of a message id, this requests all messages, and not only those after a certain one. */
const NO_MESSAGE_ID = -1;

/** Loads new and older messages of the conversations, and merges them as they arrive. */
@Service()
export class MessageSyncService {
  private readonly stored = inject(StoredConversationsService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly router = inject(Router);
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);
  private readonly utils = inject(ChatUtilsService);
  private readonly conversationSync = inject(ConversationSyncService);
  private readonly deliveryReceipts = inject(DeliveryReceiptsService);
  private readonly quotes = inject(QuotedMessagesService);
  private readonly messageFiles = inject(MessageFilesService);
  private readonly messagePolls = inject(MessagePollsService);

  /** For each message id, the time at which the messages before it were requested. */
  private readonly fetchingMessageIds = new Map<number, number>();
  /** The ids of messages for which the messages before them were requested and have arrived. */
  private readonly idsWithEarlierMessages = new Set<number>();
  /** The times at which single messages were requested, by their ids. */
  private readonly messageRequestedAt = new Map<number, number>();
  /** Single messages that have arrived and wait to be merged, by the ids of their conversations. */
  private readonly gotMissingMessages = new Map<number, ConversationMessage[]>();
  private mergeTimer?: ReturnType<typeof setTimeout>;

  /** Loads a conversation from the device. If it isn't there, it is requested from the server. */
  async loadStoredConversationMessages(conversationId: number): Promise<Conversation | undefined> {
    await firstValueFrom(this.conversationSync.chatsReady.pipe(filter(Boolean)));
    const conversation = await this.stored.loadNewestMessages(conversationId);
    if (!conversation) return this.loadConversationForPage(conversationId);

    runInBackground(this.loadMissingContent(conversation));
    return conversation;
  }

  /** Loads all messages that were written or deleted since the conversation was last updated. */
  async loadMissedMessages(conversationId: number): Promise<void> {
    const syncTimeKey = `${SyncTimeKey.conversationMessagesSyncTime}${conversationId}` as const;
    const storedSyncTime = await this.store.getGlobalSyncTime(syncTimeKey);
    const lastSyncTime = storedSyncTime ?? (await this.oldestStoredTimestamp(conversationId));
    const messages = lastSyncTime
      ? await this.wsSyncMessagesSince(conversationId, lastSyncTime)
      : await this.wsSyncMessages(conversationId, NO_MESSAGE_ID);
    // The times of messages come from the server. The device's clock may be fast, and its time would skip some changes.
    const newSyncTime = Math.max(lastSyncTime ?? 0, ...messages.map(({ sentTimestamp }) => sentTimestamp));
    if (newSyncTime) {
      await this.store.storeGlobalSyncTime(syncTimeKey, newSyncTime);
    }
  }

  /**
   * The time of the oldest message on the device. Undefined if there is only the latest one, which comes with the list
   * of chats.
   */
  private async oldestStoredTimestamp(conversationId: number): Promise<number | undefined> {
    const conversation = await this.stored.loadNewestMessages(conversationId);
    const sentMessages = conversation?.messages.filter(isSent) ?? [];
    const hasOnlyLatestMessage = sentMessages.length <= 1;
    return hasOnlyLatestMessage ? undefined : sentMessages[0]?.sentTimestamp;
  }

  /** Loads the messages after the one with this id, or after the newest on this device. */
  async wsSyncMessages(
    conversationId: number,
    lastReceivedMessageId?: number,
  ): Promise<ConversationMessage[]> {
    const conversation = await this.findOrLoadConversation(conversationId);
    if (!conversation) return [];

    this.deliveryReceipts.reportDelivered(conversation);
    const lastMessageId = lastReceivedMessageId ?? conversation.latestMessageId ?? NO_MESSAGE_ID;
    return this.requestMessages(conversation, lastMessageId);
  }

  async wsSyncMessagesSince(conversationId: number, syncTimestamp: number): Promise<ConversationMessage[]> {
    const conversation = await this.findOrLoadConversation(conversationId);
    return conversation ? this.requestMessages(conversation, NO_MESSAGE_ID, syncTimestamp) : [];
  }

  private async findOrLoadConversation(conversationId: number): Promise<Conversation | undefined> {
    const conversation = await this.stored.loadNewestMessages(conversationId);
    return conversation ?? this.loadConversationForPage(conversationId);
  }

  /** Loads a conversation for an open page. If the person may not see it, they are sent back to the list. */
  private async loadConversationForPage(conversationId: number): Promise<Conversation | undefined> {
    try {
      return await this.conversationSync.loadConversation(conversationId);
    } catch (error) {
      // The conversation may have arrived with the list of chats in the meantime.
      const conversation = await this.stored.loadNewestMessages(conversationId);
      if (conversation) return conversation;

      const isOnChatPage = this.router.url.includes('/app/chats/open');
      if (isWorthReporting(error) && isOnChatPage) {
        await this.router.navigateByUrl('/app/chats');
        const isRefused = error instanceof RequestError && error.reason === 'refused';
        void this.toasts.presentToast(isRefused ? 'chatView.notHere' : (error as Error).message);
      }
      return undefined;
    }
  }

  /** Loads the messages after a certain one, or all changes since `syncTimestamp`. */
  private async requestMessages(
    conversation: Conversation,
    lastReceivedMessageId: number,
    syncTimestamp?: number,
  ): Promise<ConversationMessage[]> {
    const { conversationId } = conversation;
    const request: Request<'syncConversationMessages'> = {
      ...conversationKey(conversation),
      lastReceivedMessageId,
    };
    if (syncTimestamp !== undefined) {
      request.syncTimestamp = syncTimestamp;
    }
    const { conversationMessages } = await this.socket.request(
      'syncConversationMessages',
      request,
      this.utils.clubOf(conversation),
    );
    const messagesToMerge = syncTimestamp
      ? this.withoutOldDeletedMessages(conversationId, conversationMessages)
      : conversationMessages;
    await this.getMergeConversationMessages(conversationId, messagesToMerge);
    return conversationMessages;
  }

  /** Loads older messages from the device or the server. Returns false if there are none. */
  async wsPreviousMessages(conversationId: number): Promise<boolean> {
    const firstMessage = this.stored.get(conversationId)?.messages.find(isSent);
    const hasOlderMessages = !!firstMessage && firstMessage.previousMessageId > 0;
    if (!hasOlderMessages) return false;

    const { conversationMessageId, previousMessageId } = firstMessage;
    const messageOnDevice = await this.stored.findMessage(conversationId, previousMessageId);
    let receivedCount = 0;
    if (!messageOnDevice) {
      receivedCount = await this.loadMessagesBefore(conversationId, conversationMessageId);
    }
    const isLoadedFromDevice = await this.stored.loadOlderMessages(conversationId);
    const conversation = this.stored.get(conversationId);
    if (isLoadedFromDevice && conversation) {
      runInBackground(this.loadMissingContent(conversation));
    }
    return isLoadedFromDevice || receivedCount > 0;
  }

  /** Loads the missing messages before this one. They are requested only once, unless the answer gets lost. */
  async getMissingPrevious(conversationMessageId: number, conversationId: number): Promise<void> {
    const isMessageSent = conversationMessageId > 0;
    if (!isMessageSent || this.areEarlierMessagesLoaded(conversationMessageId)) return;

    const requestedAt = this.fetchingMessageIds.get(conversationMessageId) ?? 0;
    const isAlreadyRequested = Date.now() - requestedAt < REQUEST_RETRY_MS;
    if (isAlreadyRequested) return;

    this.fetchingMessageIds.set(conversationMessageId, Date.now());
    try {
      await this.loadMessagesBefore(conversationId, conversationMessageId);
      this.idsWithEarlierMessages.add(conversationMessageId);
    } catch (error) {
      logUnexpectedError(error);
    }
  }

  /** Whether the messages before this one were requested and have arrived. */
  areEarlierMessagesLoaded(conversationMessageId: number): boolean {
    return this.idsWithEarlierMessages.has(conversationMessageId);
  }

  /** Loads the messages before the one with this id, and returns their number. */
  private async loadMessagesBefore(conversationId: number, conversationMessageId: number): Promise<number> {
    const conversation = this.stored.get(conversationId);
    if (!conversation) return 0;

    const { conversationMessages } = await this.socket.request(
      'previousMessages',
      { ...conversationKey(conversation), lastReceivedMessageId: conversationMessageId },
      { ...this.utils.clubOf(conversation), timeLimit: REQUEST_RETRY_MS },
    );
    await this.getMergeConversationMessages(conversationId, conversationMessages);
    return conversationMessages.length;
  }

  /** Requests a single message, and merges it when it arrives. */
  async getMessage(conversationMessageId: number, conversationId: number): Promise<void> {
    const conversation = this.stored.get(conversationId);
    const requestedAt = this.messageRequestedAt.get(conversationMessageId) ?? 0;
    const isAlreadyRequested = Date.now() - requestedAt < REQUEST_RETRY_MS;
    if (!conversation || conversationMessageId < 1 || isAlreadyRequested) return;

    this.messageRequestedAt.set(conversationMessageId, Date.now());
    const message = await this.quotes.wsGetMessage(conversation, conversationMessageId);
    if (!message) return;

    const waitingMessages = this.gotMissingMessages.get(conversationId) ?? [];
    this.gotMissingMessages.set(conversationId, [...waitingMessages, message]);
    this.mergeMessagesDebounce();
  }

  private mergeMessagesDebounce(): void {
    clearTimeout(this.mergeTimer);
    this.mergeTimer = setTimeout(() => {
      const messagesByConversation = [...this.gotMissingMessages];
      this.gotMissingMessages.clear();
      for (const [conversationId, messages] of messagesByConversation) {
        runInBackground(this.getMergeConversationMessages(conversationId, messages));
      }
    }, MERGE_DELAY_MS);
  }

  /**
   * Merges messages into their conversation. Messages from times when the person wasn't a member are left out. If all
   * of them are from before the person joined, a note says when the person joined.
   */
  async getMergeConversationMessages(
    conversationId: number,
    messages: readonly ConversationMessage[],
  ): Promise<Conversation | undefined> {
    const ownEntry = this.stored.get(conversationId)?.userConversationData;
    const lastMessage = messages.at(-1);
    if (!ownEntry || !lastMessage) return undefined;

    const { userAccountId, joinedDateTimestamp } = ownEntry;
    const visibleMessages = messages.filter((message) => wasMemberWhenSent(ownEntry, message));
    const hasJoinedLater =
      lastMessage.userAccountId !== userAccountId && lastMessage.sentTimestamp < joinedDateTimestamp;
    const needsJoinNote = !visibleMessages.length && hasJoinedLater;
    const merged = await this.stored.mergeMessages(
      conversationId,
      needsJoinNote ? [createJoinNote(lastMessage, joinedDateTimestamp)] : visibleMessages,
      updateLatestMessage,
    );
    if (!merged) return undefined;

    this.deliveryReceipts.reportDelivered(merged);
    runInBackground(this.loadMissingContent(merged));
    return merged;
  }

  /**
   * Leaves out deleted messages that are older than all messages on this device. Otherwise the chat would begin with
   * these single messages, followed by a gap.
   */
  withoutOldDeletedMessages(
    conversationId: number,
    messages: readonly ConversationMessage[],
  ): ConversationMessage[] {
    const oldestMessageId = this.stored.oldestMessageId(conversationId);
    const isOldAndDeleted = (message: ConversationMessage) =>
      isDeletedMessage(message) && message.conversationMessageId < oldestMessageId;
    const oldDeletedMessages = messages.filter(isOldAndDeleted);
    // Newer messages may quote the deleted ones, so their quotes are updated.
    if (oldDeletedMessages.length) {
      runInBackground(this.quotes.updateQuotes(conversationId, oldDeletedMessages));
    }
    return messages.filter((message) => !isOldAndDeleted(message));
  }

  /** Loads the quotes, files and polls that are still missing in a conversation. */
  async loadMissingContent(conversation: Conversation): Promise<void> {
    await Promise.all([
      this.quotes.fetchQuoted(conversation),
      this.quotes.refreshQuotes(conversation),
      this.messageFiles.fetchAttachmentsData(conversation),
      this.messagePolls.fetchPollsData(conversation),
    ]);
  }
}

/** Turns a message that the person may not see into a note that tells when they joined. */
function createJoinNote(message: ConversationMessage, joinedDateTimestamp: number): ConversationMessage {
  return {
    ...message,
    message: `youJoined ${joinedDateTimestamp}`,
    statusMessage: true,
    previousMessageId: 0,
    attachments: [],
  };
}
