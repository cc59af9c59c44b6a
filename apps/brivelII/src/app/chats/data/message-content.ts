import { inject } from '@angular/core';
import { runInBackground } from '@app/session/data/quietly';
import { RequestError } from '@app/session/data/websocket.service';
import { UploaderService } from '@app/shared/data/attachments/uploader.service';
import { isDeletedMessage } from '@common/conversations';
import {
  type Attachment,
  type Conversation,
  type ConversationMessage,
  type ObjectData,
  POLL_TIME_MESSAGE,
  type PollNews,
  type PollQuestion,
  type SessionData,
  type SketchData,
} from '@common/wire/chats';
import type { Reply } from '@common/wire/wire';
import { filter } from 'rxjs';
import { isLatestPollMissing } from './chat-list';
import { Conversations, conversationKey } from './conversations';
import { fileKey } from './message-view';
import { newerPoll, pollIdOf } from './poll-view';
import { PollsService } from './polls.service';

/** After this time, in milliseconds, a poll is loaded again. */
const POLL_MAX_AGE_MS = 120_000;

type FileContent = { sketchData: SketchData } | { sessionData: SessionData };

/** Loads what messages show in addition to their text: files, quoted messages and polls. */
export abstract class MessageContent extends Conversations {
  protected readonly polls = inject(PollsService);

  readonly POLL_TIME_MESSAGE = POLL_TIME_MESSAGE;

  /** The requests for files, so that each file is loaded only once, even if several messages contain it. */
  private readonly fileRequests = new Map<string, Promise<FileContent | undefined>>();
  /** Polls that arrived before their messages, by the ids of these messages. */
  private readonly earlyPolls = new Map<number, PollQuestion>();
  /** Messages that the server refuses to send. */
  private readonly refusedMessageIds = new Set<number>();

  constructor() {
    super();
    for (const news of [this.polls.pollAnswerSubscribe, this.polls.savePollSubscribe]) {
      news.subscribe((poll) => runInBackground(this.updateChatPolls(poll), 'The chats'));
    }
    this.wss.reconnected.subscribe(() => {
      const open = this.stored.get(this.openChatIdSubject.value ?? 0);
      if (open) {
        runInBackground(this.fetchPollsData(open), 'The chats');
      }
    });
    // Files that are uploaded to a folder don't belong to a message.
    inject(UploaderService)
      .processedMedia.pipe(filter(({ objectData }) => !objectData.sessionFolderId))
      .subscribe(({ objectData, sketch }) =>
        runInBackground(this.processAttachmentData(objectData, sketch), 'The chats'),
      );
  }

  /** Also loads the polls that the list has to show, even if their chats haven't been opened yet. */
  override async mergeConversations(conversations: readonly Conversation[]): Promise<Conversation[]> {
    const merged = await super.mergeConversations(conversations);
    for (const conversation of merged) {
      if (isLatestPollMissing(conversation)) {
        runInBackground(this.fetchPollsData(conversation), 'The chats');
      }
    }
    return merged;
  }

  /** Loads the quotes, files and polls that are still missing in a conversation. */
  protected async loadMissingContent(conversation: Conversation): Promise<void> {
    await Promise.all([
      this.fetchQuoted(conversation),
      this.refreshQuotes(conversation),
      this.fetchAttachmentsData(conversation),
      this.fetchPollsData(conversation),
    ]);
  }

  async getCustomPracticeJson(customPracticeId: number): Promise<{ sketch?: SketchData }> {
    return this.emptyIfRequestFails(this.wss.request('getCustomPracticeJson', { customPracticeId }));
  }

  async getSessionEntityJson(sessionEntityId: number): Promise<{ session?: SessionData }> {
    return this.emptyIfRequestFails(this.wss.request('getSessionEntityJson', { sessionEntityId }));
  }

  fetchAttachmentData({ contentId }: Attachment, conversation: Conversation): Promise<void> {
    return this.loadFiles(conversation, (attachment) => attachment.contentId === contentId);
  }

  /** Loads the files of all loaded messages, or of a single one. */
  fetchAttachmentsData(conversation: Conversation, conversationMessageId?: number): Promise<void> {
    const isAsked = (_: Attachment, message: ConversationMessage) =>
      !conversationMessageId || message.conversationMessageId === conversationMessageId;
    return this.loadFiles(conversation, isAsked);
  }

