import { SUPPORT_CLUB } from '@app/session/data/club.service';
import { isWorthReporting, RequestError } from '@app/session/data/request-error';
import { SyncTimeKey } from '@app/session/data/store/schema';
import { isDeletedMessage, wasMemberWhenSent } from '@common/conversations';
import type { Conversation, ConversationMessage } from '@common/wire/chats';
import type { Request } from '@common/wire/wire';
import { filter, firstValueFrom } from 'rxjs';
import { createMessageFilter } from './chat-list';
import { conversationKey } from './conversations';
import { MessageContent } from './message-content';
import { isSent, unionMessages } from './message-merge';

/** If a request for messages isn't answered within this time, it can be sent again. */
const REQUEST_RETRY_MS = 15_000;
/** Messages that arrive within this time are merged together. */
const MERGE_DELAY_MS = 200;

/** In place of a message id, this requests all messages, and not only those after a certain one. */
const NO_MESSAGE_ID = -1;

interface MessageSource {
  /** The pages of messages that are still to be read, beginning with the newest. */
  pages: AsyncGenerator<readonly ConversationMessage[]>;
  /** The messages that were already read. */
  messages: ConversationMessage[];
}

/** Reads one page of each source in turn, until there are `maxMessages` in total or no pages are left. */
async function readPagesInTurn(sources: readonly MessageSource[], maxMessages: number): Promise<void> {
  let messageCount = 0;
  let unfinishedSources = sources;
  while (unfinishedSources.length) {
    const sourcesWithPages: MessageSource[] = [];
    for (const source of unfinishedSources) {
      if (messageCount >= maxMessages) return;

      const { value: pageMessages } = await source.pages.next();
      if (pageMessages) {
        source.messages.push(...pageMessages);
        messageCount += pageMessages.length;
        sourcesWithPages.push(source);
      }
    }
    unfinishedSources = sourcesWithPages;
  }
}

/** Loads new and older messages of the conversations, and merges them as they arrive. */
export abstract class Messages extends MessageContent {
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
    await firstValueFrom(this.chatsReady.pipe(filter(Boolean)));
    const conversation = await this.stored.loadNewestMessages(conversationId);
    if (!conversation) return this.loadConversationForPage(conversationId);

