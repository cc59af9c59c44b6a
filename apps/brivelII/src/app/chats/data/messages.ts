import { SUPPORT_CLUB } from '@app/session/data/club.service';
import { runInBackground } from '@app/session/data/quietly';
import { isWorthReporting, RequestError } from '@app/session/data/request-error';
import { SyncTimeKey } from '@app/session/data/store/schema';
import { isDeletedMessage, wasMemberWhenSent } from '@common/conversations';
import type { Conversation, ConversationMessage } from '@common/wire/chats';
import { filter, firstValueFrom } from 'rxjs';
import { createMessageFilter } from './chat-list';
import { conversationKey } from './conversations';
import { MessageContent } from './message-content';
import { isSent, unionMessages } from './message-merge';

/** After this time, in milliseconds, a message can be requested again. */
const REQUEST_RETRY_MS = 15_000;
/** Messages that arrive within this time are merged together. */
const MERGE_DELAY_MS = 200;

/** Loads new and older messages of the conversations, and merges them as they arrive. */
export abstract class Messages extends MessageContent {
  /**
   * The times at which the messages before these ids were requested. It is `Infinity` if they have arrived, so that
   * they aren't requested again.
   */
  private readonly fetchingMessageIds = new Map<number, number>();
  private readonly messageRequestedAt = new Map<number, number>();
  private readonly gotMissingMessages = new Map<number, ConversationMessage[]>();
  private mergeTimer?: ReturnType<typeof setTimeout>;

  /** Loads a conversation from the device. If it isn't there, it is requested from the server. */
  async loadStoredConversationMessages(conversationId: number): Promise<Conversation | undefined> {
    await firstValueFrom(this.chatsReady.pipe(filter(Boolean)));
    const stored = await this.stored.loadNewestMessages(conversationId);
    if (!stored) return this.loadConversationForPage(conversationId);
    runInBackground(this.loadMissingContent(stored), 'The chats');
    return stored;
  }

  /**
   * The ids of the conversations in which a message on the device contains the text. This also finds messages that
   * aren't loaded yet.
   */
  async findChatsWithText(
    conversations: readonly Conversation[],
    text: string,
    signal: AbortSignal,
  ): Promise<Set<number>> {
    const says = createMessageFilter(text);
    const found = new Set<number>();
    for (const { conversationId } of conversations) {
      for await (const messages of this.stored.readMessagePages(conversationId)) {
        if (signal.aborted) return found;
        if (!messages.some(says)) continue;
        found.add(conversationId);
        break;
      }
    }
    return found;
  }

  /**
   * Adds messages from the device to the conversations, beginning with the newest of each, until there are `most` in
   * total.
   */
  async withNewestMessages(conversations: readonly Conversation[], most: number): Promise<Conversation[]> {
    const all = conversations.map((conversation) => ({
      conversation,
      pages: this.stored.readMessagePages(conversation.conversationId),
      found: [] as ConversationMessage[],
    }));
    let count = 0;
    try {
      for (let open = all; open.length && count < most;) {
        const further: typeof all = [];
        for (const chat of open) {
          const { value, done } = count < most ? await chat.pages.next() : { done: true };
          if (done || !value) continue;
          chat.found.push(...value);
          count += value.length;
          further.push(chat);
        }
        open = further;
      }
    } catch (error) {
      this.logUnexpectedError(error);
    }
    return all.map(({ conversation, found }) =>
      found.length
        ? { ...conversation, messages: unionMessages(conversation.messages, found) }
        : conversation,
    );
  }

  /** Removes older messages from memory when a chat is closed. */
  closeConversation(conversationId: number): void {
    runInBackground(this.stored.unloadOlderMessages(conversationId), 'The chats');
  }

  /** Loads the new and the deleted messages since the conversation was last updated. */
  async loadMissedMessages(conversationId: number): Promise<void> {
    const key = `${SyncTimeKey.conversationMessagesSyncTime}${conversationId}` as const;
    const since =
      (await this.store.getGlobalSyncTime(key)) ?? (await this.oldestStoredTimestamp(conversationId));
    const news = await (since
      ? this.wsSyncMessagesSince(conversationId, since)
      : this.wsSyncMessages(conversationId, -1));
    // This is the server's time. The device's own time could be later, and changes in between would be missed.
    const until = Math.max(since ?? 0, ...news.map(({ sentTimestamp }) => sentTimestamp));
    if (until) {
      await this.store.setGlobalSyncTime(key, false, until);
    }
  }

