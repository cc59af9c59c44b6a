import { inject, Service } from '@angular/core';
import type { Conversation, ConversationMessage } from '@common/wire/chats';
import { createMessageFilter } from './chat-list';
import { logUnexpectedError } from './chat-requests';
import { unionMessages } from './message-merge';
import { StoredConversationsService } from './stored-conversations.service';

interface MessageSource {
  /** The pages of messages that are still to be read, beginning with the newest. */
  pages: AsyncGenerator<readonly ConversationMessage[]>;
  /** The messages that were already read. */
  messages: ConversationMessage[];
}

/** Searches all messages on the device, also those that aren't in memory. */
@Service()
export class MessageSearchService {
  private readonly stored = inject(StoredConversationsService);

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
      logUnexpectedError(error);
    }
    return sources.map(({ conversation, messages }) => {
      if (!messages.length) return conversation;
      return { ...conversation, messages: unionMessages(conversation.messages, messages) };
    });
  }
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
