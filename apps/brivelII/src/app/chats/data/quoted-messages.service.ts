/*
 * Fills in the quoted message for messages that hold just its id, and keeps these copies in step
 * when the original is deleted. Ids are collected from the conversation that is passed in, the
 * messages are looked up on the device and then on the server, and the results are written through
 * the stored conversations. Ids that the server refused are remembered in the service, which lets
 * the final write tell a permanent failure from a temporary one.
 */
import { inject, Service } from '@angular/core';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { isDeletedMessage } from '@common/conversations';
import type { Conversation, ConversationMessage } from '@common/wire/chats';
import type { Reply } from '@common/wire/wire';
import { conversationKey } from './chat-requests';
import { ChatUtilsService } from './chat-utils.service';
import { MessageFilesService } from './message-files.service';
import { MessagePollsService } from './message-polls.service';
import { StoredConversationsService } from './stored-conversations.service';

/** Adds quoted messages to the messages that quote them. */
@Service()
export class QuotedMessagesService {
  private readonly stored = inject(StoredConversationsService);
  private readonly socket = inject(WebsocketService);
  private readonly utils = inject(ChatUtilsService);
  private readonly messagePolls = inject(MessagePollsService);
  private readonly messageFiles = inject(MessageFilesService);

  /** The ids of messages that the server refuses to send. */
  private readonly refusedMessageIds = new Set<number>();

  /** Adds the quoted messages to the messages that quote them. */
  async fetchQuoted(conversation: Conversation): Promise<void> {
    const messagesWithoutQuote = conversation.messages.filter(isQuoteMissing);
    // The set makes several answers to one message share a single lookup: quotes of 50, 50 and 51
    // load two messages.
    const quotedIds = new Set(messagesWithoutQuote.map(({ quotedMessageId = -1 }) => quotedMessageId));
    if (!quotedIds.size) return;

    const quotedMessages = await this.loadQuotedMessages(conversation, [...quotedIds]);
    await this.stored.changeMessages(conversation.conversationId, (message) => {
      const { quotedMessageId = -1 } = message;
      // Loading takes time, so each message is checked again before it is written. It may have
      // received its quote meanwhile, or may be a new one whose quote wasn't part of this run.
      if (!isQuoteMissing(message) || !quotedIds.has(quotedMessageId)) return undefined;

      const quotedMessage = quotedMessages.get(quotedMessageId);
      if (quotedMessage) return withQuote(message, quotedMessage);

      // If the server refuses the quoted message, the quote is removed. After any other error, the message is requested
      // again next time.
      const isRefused = this.refusedMessageIds.has(quotedMessageId);
      // With the id -1, `isQuoteMissing` is false from now on, so the refused message isn't looked
      // up again for this answer.
      return isRefused ? { ...message, quotedMessageId: -1 } : undefined;
    });
  }

  private async loadQuotedMessages(
    conversation: Conversation,
    messageIds: number[],
  ): Promise<Map<number, ConversationMessage>> {
    const messagesById = new Map<number, ConversationMessage>();
    // The lookups run in parallel. A failed request just leaves its id out of the map, but any
    // other error rejects the whole call before a quote is written.
    await Promise.all(
      messageIds.map(async (id) => {
        const message = await this.loadQuotedMessage(conversation, id);
        if (message) {
          messagesById.set(id, message);
        }
      }),
    );
    return messagesById;
  }

  /** Loads a message with its poll and its files. */
  private async loadQuotedMessage(
    conversation: Conversation,
    messageId: number,
  ): Promise<ConversationMessage | undefined> {
    // An id that was refused earlier ends here without a request. `fetchQuoted` still finds it in
    // the set and removes the quote.
    if (this.refusedMessageIds.has(messageId)) return undefined;

    const message = await this.findOrLoadMessage(conversation, messageId);
    if (!message) return undefined;

    const newPoll = await this.messagePolls.loadPollIfOutdated(message);
    const messageWithPoll = newPoll ? { ...message, poll: newPoll } : message;
    // The files are added last, to the copy that already has the new poll, so the result contains
    // both.
    return this.messageFiles.getMessageAttachments(messageWithPoll);
  }

