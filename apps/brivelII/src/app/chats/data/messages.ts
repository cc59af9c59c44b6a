import { SUPPORT_CLUB } from '@app/session/data/club.service';
import { quietly } from '@app/session/data/quietly';
import { isWorthReporting, RequestError } from '@app/session/data/request-error';
import { SyncTimeKey } from '@app/session/data/store/schema';
import { isDeletedMessage, wasMemberWhenSent } from '@common/conversations';
import type { Conversation, ConversationMessage } from '@common/wire/chats';
import { filter, firstValueFrom } from 'rxjs';
import { saying } from './chat-list';
import { keyOf } from './conversations';
import { MessageContent } from './message-content';
import { isSent, unionMessages } from './message-merge';

/** A message that was asked for may be asked for again after this time. */
const ASK_AGAIN = 15_000;
/** Messages that arrive one by one are merged together. */
const MERGE_PAUSE = 200;

/** The messages of each conversation: brought up to date, older ones fetched, and merged as they come. */
export abstract class Messages extends MessageContent {
  /** Before which messages others were asked for, and when; answered ones stay asked. */
  private readonly fetchingMessageIds = new Map<number, number>();
  private readonly askedMessages = new Map<number, number>();
  private readonly gotMissingMessages = new Map<number, ConversationMessage[]>();
  private mergeTimer?: ReturnType<typeof setTimeout>;

  /** Shows what the device has of a conversation; one that it hasn't is asked for. */
  async loadStoredConversationMessages(conversationId: number): Promise<Conversation | undefined> {
    await firstValueFrom(this.chatsReady.pipe(filter(Boolean)));
    const stored = await this.stored.open(conversationId);
    if (!stored) return this.fetchForPage(conversationId);
    quietly(this.complete(stored), 'The chats');
    return stored;
  }

  /** In which of these the device has a message with a text, also where nobody has looked since the start. */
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

  /** With the newest messages that the device has of each, and then older ones, until there are so many. */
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

  /** Nobody looks at its older messages any more. */
  closeConversation(conversationId: number): void {
    quietly(this.stored.close(conversationId), 'The chats');
  }

  /** Asks for what came since a conversation was last brought up to date, and what was deleted meanwhile. */
  async catchUp(conversationId: number): Promise<void> {
    const key = `${SyncTimeKey.conversationMessagesSyncTime}${conversationId}` as const;
    const since = (await this.store.getGlobalSyncTime(key)) ?? (await this.reachesBackTo(conversationId));
    const news = await (since
      ? this.wsSyncMessagesSince(conversationId, since)
      : this.wsSyncMessages(conversationId, -1));
    // By the server's clock. A later change may have come after the server answered.
    const until = Math.max(since ?? 0, ...news.map(({ sentTimestamp }) => sentTimestamp));
    if (until) {
      await this.store.setGlobalSyncTime(key, false, until);
    }
  }

  /** Asks for the messages after one, or after the newest. */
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

  /** Brings older messages, from the device or the server. False when there are none. */
  async wsPreviousMessages(conversationId: number): Promise<boolean> {
    const first = this.stored.get(conversationId)?.messages.find(isSent);
    if (!first || !(first.previousMessageId > 0)) return false;

    const isHere = await this.stored.findMessage(conversationId, first.previousMessageId);
    const fetched = isHere ? 0 : await this.fetchBefore(conversationId, first.conversationMessageId);
    const isLoaded = await this.stored.loadOlder(conversationId);
    const conversation = this.stored.get(conversationId);
    if (isLoaded && conversation) {
      quietly(this.complete(conversation), 'The chats');
    }
    return isLoaded || fetched > 0;
  }

  /** Fills the gap before a message. Each is asked for once, unless the answer got lost. */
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

  /** Whether what stood before a message was asked for and came. */
  hasAskedBefore(conversationMessageId: number): boolean {
    return this.fetchingMessageIds.get(conversationMessageId) === Infinity;
  }

  /** Asks for one message, which is merged when it arrives. */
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

  /** The conversation as the server has it now, or false. */
  async getConversationWs(conversationId: number, conversationHash?: string): Promise<Conversation | false> {
    try {
      return (await this.fetchConversation(conversationId, conversationHash)) ?? false;
    } catch (error) {
      return this.giveUp(error) ?? false;
    }
  }

  /**
   * Merges messages into their conversation, as far as the person took part when they were written. Who joined an old
   * conversation sees since when in their place.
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
    quietly(this.complete(merged), 'The chats');
    return merged;
  }

  /** Since when the device has messages; undefined when there is only the latest, which the newest ones bring along. */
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

  /** A message that was deleted says nothing to a device that doesn't reach back so far. */
  protected withoutIslands(
    conversationId: number,
    messages: readonly ConversationMessage[],
  ): ConversationMessage[] {
    const oldest = this.stored.oldestId(conversationId);
    const isIsland = (message: ConversationMessage) =>
      isDeletedMessage(message) && message.conversationMessageId < oldest;
    const islands = messages.filter(isIsland);
    // A later message may quote it all the same.
    if (islands.length) {
      quietly(this.updateQuotes(conversationId, islands), 'The chats');
    }
    return messages.filter((message) => !isIsland(message));
  }

  /** Answers how many came. */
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
    // It may be of another club, to which the app turns meanwhile.
    const options = held ? this.clubOf(held) : { club: this.clubs.getCurrentClub().club || SUPPORT_CLUB };
    const request = { conversationId, conversationHash };
    const conversation = await this.wss.request('getConversation', request, options);
    // It has just left the list, and an open page may still ask for it. Who writes to them again has its key.
    if (!conversationHash && this.isBlocked(conversation)) {
      throw new RequestError('They are blocked', 'refused');
    }
    return (await this.mergeConversations([conversation]))[0];
  }

  /** Who has followed a link to a chat that isn't theirs goes back to the list. */
  private async fetchForPage(conversationId: number): Promise<Conversation | undefined> {
    try {
      return await this.fetchConversation(conversationId);
    } catch (error) {
      // The list of chats may have brought it.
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
        quietly(this.getMergeConversationMessages(conversationId, messages), 'The chats');
      }
    }, MERGE_PAUSE);
  }
}

/** Takes the newest message over as the latest. */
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