  /** Returns the message with the data of its files. */
  async getMessageAttachments(message: ConversationMessage): Promise<ConversationMessage> {
    const attachments = await Promise.all(
      message.attachments.map(async (attachment) =>
        isFileLoaded(attachment)
          ? attachment
          : { ...attachment, ...(await this.loadFileContent(attachment)) },
      ),
    );
    return { ...message, attachments };
  }

  /** Adds the data of an uploaded file to its message. */
  async processAttachmentData(
    objectData: ObjectData,
    sketch?: SketchData,
    session?: SessionData,
  ): Promise<Conversation | undefined> {
    const { conversationId = 0, conversationMessageId = 0, sentLocal = 0 } = objectData;
    const content = sketch ? { sketchData: sketch } : session && { sessionData: session };
    if (!content) return undefined;
    return this.stored.changeMessages(conversationId, (message) => {
      const isIt =
        isSameId(message.conversationMessageId, conversationMessageId) ||
        isSameId(message.sentLocal, sentLocal);
      const isAsked = (attachment: Attachment) =>
        (attachment.contentType === 'SessionEntity') === !sketch && isAttachmentOf(attachment, objectData);
      const at = isIt ? message.attachments.findIndex(isAsked) : -1;
      if (at < 0) return undefined;

      const { attachmentLocalId } = message.attachments[at] as Attachment;
      const isVideo = sketch?.mimeType.includes('video');
      return {
        ...message,
        attachments: message.attachments.map((other, index) =>
          index === at ? { ...other, ...content } : other,
        ),
        pendingAttachments: isVideo
          ? message.pendingAttachments?.filter((pending) => pending.attachmentLocalId !== attachmentLocalId)
          : [],
      };
    });
  }

  /** Loads a single message. Returns undefined if this fails. */
  async wsGetMessage(
    conversation: Conversation,
    conversationMessageId: number,
  ): Promise<Reply<'getConversationMessage'> | undefined> {
    const request = { ...conversationKey(conversation), conversationMessageId };
    try {
      return await this.wss.request('getConversationMessage', request, this.clubOf(conversation));
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (error.reason === 'refused') {
        this.refusedMessageIds.add(conversationMessageId);
      }
      return undefined;
    }
  }

  /** Adds the quoted messages to those that quote them. */
  async fetchQuoted(conversation: Conversation): Promise<void> {
    const { conversationId, messages } = conversation;
    const asked = new Set(
      messages.filter(isQuoteMissing).map(({ quotedMessageId }) => quotedMessageId as number),
    );
    if (!asked.size) return;

    const quoted = new Map<number, ConversationMessage>();
    await Promise.all(
      [...asked].map(async (id) => {
        const found = this.refusedMessageIds.has(id)
          ? undefined
          : await this.findOrLoadMessage(conversation, id);
        const whole = found && ((await this.fetchPollData(found, true)) ?? found);
        if (whole) {
          quoted.set(id, await this.getMessageAttachments(whole));
        }
      }),
    );
    await this.stored.changeMessages(conversationId, (message) => {
      if (!isQuoteMissing(message) || !asked.has(message.quotedMessageId as number)) return undefined;

      const id = message.quotedMessageId as number;
      const found = quoted.get(id);
      // If the server refuses the quoted message, the quote is removed. After any other error, it is requested again
      // next time.
      if (!found) return this.refusedMessageIds.has(id) ? { ...message, quotedMessageId: -1 } : undefined;

      const isQuotedFrom = message.conversationMessageId;
      return { ...message, quotedMessage: { ...found, quotedMessage: undefined, isQuotedFrom } };
    });
  }

