import { SUPPORT_CLUB } from '@app/session/data/club.service';
import { runInBackground } from '@app/session/data/quietly';
import { isWorthReporting, RequestError } from '@app/session/data/request-error';
import { SyncTimeKey } from '@app/session/data/store/schema';
import { isDeletedMessage, wasMemberWhenSent } from '@common/conversations';
import type { Conversation, ConversationMessage } from '@common/wire/chats';
import { filter, firstValueFrom } from 'rxjs';
import { saying } from './chat-list';
import { keyOf } from './conversations';
import { MessageContent } from './message-content';
import { isSent, unionMessages } from './message-merge';

/** After this time, in milliseconds, a message can be requested again. */
const ASK_AGAIN = 15_000;
/** Messages that arrive within this time are merged together. */
const MERGE_PAUSE = 200;

/** Loads new and older messages of the conversations, and merges them as they arrive. */
export abstract class Messages extends MessageContent {
  /**
   * The times at which the messages before these ids were requested. It is `Infinity` if they have arrived, so that
   * they aren't requested again.
   */
  private readonly fetchingMessageIds = new Map<number, number>();
  private readonly askedMessages = new Map<number, number>();
  private readonly gotMissingMessages = new Map<number, ConversationMessage[]>();
  private mergeTimer?: ReturnType<typeof setTimeout>;

  /** Loads a conversation from the device. If it isn't there, it is requested from the server. */
  async loadStoredConversationMessages(conversationId: number): Promise<Conversation | undefined> {
    await firstValueFrom(this.chatsReady.pipe(filter(Boolean)));
    const stored = await this.stored.open(conversationId);
    if (!stored) return this.fetchForPage(conversationId);
    runInBackground(this.complete(stored), 'The chats');
    return stored;
  }