  /** Loads the messages after the given one, or after the newest. */
  async wsSyncMessages(
    conversationId: number,
    lastReceivedMessageId?: number,
  ): Promise<ConversationMessage[]> {
    const conversation =
      (await this.stored.loadNewestMessages(conversationId)) ??
      (await this.loadConversationForPage(conversationId));
    if (!conversation) return [];
    this.reportDelivered(conversation);
    return this.requestMessages(conversation, lastReceivedMessageId ?? conversation.latestMessageId ?? -1);
  }

  async wsSyncMessagesSince(conversationId: number, syncTimestamp: number): Promise<ConversationMessage[]> {
    const conversation =
      (await this.stored.loadNewestMessages(conversationId)) ??
      (await this.loadConversationForPage(conversationId));
    return conversation ? this.requestMessages(conversation, -1, syncTimestamp) : [];
  }

  /** Loads older messages from the device or the server. Returns false if there are none. */
  async wsPreviousMessages(conversationId: number): Promise<boolean> {
    const first = this.stored.get(conversationId)?.messages.find(isSent);
    if (!first || !(first.previousMessageId > 0)) return false;

    const isHere = await this.stored.findMessage(conversationId, first.previousMessageId);
    const fetched = isHere ? 0 : await this.loadMessagesBefore(conversationId, first.conversationMessageId);
    const isLoaded = await this.stored.loadOlderMessages(conversationId);
    const conversation = this.stored.get(conversationId);
    if (isLoaded && conversation) {
      runInBackground(this.loadMissingContent(conversation), 'The chats');
    }
    return isLoaded || fetched > 0;
  }

  /** Loads the missing messages before this one. They are requested only once, unless the answer gets lost. */
  async getMissingPrevious(conversationMessageId: number, conversationId: number): Promise<void> {
    const asked = this.fetchingMessageIds.get(conversationMessageId) ?? 0;
    if (conversationMessageId < 1 || Date.now() - asked < REQUEST_RETRY_MS) return;
    this.fetchingMessageIds.set(conversationMessageId, Date.now());
    try {
      await this.loadMessagesBefore(conversationId, conversationMessageId);
      this.fetchingMessageIds.set(conversationMessageId, Infinity);
    } catch (error) {
      this.logUnexpectedError(error);
    }
  }

  /** Whether the messages before this one were requested and have arrived. */
  areEarlierMessagesLoaded(conversationMessageId: number): boolean {
    return this.fetchingMessageIds.get(conversationMessageId) === Infinity;
  }

  /** Requests a single message, and merges it when it arrives. */
  async getMessage(conversationMessageId: number, conversationId: number): Promise<void> {
    const asked = this.messageRequestedAt.get(conversationMessageId) ?? 0;
    const conversation = this.stored.get(conversationId);
    if (conversationMessageId < 1 || Date.now() - asked < REQUEST_RETRY_MS || !conversation) return;

    this.messageRequestedAt.set(conversationMessageId, Date.now());
    const message = await this.wsGetMessage(conversation, conversationMessageId);
    if (!message) return;

    const others = this.gotMissingMessages.get(conversationId) ?? [];
    this.gotMissingMessages.set(conversationId, [...others, message]);
    this.mergeMessagesDebounce();
  }

  /** Loads the current conversation from the server. Returns false if this fails. */
  async getConversationWs(conversationId: number, conversationHash?: string): Promise<Conversation | false> {
    try {
      return (await this.loadConversation(conversationId, conversationHash)) ?? false;
    } catch (error) {
      return this.logUnexpectedError(error) ?? false;
    }
  }

  /**
   * Merges messages into their conversation, without those from times when the person wasn't a member. If they joined
   * later, a note with that date comes first.
   */
  async getMergeConversationMessages(
    conversationId: number,
    messages: readonly ConversationMessage[],
  ): Promise<Conversation | undefined> {
    const own = this.stored.get(conversationId)?.userConversationData;
    const last = messages.at(-1);
    if (!own || !last) return undefined;

    const seen = messages.filter((message) => wasMemberWhenSent(own, message));
    const isBefore =
      last.userAccountId !== own.userAccountId &&
      last.sentTimestamp < own.joinedDateTimestamp &&
      !seen.length;
    const merged = await this.stored.mergeMessages(
      conversationId,
      isBefore ? [createJoinNote(last, own.joinedDateTimestamp)] : seen,
      updateLatestMessage,
    );
    if (!merged) return undefined;

    this.reportDelivered(merged);
    runInBackground(this.loadMissingContent(merged), 'The chats');
    return merged;
  }

  /**
   * The time of the oldest message on the device. Undefined if there is only the latest one, which comes with the list
   * of chats.
   */
  private async oldestStoredTimestamp(conversationId: number): Promise<number | undefined> {
    const [first, ...others] =
      (await this.stored.loadNewestMessages(conversationId))?.messages.filter(isSent) ?? [];
    return others.length ? first?.sentTimestamp : undefined;
  }