  private async findOrLoadMessage(
    conversation: Conversation,
    messageId: number,
  ): Promise<ConversationMessage | undefined> {
    // The copy on the device comes first, which saves a request when the quoted message is already
    // stored.
    const storedMessage = await this.stored.findMessage(conversation.conversationId, messageId);
    return storedMessage ?? this.wsGetMessage(conversation, messageId);
  }

  /** Loads a single message. Returns undefined if this fails. */
  async wsGetMessage(
    conversation: Conversation,
    conversationMessageId: number,
  ): Promise<Reply<'getConversationMessage'> | undefined> {
    const request = { ...conversationKey(conversation), conversationMessageId };
    try {
      return await this.socket.request('getConversationMessage', request, this.utils.clubOf(conversation));
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;

      // Only a refusal is final. Other request errors, such as a lost connection, mustn't enter
      // the set, or the quote would be removed although a later attempt could succeed.
      if (error.reason === 'refused') {
        this.refusedMessageIds.add(conversationMessageId);
      }
      return undefined;
    }
  }

  /** Compares all quotes in a conversation with the messages on the device, which may have been deleted since then. */
  async refreshQuotes(conversation: Conversation): Promise<void> {
    const { conversationId, messages, pendingQuotedMessage } = conversation;
    const quotedMessages = [pendingQuotedMessage, ...messages.map(({ quotedMessage }) => quotedMessage)];
    // `flatMap` drops the empty array that stands for a message without a quote, so the set holds
    // real ids, each of them once.
    const quotedIds = new Set(quotedMessages.flatMap((message) => message?.conversationMessageId ?? []));
    const storedMessages = await Promise.all(
      [...quotedIds].map((id) => this.stored.findMessage(conversationId, id)),
    );
    // Quoted messages that aren't on the device are skipped, and their quotes stay as they are.
    const currentMessages = storedMessages.filter((message) => message !== undefined);
    if (currentMessages.length) {
      await this.updateQuotes(conversationId, currentMessages);
    }
  }

  /** Updates quotes when the quoted message is deleted, so that its text disappears from the answers, too. */
  async updateQuotes(conversationId: number, currentMessages: readonly ConversationMessage[]): Promise<void> {
    const messagesById = new Map(currentMessages.map((message) => [message.conversationMessageId, message]));
    const findChangedVersion = (quotedMessage: ConversationMessage | undefined) => {
      const current = quotedMessage && messagesById.get(quotedMessage.conversationMessageId);
      // Only a change of the deleted state counts. If both versions are deleted or neither is, the
      // quote is left alone, even if the text differs.
      const isChanged = current && isDeletedMessage(current) !== isDeletedMessage(quotedMessage);
      return isChanged ? current : undefined;
    };
    await this.stored.changeMessages(conversationId, (message) => {
      const quotedMessage = findChangedVersion(message.quotedMessage);
      return quotedMessage && withQuote(message, quotedMessage);
    });
    // The person may be writing an answer to the deleted message.
    await this.stored.change(conversationId, (chat) => {
      const pendingQuotedMessage = findChangedVersion(chat.pendingQuotedMessage);
      return pendingQuotedMessage && { ...chat, pendingQuotedMessage };
    });
  }
}

/**
 * Ids of 0 and below mean that nothing is quoted, and an absent id is treated as -1.
 */
const isQuoteMissing = ({ quotedMessageId = -1, quotedMessage }: ConversationMessage) =>
  quotedMessageId > 0 && !quotedMessage;

/**
 * The quote's own quote is cleared, so quotes never nest. If message 12 answers 11 and 11 answers
 * 10, then 12 gets a copy of 11 without 10 inside, and `isQuotedFrom` is 12.
 */
function withQuote(message: ConversationMessage, quotedMessage: ConversationMessage): ConversationMessage {
  const isQuotedFrom = message.conversationMessageId;
  return { ...message, quotedMessage: { ...quotedMessage, quotedMessage: undefined, isQuotedFrom } };
}