  /**
   * The ids of the conversations in which a message on the device contains the text. This also finds messages that
   * aren't loaded yet.
   */
  async whereSaid(
    conversations: readonly Conversation[],
    text: string,
    signal: AbortSignal,
  ): Promise<Set<number>> {
    const says = saying(text);
    const found = new Set<number>();
    for (const { conversationId } of conversations) {
      for await (const messages of this.stored.messagesOf(conversationId)) {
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
  async withNewest(conversations: readonly Conversation[], most: number): Promise<Conversation[]> {
    const all = conversations.map((conversation) => ({
      conversation,
      pages: this.stored.messagesOf(conversation.conversationId),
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
      this.giveUp(error);
    }
    return all.map(({ conversation, found }) =>
      found.length
        ? { ...conversation, messages: unionMessages(conversation.messages, found) }
        : conversation,
    );
  }

  /** Removes older messages from memory when a chat is closed. */
  closeConversation(conversationId: number): void {
    runInBackground(this.stored.close(conversationId), 'The chats');
  }

  /** Loads the new and the deleted messages since the conversation was last updated. */
  async catchUp(conversationId: number): Promise<void> {
    const key = `${SyncTimeKey.conversationMessagesSyncTime}${conversationId}` as const;
    const since = (await this.store.getGlobalSyncTime(key)) ?? (await this.reachesBackTo(conversationId));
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
      (await this.stored.open(conversationId)) ?? (await this.fetchForPage(conversationId));
    if (!conversation) return [];
    this.reportDelivered(conversation);
    return this.ask(conversation, lastReceivedMessageId ?? conversation.latestMessageId ?? -1);
  }

  async wsSyncMessagesSince(conversationId: number, syncTimestamp: number): Promise<ConversationMessage[]> {
    const conversation =
      (await this.stored.open(conversationId)) ?? (await this.fetchForPage(conversationId));
    return conversation ? this.ask(conversation, -1, syncTimestamp) : [];
  }

  /** Loads older messages from the device or the server. Returns false if there are none. */
  async wsPreviousMessages(conversationId: number): Promise<boolean> {
    const first = this.stored.get(conversationId)?.messages.find(isSent);
    if (!first || !(first.previousMessageId > 0)) return false;

    const isHere = await this.stored.findMessage(conversationId, first.previousMessageId);
    const fetched = isHere ? 0 : await this.fetchBefore(conversationId, first.conversationMessageId);
    const isLoaded = await this.stored.loadOlder(conversationId);
    const conversation = this.stored.get(conversationId);
    if (isLoaded && conversation) {
      runInBackground(this.complete(conversation), 'The chats');
    }
    return isLoaded || fetched > 0;
  }

  /** Loads the missing messages before this one. They are requested only once, unless the answer gets lost. */
  async getMissingPrevious(conversationMessageId: number, conversationId: number): Promise<void> {
    const asked = this.fetchingMessageIds.get(conversationMessageId) ?? 0;
    if (conversationMessageId < 1 || Date.now() - asked < ASK_AGAIN) return;
    this.fetchingMessageIds.set(conversationMessageId, Date.now());
    try {
      await this.fetchBefore(conversationId, conversationMessageId);
      this.fetchingMessageIds.set(conversationMessageId, Infinity);
    } catch (error) {
      this.giveUp(error);
    }
  }

  /** Whether the messages before this one were requested and have arrived. */
  hasAskedBefore(conversationMessageId: number): boolean {
    return this.fetchingMessageIds.get(conversationMessageId) === Infinity;
  }

  /** Requests a single message, and merges it when it arrives. */
  async getMessage(conversationMessageId: number, conversationId: number): Promise<void> {
    const asked = this.askedMessages.get(conversationMessageId) ?? 0;
    const conversation = this.stored.get(conversationId);
    if (conversationMessageId < 1 || Date.now() - asked < ASK_AGAIN || !conversation) return;

    this.askedMessages.set(conversationMessageId, Date.now());
    const message = await this.wsGetMessage(conversation, conversationMessageId);
    if (!message) return;

    const others = this.gotMissingMessages.get(conversationId) ?? [];
    this.gotMissingMessages.set(conversationId, [...others, message]);
    this.mergeMessagesDebounce();
  }

  /** Loads the current conversation from the server. Returns false if this fails. */
  async getConversationWs(conversationId: number, conversationHash?: string): Promise<Conversation | false> {
    try {
      return (await this.fetchConversation(conversationId, conversationHash)) ?? false;
    } catch (error) {
      return this.giveUp(error) ?? false;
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
    const merged = await this.stored.merge(
      conversationId,
      isBefore ? [joined(last, own.joinedDateTimestamp)] : seen,
      withLatest,
    );
    if (!merged) return undefined;

    this.reportDelivered(merged);
    runInBackground(this.complete(merged), 'The chats');
    return merged;
  }

  /**
   * The time of the oldest message on the device. Undefined if there is only the latest one, which comes with the list
   * of chats.
   */
  private async reachesBackTo(conversationId: number): Promise<number | undefined> {
    const [first, ...others] = (await this.stored.open(conversationId))?.messages.filter(isSent) ?? [];
    return others.length ? first?.sentTimestamp : undefined;
  }

  private async ask(
    conversation: Conversation,
    lastReceivedMessageId: number,
    syncTimestamp?: number,
  ): Promise<ConversationMessage[]> {
    const request = {
      ...keyOf(conversation),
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
      ? this.withoutIslands(conversationId, conversationMessages)
      : conversationMessages;
    await this.getMergeConversationMessages(conversationId, news);
    return conversationMessages;
  }

  /** Leaves out deleted messages that are older than all messages on this device. */
  protected withoutIslands(
    conversationId: number,
    messages: readonly ConversationMessage[],
  ): ConversationMessage[] {
    const oldest = this.stored.oldestId(conversationId);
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
  private async fetchBefore(conversationId: number, lastReceivedMessageId: number): Promise<number> {
    const conversation = this.stored.get(conversationId);
    if (!conversation) return 0;
    const { conversationMessages } = await this.wss.request(
      'previousMessages',
      { ...keyOf(conversation), lastReceivedMessageId },
      { ...this.clubOf(conversation), timeLimit: ASK_AGAIN },
    );
    await this.getMergeConversationMessages(conversationId, conversationMessages);
    return conversationMessages.length;
  }

  private async fetchConversation(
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
    if (!conversationHash && this.isBlocked(conversation)) {
      throw new RequestError('They are blocked', 'refused');
    }
    return (await this.mergeConversations([conversation]))[0];
  }

  /** Loads a conversation for an open page. If the person may not see it, they are sent back to the list. */
  private async fetchForPage(conversationId: number): Promise<Conversation | undefined> {
    try {
      return await this.fetchConversation(conversationId);
    } catch (error) {
      // The conversation may have arrived with the list of chats in the meantime.
      const known = await this.stored.open(conversationId);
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
    }, MERGE_PAUSE);
  }
}

/** Sets the newest message as the latest one. */
export function withLatest(conversation: Conversation): Conversation {
  const latest = conversation.messages.filter(isSent).at(-1);
  if (!latest || latest.conversationMessageId < (conversation.latestMessageId ?? 0)) return conversation;
  return { ...conversation, latestMessage: latest, latestMessageId: latest.conversationMessageId };
}

function joined(message: ConversationMessage, joinedDateTimestamp: number): ConversationMessage {
  return {
    ...message,
    message: `youJoined ${joinedDateTimestamp}`,
    statusMessage: true,
    previousMessageId: 0,
    attachments: [],
  };
}
