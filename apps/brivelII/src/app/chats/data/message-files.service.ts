/*
 * Fills in the content of attachments, which is either a sketch or a session. Content comes in two
 * ways: `loadFiles` asks the server for what is missing, and `processAttachmentData` takes the
 * result of an upload. Both write it with `changeMessages`, whose callback returns a new message,
 * or undefined if there is nothing to change. `getMessageAttachments` returns a filled copy
 * instead and stores nothing. These loads share one promise per file key, while the two public
 * methods that take a bare id ask the server directly.
 */
import { inject, Service } from '@angular/core';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { UploaderService } from '@app/shared/data/attachments/uploader.service';
import type {
  Attachment,
  Conversation,
  ConversationMessage,
  ObjectData,
  SessionData,
  SketchData,
} from '@common/wire/chats';
import { filter } from 'rxjs';
import { logUnexpectedError, runInBackground } from './chat-requests';
import { ChatUtilsService } from './chat-utils.service';
import { fileKey } from './message-view';
import { StoredConversationsService } from './stored-conversations.service';

/**
 * The keys are named like the fields of an attachment, so a value can be spread straight into one.
 */
type FileContent = { sketchData: SketchData } | { sessionData: SessionData };

/** Loads the files of messages. */
@Service()
export class MessageFilesService {
  private readonly stored = inject(StoredConversationsService);
  private readonly utils = inject(ChatUtilsService);
  private readonly socket = inject(WebsocketService);

  /** The requests for files, so that each file is loaded only once, even if several messages contain it. */
  private readonly fileRequests = new Map<string, Promise<FileContent | undefined>>();

  constructor() {
    // Files that are uploaded to a folder don't belong to a message.
    inject(UploaderService)
      .processedMedia.pipe(filter(({ objectData }) => !objectData.sessionFolderId))
      .subscribe(({ objectData, sketch }) => runInBackground(this.processAttachmentData(objectData, sketch)));
  }

  /**
   * Matches by `contentId` alone, so a photo and a document that share an id are both loaded if
   * they are missing.
   */
  fetchAttachmentData({ contentId }: Attachment, conversation: Conversation): Promise<void> {
    return this.loadFiles(conversation, (attachment) => attachment.contentId === contentId);
  }

  /** Loads the files of a single message, or of all messages that are in memory. */
  fetchAttachmentsData(conversation: Conversation, conversationMessageId?: number): Promise<void> {
    // A missing id or 0 selects every message, so the id 0 of an unsent message doesn't narrow the
    // choice to that message.
    return this.loadFiles(
      conversation,
      (_, message) => !conversationMessageId || message.conversationMessageId === conversationMessageId,
    );
  }