  /** Updates quotes when the quoted message is deleted, so that its text disappears from the answers, too. */
  protected async updateQuotes(
    conversationId: number,
    current: readonly ConversationMessage[],
  ): Promise<void> {
    const byId = new Map(current.map((message) => [message.conversationMessageId, message]));
    const changed = (quoted: ConversationMessage | undefined) => {
      const now = quoted && byId.get(quoted.conversationMessageId);
      return now && isDeletedMessage(now) !== isDeletedMessage(quoted) ? now : undefined;
    };
    await this.stored.changeMessages(conversationId, (message) => {
      const now = changed(message.quotedMessage);
      const isQuotedFrom = message.conversationMessageId;
      return now && { ...message, quotedMessage: { ...now, quotedMessage: undefined, isQuotedFrom } };
    });
    // The person may be writing an answer to the deleted message.
    await this.stored.change(conversationId, (chat) => {
      const pendingQuotedMessage = changed(chat.pendingQuotedMessage);
      return pendingQuotedMessage && { ...chat, pendingQuotedMessage };
    });
  }

  private async refreshQuotes(conversation: Conversation): Promise<void> {
    const { conversationId, messages, pendingQuotedMessage } = conversation;
    const quoted = [pendingQuotedMessage, ...messages.map(({ quotedMessage }) => quotedMessage)];
    const ids = new Set(quoted.flatMap((message) => message?.conversationMessageId ?? []));
    const found = await Promise.all([...ids].map((id) => this.stored.findMessage(conversationId, id)));
    const current = found.filter((message) => message !== undefined);
    if (current.length) {
      await this.updateQuotes(conversationId, current);
    }
  }

  /**
   * Loads a message's poll again if it is too old. With `returnMessage` it returns the message with its poll, and
   * stores nothing.
   */
  async fetchPollData(
    message: ConversationMessage,
    returnMessage = false,
  ): Promise<ConversationMessage | undefined> {
    const id = pollIdOf(message);
    if (!id) return undefined;

    const fetched = this.isPollOutdated(message.poll) && (await this.polls.getPoll(id));
    if (returnMessage) return fetched ? { ...message, poll: fetched.pollQuestion } : message;

    if (fetched) {
      await this.replacePolls(message.conversationId, new Map([[id, fetched.pollQuestion]]));
    }
    return undefined;
  }

  private isPollOutdated({ lastFetch = 0 }: Partial<PollQuestion> = {}): boolean {
    return lastFetch < Math.max(this.polls.reconnectedAt, Date.now() - POLL_MAX_AGE_MS);
  }

  async fetchPollsData({ conversationId, messages }: Conversation): Promise<void> {
    for (const { conversationMessageId } of messages) {
      const poll = this.earlyPolls.get(conversationMessageId);
      this.earlyPolls.delete(conversationMessageId);
      if (poll) {
        await this.updateMessagePoll(conversationMessageId, poll, conversationId);
      }
    }
    const ids = new Set(
      messages.filter(({ poll }) => this.isPollOutdated(poll)).flatMap((one) => pollIdOf(one) ?? []),
    );
    const polls = new Map<number, PollQuestion>();
    await Promise.all(
      [...ids].map(async (id) => {
        const answer = await this.polls.getPoll(id);
        if (answer) {
          polls.set(id, answer.pollQuestion);
        }
      }),
    );
    if (polls.size) {
      await this.replacePolls(conversationId, polls);
    }
  }

  /** Updates a poll in the message that contains it. */
  async updateChatPolls({ pollQuestion, resourceTag }: PollNews): Promise<void> {
    if (resourceTag.targetType !== 'POLL_QUESTION') return;

    const holds = (message: ConversationMessage) =>
      pollIdOf(message) === pollQuestion.pollQuestionId ||
      message.conversationMessageId === resourceTag.resourceId;
    // If the poll was sent to many people, it is in several chats.
    const asking = this.stored.list.filter(({ messages }) => messages.some(holds));
    const { resourceId = 0 } = resourceTag;
    // After a lost connection, the poll can arrive before its message. It is then stored until the message is there.
    if (!asking.length && resourceId) {
      this.earlyPolls.set(resourceId, pollQuestion);
    }
    await Promise.all(
      asking.map(({ conversationId }) => this.updateMessagePoll(resourceId, pollQuestion, conversationId)),
    );
  }

