import { inject, Service } from '@angular/core';
import { POLL_TIME_MESSAGE, type ConversationMessage, type SentMessage } from '@common/wire/chats';
import { logUnexpectedError } from './chat-requests';
import { FilesFirstService } from './files-first.service';
import { isSent } from './message-merge';
import { MessageSendingService } from './message-sending.service';
import { MessageSyncService } from './message-sync.service';
import { StoredConversationsService } from './stored-conversations.service';

/** The time limit for sending the message of a poll. After it, the person sees an error. */
const POLL_MESSAGE_TIMEOUT_MS = 20_000;

/** Sends the messages of new polls. */
@Service()
export class NewPollService {
  private readonly stored = inject(StoredConversationsService);
  private readonly filesFirst = inject(FilesFirstService);
  private readonly sending = inject(MessageSendingService);
  private readonly messageSync = inject(MessageSyncService);

  /** The messages of polls that the server hasn't confirmed yet, by conversation. */
  private readonly unfinishedPolls = new Map<number, ConversationMessage>();

  /** Sends the message for a poll. It doesn't wait for a connection, because the poll itself has to follow. */
  async sendPollMessage(conversationId: number): Promise<SentMessage | undefined> {
    const conversation = this.stored.get(conversationId);
    if (!conversation) return undefined;

    // If the answer to the first attempt got lost, the message may already be in the chat. So the next attempt sends
    // the same one.
    const previousAttempt = this.unfinishedPolls.get(conversationId);
    const message = previousAttempt ?? this.sending.newMessage(POLL_TIME_MESSAGE, conversation);
    this.unfinishedPolls.set(conversationId, message);
    // The poll may be about files that are still being uploaded.
    await this.filesFirst.waitForEarlierFiles(message);
    const isCancelled = !this.unfinishedPolls.has(conversationId);
    if (isCancelled) return undefined;

    const messageWithoutQuote = { ...message, quotedMessageId: -1 };
    const sentMessage = await this.sending.sendMessage(messageWithoutQuote, conversation, {
      requestOptions: { timeLimit: POLL_MESSAGE_TIMEOUT_MS },
    });
    if (sentMessage) {
      this.unfinishedPolls.delete(conversationId);
    }
    return sentMessage;
  }

  /**
   * Deletes the message of a poll that the person gave up after an error, as the message may have arrived without its
   * question.
   */
  async deleteAbandonedPoll(conversationId: number): Promise<void> {
    const pollMessage = this.unfinishedPolls.get(conversationId);
    if (!pollMessage) return;

    this.unfinishedPolls.delete(conversationId);
    await this.messageSync
      .loadMissedMessages(conversationId)
      .catch((error: unknown) => logUnexpectedError(error));
    const chat = this.stored.get(conversationId);
    const sentMessage = chat?.messages.find(
      (message) => isSent(message) && message.sentLocal === pollMessage.sentLocal && !message.poll,
    );
    if (chat && sentMessage) {
      await this.sending.markAsDeleted(sentMessage, chat);
    }
  }
}