  private async requestMessages(
    conversation: Conversation,
    lastReceivedMessageId: number,
    syncTimestamp?: number,
  ): Promise<ConversationMessage[]> {
    const request = {
      ...conversationKey(conversation),
      lastReceivedMessageId,
      ...(syncTimestamp !== undefined && { syncTimestamp }),
    };
    const { conversationMessages } = await this.wss.request(
      'syncConversationMessages',
      request,
      this.clubOf(conversation),
    );
    const { conversationId } = conversation;
    const news = syncTimestamp
      ? this.withoutOldDeletedMessages(conversationId, conversationMessages)
      : conversationMessages;
    await this.getMergeConversationMessages(conversationId, news);
    return conversationMessages;
  }

  /** Leaves out deleted messages that are older than all messages on this device. */
  protected withoutOldDeletedMessages(
    conversationId: number,
    messages: readonly ConversationMessage[],
  ): ConversationMessage[] {
    const oldest = this.stored.oldestMessageId(conversationId);
    const isIsland = (message: ConversationMessage) =>
      isDeletedMessage(message) && message.conversationMessageId < oldest;
    const islands = messages.filter(isIsland);
    // A newer message may still quote the deleted one.
    if (islands.length) {
      runInBackground(this.updateQuotes(conversationId, islands), 'The chats');
    }
    return messages.filter((message) => !isIsland(message));
  }

  /** Loads older messages, and returns their number. */
  private async loadMessagesBefore(conversationId: number, lastReceivedMessageId: number): Promise<number> {
    const conversation = this.stored.get(conversationId);
    if (!conversation) return 0;
    const { conversationMessages } = await this.wss.request(
      'previousMessages',
      { ...conversationKey(conversation), lastReceivedMessageId },
      { ...this.clubOf(conversation), timeLimit: REQUEST_RETRY_MS },
    );
    await this.getMergeConversationMessages(conversationId, conversationMessages);
    return conversationMessages.length;
  }

  private async loadConversation(
    conversationId: number,
    conversationHash?: string,
  ): Promise<Conversation | undefined> {
    const held = this.stored.get(conversationId);
    // The request names the club, because the person may change to another club meanwhile.
    const options = held ? this.clubOf(held) : { club: this.clubs.getCurrentClub().club || SUPPORT_CLUB };
    const request = { conversationId, conversationHash };
    const conversation = await this.wss.request('getConversation', request, options);
    // The chat of a blocked person was removed from the list, but an open page may still request it. If the user writes
    // to this person again, the request contains the `conversationHash`.
    if (!conversationHash && this.isWithBlockedPerson(conversation)) {
      throw new RequestError('They are blocked', 'refused');
    }
    return (await this.mergeConversations([conversation]))[0];
  }

  /** Loads a conversation for an open page. If the person may not see it, they are sent back to the list. */
  private async loadConversationForPage(conversationId: number): Promise<Conversation | undefined> {
    try {
      return await this.loadConversation(conversationId);
    } catch (error) {
      // The conversation may have arrived with the list of chats in the meantime.
      const known = await this.stored.loadNewestMessages(conversationId);
      if (known || !isWorthReporting(error)) return known;
      if (!this.router.url.includes('/app/chats/open')) return undefined;
      await this.router.navigateByUrl('/app/chats');
      const isRefused = error instanceof RequestError && error.reason === 'refused';
      void this.toasts.presentToast(isRefused ? 'chatView.notHere' : (error as Error).message);
      return undefined;
    }
  }

  private mergeMessagesDebounce(): void {
    clearTimeout(this.mergeTimer);
    this.mergeTimer = setTimeout(() => {
      const arrived = [...this.gotMissingMessages];
      this.gotMissingMessages.clear();
      for (const [conversationId, messages] of arrived) {
        runInBackground(this.getMergeConversationMessages(conversationId, messages), 'The chats');
      }
    }, MERGE_DELAY_MS);
  }
}

/** Sets the newest message as the latest one. */
export function updateLatestMessage(conversation: Conversation): Conversation {
  const latest = conversation.messages.filter(isSent).at(-1);
  if (!latest || latest.conversationMessageId < (conversation.latestMessageId ?? 0)) return conversation;
  return { ...conversation, latestMessage: latest, latestMessageId: latest.conversationMessageId };
}

function createJoinNote(message: ConversationMessage, joinedDateTimestamp: number): ConversationMessage {
  return {
    ...message,
    message: `youJoined ${joinedDateTimestamp}`,
    statusMessage: true,
    previousMessageId: 0,
    attachments: [],
  };
}