    this.runInBackground(this.loadMissingContent(conversation));
    return conversation;
  }

  /**
   * Searches all messages on the device, also those that aren't in memory. Returns the ids of the conversations that
   * contain the text.
   */
  async findChatsWithText(
    conversations: readonly Conversation[],
    text: string,
    signal: AbortSignal,
  ): Promise<Set<number>> {
    const containsText = createMessageFilter(text);
    const foundIds = new Set<number>();
    for (const { conversationId } of conversations) {
      for await (const messages of this.stored.readMessagePages(conversationId)) {
        if (signal.aborted) return foundIds;

        if (messages.some(containsText)) {
          foundIds.add(conversationId);
          break;
        }
      }
    }
    return foundIds;
  }

  /**
   * Adds messages from the device to the conversations. It reads one page of each conversation in turn, beginning with
   * the newest pages, until there are `maxMessages` in total.
   */
  async withNewestMessages(
    conversations: readonly Conversation[],
    maxMessages: number,
  ): Promise<Conversation[]> {
    const sources = conversations.map((conversation) => ({
      conversation,
      pages: this.stored.readMessagePages(conversation.conversationId),
      messages: [] as ConversationMessage[],
    }));
    try {
      await readPagesInTurn(sources, maxMessages);
    } catch (error) {
      this.logUnexpectedError(error);
    }
    return sources.map(({ conversation, messages }) => {
      if (!messages.length) return conversation;
      return { ...conversation, messages: unionMessages(conversation.messages, messages) };
    });
  }

  /** Removes older messages from memory when a chat is closed. */
  closeConversation(conversationId: number): void {
    this.runInBackground(this.stored.unloadOlderMessages(conversationId));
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
      const reset = false;
      await this.store.setGlobalSyncTime(syncTimeKey, reset, newSyncTime);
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

    this.reportDelivered(conversation);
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
      this.runInBackground(this.loadMissingContent(conversation));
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
      this.logUnexpectedError(error);
    }
  }

  /** Whether the messages before this one were requested and have arrived. */
  areEarlierMessagesLoaded(conversationMessageId: number): boolean {
    return this.idsWithEarlierMessages.has(conversationMessageId);
  }

  /** Requests a single message, and merges it when it arrives. */
  async getMessage(conversationMessageId: number, conversationId: number): Promise<void> {
    const conversation = this.stored.get(conversationId);
    const requestedAt = this.messageRequestedAt.get(conversationMessageId) ?? 0;
    const isAlreadyRequested = Date.now() - requestedAt < REQUEST_RETRY_MS;
    if (!conversation || conversationMessageId < 1 || isAlreadyRequested) return;

    this.messageRequestedAt.set(conversationMessageId, Date.now());
    const message = await this.wsGetMessage(conversation, conversationMessageId);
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
        this.runInBackground(this.getMergeConversationMessages(conversationId, messages));
      }
    }, MERGE_DELAY_MS);
  }

  /** Loads the current conversation from the server. Returns false if this fails. */
  async getConversationWs(conversationId: number, conversationHash?: string): Promise<Conversation | false> {
    try {
      const conversation = await this.loadConversation(conversationId, conversationHash);
      return conversation ?? false;
    } catch (error) {
      this.logUnexpectedError(error);
      return false;
    }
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

    this.reportDelivered(merged);
    this.runInBackground(this.loadMissingContent(merged));
    return merged;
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
      this.clubOf(conversation),
    );
    const messagesToMerge = syncTimestamp
      ? this.withoutOldDeletedMessages(conversationId, conversationMessages)
      : conversationMessages;
    await this.getMergeConversationMessages(conversationId, messagesToMerge);
    return conversationMessages;
  }

  /**
   * Leaves out deleted messages that are older than all messages on this device. Otherwise the chat would begin with
   * these single messages, followed by a gap.
   */
  protected withoutOldDeletedMessages(
    conversationId: number,
    messages: readonly ConversationMessage[],
  ): ConversationMessage[] {
    const oldestMessageId = this.stored.oldestMessageId(conversationId);
    const isOldAndDeleted = (message: ConversationMessage) =>
      isDeletedMessage(message) && message.conversationMessageId < oldestMessageId;
    const oldDeletedMessages = messages.filter(isOldAndDeleted);
    // Newer messages may quote the deleted ones, so their quotes are updated.
    if (oldDeletedMessages.length) {
      this.runInBackground(this.updateQuotes(conversationId, oldDeletedMessages));
    }
    return messages.filter((message) => !isOldAndDeleted(message));
  }

  /** Loads the messages before the one with this id, and returns their number. */
  private async loadMessagesBefore(conversationId: number, conversationMessageId: number): Promise<number> {
    const conversation = this.stored.get(conversationId);
    if (!conversation) return 0;

    const { conversationMessages } = await this.socket.request(
      'previousMessages',
      { ...conversationKey(conversation), lastReceivedMessageId: conversationMessageId },
      { ...this.clubOf(conversation), timeLimit: REQUEST_RETRY_MS },
    );
    await this.getMergeConversationMessages(conversationId, conversationMessages);
    return conversationMessages.length;
  }

  private async loadConversation(
    conversationId: number,
    conversationHash?: string,
  ): Promise<Conversation | undefined> {
    const storedVersion = this.stored.get(conversationId);
    const currentClub = { club: this.clubs.getCurrentClub().club || SUPPORT_CLUB };
    // The request names the club, because the person may change to another club meanwhile.
    const options = storedVersion ? this.clubOf(storedVersion) : currentClub;
    const request = { conversationId, conversationHash };
    const conversation = await this.socket.request('getConversation', request, options);
    // A page may still be open for the chat of a person whom the user has blocked. Its request fails here. When the
    // user writes to this person again, the request contains the `conversationHash`, and the chat is loaded.
    const hasUserStartedChat = !!conversationHash;
    if (!hasUserStartedChat && this.isWithBlockedPerson(conversation)) {
      throw new RequestError('They are blocked', 'refused');
    }
    const [merged] = await this.mergeConversations([conversation]);
    return merged;
  }

  /** Loads a conversation for an open page. If the person may not see it, they are sent back to the list. */
  private async loadConversationForPage(conversationId: number): Promise<Conversation | undefined> {
    try {
      return await this.loadConversation(conversationId);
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
}

/** Sets `latestMessage` to the last sent message in the list, unless `latestMessage` is newer. */
export function updateLatestMessage(conversation: Conversation): Conversation {
  const latestMessage = conversation.messages.filter(isSent).at(-1);
  if (!latestMessage) return conversation;

  const latestMessageId = latestMessage.conversationMessageId;
  const isOlder = latestMessageId < (conversation.latestMessageId ?? 0);
  return isOlder ? conversation : { ...conversation, latestMessage, latestMessageId };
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