  async updateMessagePoll(
    conversationMessageId: number,
    poll: PollQuestion,
    conversationId: number,
  ): Promise<void> {
    const tag = { targetType: 'POLL_QUESTION', targetId: poll.pollQuestionId };
    await this.stored.changeMessages(conversationId, (message) =>
      message.conversationMessageId === conversationMessageId || pollIdOf(message) === poll.pollQuestionId
        ? {
            ...message,
            poll: newerPoll(message.poll, poll),
            resourceTags: pollIdOf(message) ? message.resourceTags : [tag],
          }
        : undefined,
    );
  }

  private async replacePolls(
    conversationId: number,
    polls: ReadonlyMap<number, PollQuestion>,
  ): Promise<void> {
    await this.stored.changeMessages(conversationId, (message) => {
      const poll = polls.get(pollIdOf(message) ?? 0);
      return poll && { ...message, poll: newerPoll(message.poll, poll) };
    });
  }

  private async loadFiles(
    conversation: Conversation,
    isAsked: (attachment: Attachment, message: ConversationMessage) => boolean,
  ): Promise<void> {
    const found = new Map<string, FileContent>();
    const lacking = conversation.messages.flatMap((message) =>
      message.attachments.filter((attachment) => !isFileLoaded(attachment) && isAsked(attachment, message)),
    );
    await Promise.all(
      lacking.map(async (attachment) => {
        const content = await this.loadFileContent(attachment, conversation);
        if (content) {
          found.set(fileKey(attachment), content);
        }
      }),
    );
    if (!found.size) return;
    await this.stored.changeMessages(conversation.conversationId, (message) =>
      message.attachments.some((attachment) => !isFileLoaded(attachment) && found.has(fileKey(attachment)))
        ? {
            ...message,
            attachments: message.attachments.map((attachment) =>
              isFileLoaded(attachment) ? attachment : { ...attachment, ...found.get(fileKey(attachment)) },
            ),
          }
        : undefined,
    );
  }

  private loadFileContent(
    attachment: Attachment,
    conversation?: Conversation,
  ): Promise<FileContent | undefined> {
    const { contentId, contentType, conversationMessageId, localId, attachmentLocalId } = attachment;
    const file = fileKey(attachment);
    const known = this.fileRequests.get(file);
    if (known) return known;

    const { conversationId } = conversation ?? {};
    const objectData = { conversationId, conversationMessageId, contentId, localId, attachmentLocalId };
    const options = conversation && this.clubOf(conversation);
    const answer: Promise<FileContent> =
      contentType === 'SessionEntity'
        ? this.wss
            .request('getSessionEntityJson', { sessionEntityId: contentId, objectData }, options)
            .then(({ session }) => ({ sessionData: session }))
        : this.wss
            .request('getCustomPracticeJson', { customPracticeId: contentId, objectData }, options)
            .then(({ sketch }) => ({ sketchData: sketch }));
    const content = answer.catch((error) => {
      // The next message that needs this file has to request it again.
      this.fileRequests.delete(file);
      return this.logUnexpectedError(error);
    });
    this.fileRequests.set(file, content);
    return content;
  }

  private async findOrLoadMessage(
    conversation: Conversation,
    id: number,
  ): Promise<ConversationMessage | undefined> {
    const known = await this.stored.findMessage(conversation.conversationId, id);
    return known ?? this.wsGetMessage(conversation, id);
  }

  private async emptyIfRequestFails<T extends object>(request: Promise<T>): Promise<Partial<T>> {
    try {
      return await request;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return {};
    }
  }
}

const isSameId = (one: number, other: number) => one > 0 && one === other;

const isFileLoaded = ({ sketchData, sessionData }: Attachment) => !!sketchData || !!sessionData;

function isAttachmentOf(
  attachment: Attachment,
  { contentId, localId, attachmentLocalId }: ObjectData,
): boolean {
  const { attachmentLocalId: name = 0, localId: other = 0 } = attachment;
  return (
    isSameId(attachment.contentId, contentId ?? 0) ||
    isSameId(name, attachmentLocalId ?? 0) ||
    isSameId(name, localId ?? 0) ||
    isSameId(other, localId ?? 0)
  );
}

const isQuoteMissing = ({ quotedMessageId, quotedMessage }: ConversationMessage) =>
  (quotedMessageId ?? -1) > 0 && !quotedMessage;
