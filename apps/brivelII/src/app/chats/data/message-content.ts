import { inject } from '@angular/core';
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
import { filter, merge } from 'rxjs';
import { isLatestPollMissing } from './chat-list';
import { Conversations, conversationKey } from './conversations';
import { fileKey } from './message-view';
import { isMessageWithPoll, newerPoll, pollIdOf } from './poll-view';
import { PollsService } from './polls.service';

/** Older polls are loaded again, because others may have answered them. */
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
  /** The ids of messages that the server refuses to send. */
  private readonly refusedMessageIds = new Set<number>();

  constructor() {
    super();
    merge(this.polls.pollAnswerSubscribe, this.polls.savePollSubscribe).subscribe((pollNews) =>
      this.runInBackground(this.updateChatPolls(pollNews)),
    );
    this.socket.reconnected.subscribe(() => {
      const openChat = this.stored.get(this.openChatIdSubject.value ?? 0);
      if (openChat) {
        this.runInBackground(this.fetchPollsData(openChat));
      }
    });
    // Files that are uploaded to a folder don't belong to a message.
    inject(UploaderService)
      .processedMedia.pipe(filter(({ objectData }) => !objectData.sessionFolderId))
      .subscribe(({ objectData, sketch }) =>
        this.runInBackground(this.processAttachmentData(objectData, sketch)),
      );
  }

  /** Stores conversations from the server. The list shows their latest message, so if this is a poll, it is loaded. */
  override async mergeConversations(conversations: readonly Conversation[]): Promise<Conversation[]> {
    const merged = await super.mergeConversations(conversations);
    for (const conversation of merged.filter(isLatestPollMissing)) {
      this.runInBackground(this.fetchPollsData(conversation));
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

  /** Compares all quotes in a conversation with the messages on the device, which may have been deleted since then. */
  private async refreshQuotes(conversation: Conversation): Promise<void> {
    const { conversationId, messages, pendingQuotedMessage } = conversation;
    const quotedMessages = [pendingQuotedMessage, ...messages.map(({ quotedMessage }) => quotedMessage)];
    const quotedIds = new Set(quotedMessages.flatMap((message) => message?.conversationMessageId ?? []));
    const storedMessages = await Promise.all(
      [...quotedIds].map((id) => this.stored.findMessage(conversationId, id)),
    );
    const currentMessages = storedMessages.filter((message) => message !== undefined);
    if (currentMessages.length) {
      await this.updateQuotes(conversationId, currentMessages);
    }
  }

  async getCustomPracticeJson(customPracticeId: number): Promise<{ sketch?: SketchData }> {
    return this.emptyIfRequestFails(this.socket.request('getCustomPracticeJson', { customPracticeId }));
  }

  async getSessionEntityJson(sessionEntityId: number): Promise<{ session?: SessionData }> {
    return this.emptyIfRequestFails(this.socket.request('getSessionEntityJson', { sessionEntityId }));
  }

  fetchAttachmentData({ contentId }: Attachment, conversation: Conversation): Promise<void> {
    return this.loadFiles(conversation, (attachment) => attachment.contentId === contentId);
  }

  /** Loads the files of a single message, or of all messages that are in memory. */
  fetchAttachmentsData(conversation: Conversation, conversationMessageId?: number): Promise<void> {
    return this.loadFiles(
      conversation,
      (_, message) => !conversationMessageId || message.conversationMessageId === conversationMessageId,
    );
  }

  /** Returns the message with the data of its files. */
  async getMessageAttachments(message: ConversationMessage): Promise<ConversationMessage> {
    const attachments = await Promise.all(
      message.attachments.map(async (attachment) => {
        if (isFileLoaded(attachment)) return attachment;
        const fileContent = await this.loadFileContent(attachment);
        return { ...attachment, ...fileContent };
      }),
    );
    return { ...message, attachments };
  }

  /** Adds the data of an uploaded file to its message. */
  async processAttachmentData(
    objectData: ObjectData,
    sketch?: SketchData,
    session?: SessionData,
  ): Promise<Conversation | undefined> {
    const { conversationId = 0, conversationMessageId, sentLocal } = objectData;
    if (!sketch && !session) return undefined;

    const fileContent = sketch ? { sketchData: sketch } : { sessionData: session };
    const isDocumentUploaded = !sketch;
    const isUploadedFile = (attachment: Attachment) => {
      const isDocument = attachment.contentType === 'SessionEntity';
      return isDocument === isDocumentUploaded && isAttachmentOf(attachment, objectData);
    };
    const isVideo = sketch?.mimeType.includes('video');
    return this.stored.changeMessages(conversationId, (message) => {
      const isMessageOfFile =
        isSameId(message.conversationMessageId, conversationMessageId) ||
        isSameId(message.sentLocal, sentLocal);
      const uploadedFile = isMessageOfFile ? message.attachments.find(isUploadedFile) : undefined;
      if (!uploadedFile) return undefined;

      const attachments = message.attachments.map((attachment) =>
        attachment === uploadedFile ? { ...attachment, ...fileContent } : attachment,
      );
      const otherUploads = message.pendingAttachments?.filter(
        ({ attachmentLocalId }) => attachmentLocalId !== uploadedFile.attachmentLocalId,
      );
      return { ...message, attachments, pendingAttachments: isVideo ? otherUploads : [] };
    });
  }

  /** Loads a single message. Returns undefined if this fails. */
  async wsGetMessage(
    conversation: Conversation,
    conversationMessageId: number,
  ): Promise<Reply<'getConversationMessage'> | undefined> {
    const request = { ...conversationKey(conversation), conversationMessageId };
    try {
      return await this.socket.request('getConversationMessage', request, this.clubOf(conversation));
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;

      if (error.reason === 'refused') {
        this.refusedMessageIds.add(conversationMessageId);
      }
      return undefined;
    }
  }

  /** Adds the quoted messages to the messages that quote them. */
  async fetchQuoted(conversation: Conversation): Promise<void> {
    const messagesWithoutQuote = conversation.messages.filter(isQuoteMissing);
    const quotedIds = new Set(messagesWithoutQuote.map(({ quotedMessageId = -1 }) => quotedMessageId));
    if (!quotedIds.size) return;

    const quotedMessages = await this.loadQuotedMessages(conversation, [...quotedIds]);
    await this.stored.changeMessages(conversation.conversationId, (message) => {
      const { quotedMessageId = -1 } = message;
      if (!isQuoteMissing(message) || !quotedIds.has(quotedMessageId)) return undefined;

      const quotedMessage = quotedMessages.get(quotedMessageId);
      if (quotedMessage) return withQuote(message, quotedMessage);

      // If the server refuses the quoted message, the quote is removed. After any other error, the message is requested
      // again next time.
      const isRefused = this.refusedMessageIds.has(quotedMessageId);
      return isRefused ? { ...message, quotedMessageId: -1 } : undefined;
    });
  }

  private async loadQuotedMessages(
    conversation: Conversation,
    messageIds: number[],
  ): Promise<Map<number, ConversationMessage>> {
    const messagesById = new Map<number, ConversationMessage>();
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
    if (this.refusedMessageIds.has(messageId)) return undefined;

    const message = await this.findOrLoadMessage(conversation, messageId);
    if (!message) return undefined;

    const newPoll = await this.loadPollIfOutdated(message);
    const messageWithPoll = newPoll ? { ...message, poll: newPoll } : message;
    return this.getMessageAttachments(messageWithPoll);
  }

  private async findOrLoadMessage(
    conversation: Conversation,
    messageId: number,
  ): Promise<ConversationMessage | undefined> {
    const storedMessage = await this.stored.findMessage(conversation.conversationId, messageId);
    return storedMessage ?? this.wsGetMessage(conversation, messageId);
  }

  /** Updates quotes when the quoted message is deleted, so that its text disappears from the answers, too. */
  protected async updateQuotes(
    conversationId: number,
    currentMessages: readonly ConversationMessage[],
  ): Promise<void> {
    const messagesById = new Map(currentMessages.map((message) => [message.conversationMessageId, message]));
    const findChangedVersion = (quotedMessage: ConversationMessage | undefined) => {
      const current = quotedMessage && messagesById.get(quotedMessage.conversationMessageId);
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

  private async loadPollIfOutdated(message: ConversationMessage): Promise<PollQuestion | undefined> {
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

  private async replacePolls(
    conversationId: number,
    pollsById: ReadonlyMap<number, PollQuestion>,
  ): Promise<void> {
    await this.stored.changeMessages(conversationId, (message) => {
      const poll = pollsById.get(pollIdOf(message) ?? 0);
      return poll && { ...message, poll: newerPoll(message.poll, poll) };
    });
  }

  /** Loads the data of all attachments for which `isNeeded` returns true, and adds it to their messages. */
  private async loadFiles(
    conversation: Conversation,
    isNeeded: (attachment: Attachment, message: ConversationMessage) => boolean,
  ): Promise<void> {
    const missingFiles = conversation.messages.flatMap((message) =>
      message.attachments.filter((attachment) => !isFileLoaded(attachment) && isNeeded(attachment, message)),
    );
    const contentByFile = new Map<string, FileContent>();
    await Promise.all(
      missingFiles.map(async (attachment) => {
        const content = await this.loadFileContent(attachment, conversation);
        if (content) {
          contentByFile.set(fileKey(attachment), content);
        }
      }),
    );
    if (!contentByFile.size) return;

    const findContent = (attachment: Attachment) =>
      isFileLoaded(attachment) ? undefined : contentByFile.get(fileKey(attachment));
    await this.stored.changeMessages(conversation.conversationId, (message) => {
      if (!message.attachments.some(findContent)) return undefined;

      const attachments = message.attachments.map((attachment) => {
        const content = findContent(attachment);
        return content ? { ...attachment, ...content } : attachment;
      });
      return { ...message, attachments };
    });
  }

  /** Loads the data of a file. If it was already requested, it uses that answer. */
  private loadFileContent(
    attachment: Attachment,
    conversation?: Conversation,
  ): Promise<FileContent | undefined> {
    const key = fileKey(attachment);
    const currentRequest = this.fileRequests.get(key);
    if (currentRequest) return currentRequest;

    const request = this.requestFileContent(attachment, conversation).catch((error) => {
      // Forgets the failed request, so that the next message with this file sends a new one.
      this.fileRequests.delete(key);
      return this.logUnexpectedError(error);
    });
    this.fileRequests.set(key, request);
    return request;
  }

  private async requestFileContent(
    attachment: Attachment,
    conversation: Conversation | undefined,
  ): Promise<FileContent> {
    const { contentId, contentType, conversationMessageId, localId, attachmentLocalId } = attachment;
    const conversationId = conversation?.conversationId;
    const objectData = { conversationId, conversationMessageId, contentId, localId, attachmentLocalId };
    const options = conversation && this.clubOf(conversation);
    if (contentType === 'SessionEntity') {
      const request = { sessionEntityId: contentId, objectData };
      const { session } = await this.socket.request('getSessionEntityJson', request, options);
      return { sessionData: session };
    }
    const request = { customPracticeId: contentId, objectData };
    const { sketch } = await this.socket.request('getCustomPracticeJson', request, options);
    return { sketchData: sketch };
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

/** Whether two ids are the same. Ids that aren't known yet are missing, 0 or -1. */
const isSameId = (id = 0, otherId = 0) => id > 0 && id === otherId;

const isFileLoaded = ({ sketchData, sessionData }: Attachment) => !!sketchData || !!sessionData;

/** Whether the server's data about a file belongs to this attachment. New files are recognised by their local ids. */
function isAttachmentOf(attachment: Attachment, file: ObjectData): boolean {
  const hasSameContent = isSameId(attachment.contentId, file.contentId);
  const hasSameLocalId =
    isSameId(attachment.attachmentLocalId, file.attachmentLocalId) ||
    isSameId(attachment.attachmentLocalId, file.localId) ||
    isSameId(attachment.localId, file.localId);
  return hasSameContent || hasSameLocalId;
}

const isQuoteMissing = ({ quotedMessageId = -1, quotedMessage }: ConversationMessage) =>
  quotedMessageId > 0 && !quotedMessage;

function withQuote(message: ConversationMessage, quotedMessage: ConversationMessage): ConversationMessage {
  const isQuotedFrom = message.conversationMessageId;
  return { ...message, quotedMessage: { ...quotedMessage, quotedMessage: undefined, isQuotedFrom } };
}
