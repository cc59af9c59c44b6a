import { inject, Service } from '@angular/core';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { Conversation, ConversationMessage, PollNews, PollQuestion } from '@common/wire/chats';
import { merge } from 'rxjs';
import { runInBackground } from './chat-requests';
import { ChatRouteService } from './chat-route.service';
import { isMessageWithPoll, newerPoll, pollIdOf } from './poll-view';
import { PollsService } from './polls.service';
import { StoredConversationsService } from './stored-conversations.service';

/** Older polls are loaded again, because others may have answered them. */
const POLL_MAX_AGE_MS = 120_000;

/** Keeps the polls in messages up to date. */
@Service()
export class MessagePollsService {
  private readonly polls = inject(PollsService);
  private readonly stored = inject(StoredConversationsService);
  private readonly socket = inject(WebsocketService);
  private readonly chatRoute = inject(ChatRouteService);

  /** Polls that arrived before their messages, by the ids of these messages. */
  private readonly earlyPolls = new Map<number, PollQuestion>();

  constructor() {
    merge(this.polls.pollAnswerSubscribe, this.polls.savePollSubscribe).subscribe((pollNews) =>
      runInBackground(this.updateChatPolls(pollNews)),
    );
    this.socket.reconnected.subscribe(() => {
      const openChat = this.stored.get(this.chatRoute.openChatIdSubject.value ?? 0);
      if (openChat) {
        runInBackground(this.fetchPollsData(openChat));
      }
    });
  }

  /** Loads the polls of all messages that are in memory, if they are missing or outdated. */
  async fetchPollsData({ conversationId, messages }: Conversation): Promise<void> {
    await this.addEarlyPolls(conversationId, messages);
    const messagesToUpdate = messages.filter(({ poll }) => this.isPollOutdated(poll));
    const pollIds = new Set(messagesToUpdate.flatMap((message) => pollIdOf(message) ?? []));
    const pollsById = new Map<number, PollQuestion>();
    await Promise.all(
      [...pollIds].map(async (id) => {
        const poll = await this.loadPoll(id);
        if (poll) {
          pollsById.set(id, poll);
        }
      }),
    );
    if (pollsById.size) {
      await this.replacePolls(conversationId, pollsById);
    }
  }

  private async addEarlyPolls(
    conversationId: number,
    messages: readonly ConversationMessage[],
  ): Promise<void> {
    for (const { conversationMessageId } of messages) {
      const poll = this.earlyPolls.get(conversationMessageId);
      if (poll) {
        this.earlyPolls.delete(conversationMessageId);
        await this.updateMessagePoll(conversationMessageId, poll, conversationId);
      }
    }
  }

  /**
   * Loads a message's poll again if it is outdated. With `returnMessage` it returns the message with its poll, and stores
   * nothing.
   */
  async fetchPollData(
    message: ConversationMessage,
    returnMessage = false,
  ): Promise<ConversationMessage | undefined> {
    const pollId = pollIdOf(message);
    if (!pollId) return undefined;

    const newPoll = await this.loadPollIfOutdated(message);
    if (returnMessage) return newPoll ? { ...message, poll: newPoll } : message;

    if (newPoll) {
      await this.replacePolls(message.conversationId, new Map([[pollId, newPoll]]));
    }
    return undefined;
  }

  async loadPollIfOutdated(message: ConversationMessage): Promise<PollQuestion | undefined> {
    const pollId = pollIdOf(message);
    const isOutdated = pollId && this.isPollOutdated(message.poll);
    return isOutdated ? this.loadPoll(pollId) : undefined;
  }

  private async loadPoll(pollId: number): Promise<PollQuestion | undefined> {
    const answer = await this.polls.getPoll(pollId);
    return answer ? answer.pollQuestion : undefined;
  }

  private isPollOutdated(poll: PollQuestion | undefined): boolean {
    const loadedAt = poll?.lastFetch ?? 0;
    const isTooOld = loadedAt < Date.now() - POLL_MAX_AGE_MS;
    // While there was no connection, the app may have missed new answers.
    const mayLackAnswers = loadedAt < this.polls.reconnectedAt;
    return isTooOld || mayLackAnswers;
  }

  private async replacePolls(
    conversationId: number,
    pollsById: ReadonlyMap<number, PollQuestion>,
  ): Promise<void> {
    await this.stored.changeMessages(conversationId, (message) => {
      const poll = pollsById.get(pollIdOf(message) ?? 0);
      return poll && { ...message, poll: newerPoll(message.poll, poll) };
    });
  }

  /** Updates a poll in the message that contains it. */
  async updateChatPolls({ pollQuestion, resourceTag }: PollNews): Promise<void> {
    if (resourceTag.targetType !== 'POLL_QUESTION') return;

    const { resourceId: messageId = 0 } = resourceTag;
    const containsPoll = (message: ConversationMessage) =>
      isMessageWithPoll(message, messageId, pollQuestion.pollQuestionId);
    // If the poll was sent to many people, it is in several chats.
    const chatsWithPoll = this.stored.list.filter(({ messages }) => messages.some(containsPoll));
    // After a lost connection, the poll can arrive before its message. It is then stored until the message is there.
    if (!chatsWithPoll.length && messageId) {
      this.earlyPolls.set(messageId, pollQuestion);
    }
    await Promise.all(
      chatsWithPoll.map((chat) => this.updateMessagePoll(messageId, pollQuestion, chat.conversationId)),
    );
  }

  /** Sets the poll of a message, and of all others in the conversation that contain the same poll. */
  async updateMessagePoll(
    conversationMessageId: number,
    poll: PollQuestion,
    conversationId: number,
  ): Promise<void> {
    const pollTag = { targetType: 'POLL_QUESTION', targetId: poll.pollQuestionId };
    await this.stored.changeMessages(conversationId, (message) => {
      if (!isMessageWithPoll(message, conversationMessageId, poll.pollQuestionId)) return undefined;

      const currentPollId = pollIdOf(message);
      return {
        ...message,
        poll: newerPoll(message.poll, poll),
        resourceTags: currentPollId ? message.resourceTags : [pollTag],
      };
    });
  }
}