  /** Loads the data of all attachments for which `isNeeded` returns true, and adds it to their messages. */
  private async loadFiles(
    conversation: Conversation,
    isNeeded: (attachment: Attachment, message: ConversationMessage) => boolean,
  ): Promise<void> {
    const missingFiles = conversation.messages.flatMap((message) =>
      message.attachments.filter((attachment) => !isFileLoaded(attachment) && isNeeded(attachment, message)),
    );
    // Keyed by file and not by message, so one answer fills every attachment that shows the same
    // file.
    const contentByFile = new Map<string, FileContent>();
    await Promise.all(
      missingFiles.map(async (attachment) => {
        const content = await this.loadFileContent(attachment, conversation);
        // A file without content stays out of the map, and the others are still stored.
        if (content) {
          contentByFile.set(fileKey(attachment), content);
        }
      }),
    );
    if (!contentByFile.size) return;

    // Checks again whether the file is loaded, because the stored message may have received its
    // content while the requests were running. That content isn't overwritten.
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

  /** Returns the message with the data of its files. */
  async getMessageAttachments(message: ConversationMessage): Promise<ConversationMessage> {
    const attachments = await Promise.all(
      message.attachments.map(async (attachment) => {
        if (isFileLoaded(attachment)) return attachment;
        // No conversation is passed, so a new request carries neither a conversation id nor
        // options. If there is no content, spreading undefined adds nothing and the attachment
        // stays as it was.
        const fileContent = await this.loadFileContent(attachment);
        return { ...attachment, ...fileContent };
      }),
    );
    return { ...message, attachments };
  }

  /** Loads the data of a file. If it was already requested, it uses that answer. */
  private loadFileContent(
    attachment: Attachment,
    conversation?: Conversation,
  ): Promise<FileContent | undefined> {
    // Successful requests stay in the map, so a finished one answers later calls at once. The
    // first caller decides whether the request is sent with a conversation.
    const key = fileKey(attachment);
    const currentRequest = this.fileRequests.get(key);
    if (currentRequest) return currentRequest;

    // The catch handler runs asynchronously, so its delete comes after the `set` below even if the
    // request fails at once. Otherwise the failed promise would stay in the map and block another
    // attempt.
    const request = this.requestFileContent(attachment, conversation).catch((error) => {
      // Forgets the failed request, so that the next message with this file sends a new one.
      this.fileRequests.delete(key);
      return logUnexpectedError(error);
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
    const options = conversation && this.utils.clubOf(conversation);
    // Only 'SessionEntity' is requested as a session. Any other content type is requested as a
    // custom practice.
    if (contentType === 'SessionEntity') {
      const request = { sessionEntityId: contentId, objectData };
      const { session } = await this.socket.request('getSessionEntityJson', request, options);
      return { sessionData: session };
    }
    const request = { customPracticeId: contentId, objectData };
    const { sketch } = await this.socket.request('getCustomPracticeJson', request, options);
    return { sketchData: sketch };
  }

  /** Adds the data of an uploaded file to its message. */
  async processAttachmentData(
    objectData: ObjectData,
    sketch?: SketchData,
    session?: SessionData,
  ): Promise<Conversation | undefined> {
    const { conversationId = 0, conversationMessageId, sentLocal } = objectData;
    if (!sketch && !session) return undefined;

    // If both a sketch and a session are given, the sketch wins and the session is ignored.
    const fileContent = sketch ? { sketchData: sketch } : { sessionData: session };
    const isDocumentUploaded = !sketch;
    // The kind is compared as well as the ids, because a document and a photo can have the same
    // number. An attachment without a content type counts as a sketch.
    const isUploadedFile = (attachment: Attachment) => {
      const isDocument = attachment.contentType === 'SessionEntity';
      return isDocument === isDocumentUploaded && isAttachmentOf(attachment, objectData);
    };
    const isVideo = sketch?.mimeType.includes('video');
    return this.stored.changeMessages(conversationId, (message) => {
      // A message that has no server id yet is found by its local time. `isSameId` rejects missing
      // ids, so two messages without an id don't match each other.
      const isMessageOfFile =
        isSameId(message.conversationMessageId, conversationMessageId) ||
        isSameId(message.sentLocal, sentLocal);
      const uploadedFile = isMessageOfFile ? message.attachments.find(isUploadedFile) : undefined;
      if (!uploadedFile) return undefined;

      // Compares the objects and not their ids, so exactly one attachment is replaced even if
      // another has the same ids.
      const attachments = message.attachments.map((attachment) =>
        attachment === uploadedFile ? { ...attachment, ...fileContent } : attachment,
      );
      const otherUploads = message.pendingAttachments?.filter(
        ({ attachmentLocalId }) => attachmentLocalId !== uploadedFile.attachmentLocalId,
      );
      // A video removes only its own entry: if 41 and 42 are pending and video 42 is done, 41
      // stays. Any other file empties the whole list.
      return { ...message, attachments, pendingAttachments: isVideo ? otherUploads : [] };
    });
  }

  async getCustomPracticeJson(customPracticeId: number): Promise<{ sketch?: SketchData }> {
    return this.emptyIfRequestFails(this.socket.request('getCustomPracticeJson', { customPracticeId }));
  }

  async getSessionEntityJson(sessionEntityId: number): Promise<{ session?: SessionData }> {
    return this.emptyIfRequestFails(this.socket.request('getSessionEntityJson', { sessionEntityId }));
  }

  /**
   * Turns a `RequestError` into an empty object, so callers see a missing `sketch` or `session`.
   * Other errors are passed on.
   */
  private async emptyIfRequestFails<T extends object>(request: Promise<T>): Promise<Partial<T>> {
    try {
      // The await is needed here: without it, a rejected promise would leave the method without
      // reaching the catch block.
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
  // The file's `localId` is compared with both local ids of the attachment. An attachment with
  // `contentId` 0 and `attachmentLocalId` 42 therefore matches a file whose `localId` is 42.
  const hasSameLocalId =
    isSameId(attachment.attachmentLocalId, file.attachmentLocalId) ||
    isSameId(attachment.attachmentLocalId, file.localId) ||
    isSameId(attachment.localId, file.localId);
  return hasSameContent || hasSameLocalId;
}
