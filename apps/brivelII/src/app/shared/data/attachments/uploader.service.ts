import { inject, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { FolderAttachment, SetUpResult } from '@common/wire/attachments';
import { BROADCAST_CHAT_ID, type Attachment, type ObjectData } from '@common/wire/chats';
import type { CustomPractice } from '@common/wire/club-folders';
import type { Reply, Request } from '@common/wire/wire';
import { Subject } from 'rxjs';

/** A file that somebody has selected, with the state of its upload. */
export interface PickedFile {
  /** A random id. It is new each time the same file is selected. */
  id: string;
  name: string;
  /** The MIME type. */
  type: string;
  data: Blob & { name?: string };
  /**
   * The club in which the file was selected. The file is uploaded there, even if the person opens another club in the
   * meantime.
   */
  club?: string;
  brivelAttachment: PendingAttachmentRecord;
  setUpResult?: SetUpResult;
  isPost?: boolean;
  isFolderUpload?: boolean;
}

/** An attachment that may not exist on the server yet. */
export type PendingAttachmentRecord = Partial<Attachment> &
  Required<Pick<Attachment, 'attachmentLocalId' | 'fileName' | 'fileSize' | 'mimeType' | 'widgetFileId'>>;

export interface SendData {
  conversationId?: number;
  currentClubName?: string;
  sentLocal?: number;
}

const MAX_LOCAL_ID = 214_748_364;

/** Asks the server to create, save and convert the records of uploaded files. */
@Service()
export class UploaderService {
  private readonly language = inject(LanguageService);
  private readonly socket = inject(WebsocketService);

  /** Emits photos and videos when the server has processed them, with the data of their upload. */
  readonly processedMedia = new Subject<{ objectData: ObjectData; sketch: CustomPractice }>();

  widgetFileToAttachment(file: Omit<PickedFile, 'brivelAttachment'>): PendingAttachmentRecord {
    const attachmentLocalId = Math.floor(Math.random() * MAX_LOCAL_ID);
    return {
      attachmentLocalId,
      localId: attachmentLocalId,
      widgetFileId: file.id,
      fileName: file.name,
      title: file.name,
      fileSize: file.data.size,
      mimeType: file.type,
    };
  }

  /** Asks the server to create a record for the file and to choose its path. */
  async setupAWSObj(
    attachment: PendingAttachmentRecord,
    sendData?: SendData,
    folderId?: number,
    club?: string,
  ): Promise<SetUpResult> {
    const method = isDocumentType(attachment.mimeType) ? 'setupSessionUpload' : 'setUpAwsSketch';
    const request = createSetUpRequest(attachment, sendData, folderId);
    try {
      return await this.socket.request(method, request, { club });
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      console.warn('Error setting up this attachment.', error.message);
      const message = this.language.text('attachments.setUpFailed');
      throw new RequestError(message, error.reason, undefined, error.serverMessage);
    }
  }

  /** Returns the attachment with the record that the server has created for it. */
  prepUploadToS3(
    { awsDirectoryKey, fullKey, session, sketch }: SetUpResult,
    attachment: PendingAttachmentRecord,
  ): PendingAttachmentRecord & Attachment {
    const awsData = { awsDirectoryKey, fullKey };
    if (session) {
      return {
        ...attachment,
        awsData,
        contentType: 'SessionEntity',
        contentId: session.sessionEntityId,
        contentData: session,
      };
    }
    if (!sketch) throw new Error('Weird upload type...');
    return {
      ...attachment,
      awsData,
      contentType: 'CustomPractice',
      contentId: sketch.customPracticeId,
      customPracticeId: sketch.customPracticeId,
      contentData: sketch,
    };
  }

  /** Saves a photo or video after its upload to the media storage. */
  saveAndProcessSketch(file: PickedFile): Promise<Reply<'sketchSaveExternalFilePath'>> {
    const { setUpResult, brivelAttachment, data, isPost, isFolderUpload, club } = file;
    const { sketch, objectData } = setUpResult ?? {};
    if (!sketch) throw new Error('Missing needed data in saveAndProcessSketch');

    const { customPracticeId, mimeType, sessionFolderId } = sketch;
    const { attachmentLocalId, conversationMessageId } = brivelAttachment;
    const request: Request<'sketchSaveExternalFilePath'> = {
      externalFilePath: file.name,
      mimeType,
      customPracticeId,
      sessionFolderId,
      userProfileId: -1,
      privateContent: true,
      clientSideTranscode: false,
      makeThumbs: true,
      title: titleForRecord(sketch.title, data.name),
      objectData: {
        conversationId: objectData?.conversationId,
        conversationMessageId,
        sessionFolderId,
        sentLocal: objectData?.sentLocal,
        attachmentLocalId,
        isPost,
        isFolderUpload,
      },
    };
    const saved = this.socket.request('sketchSaveExternalFilePath', request, { club });
    // For photos, `processedMedia` emits later, when the server has resized them.
    return mimeType.includes('video') ? this.emitProcessedMedia(saved) : saved;
  }

  resizeImages(
    mimeType: string,
    setUpResult: SetUpResult,
    club?: string,
  ): Promise<Reply<'lambdaResizeImages'>> {
    const { externalFilePath, customPracticeId } = requireSketch(mimeType, setUpResult);
    if (!mimeType.includes('image')) throw new Error(`Trying to lambdaResizeImages mimeType ${mimeType}`);

    const { objectData } = setUpResult;
    const localId = objectData.tempAttachId || objectData.localId;
    const request = {
      customPracticeId,
      externalFilePath,
      makeAx2: true,
      objectData: { ...objectData, contentId: customPracticeId, localId },
    } as const;
    return this.emitProcessedMedia(this.socket.request('lambdaResizeImages', request, { club }));
  }

  transcodeVideo(
    mimeType: string,
    setUpResult: SetUpResult,
    club?: string,
  ): Promise<Reply<'sketchTranscode'>> {
    const { externalFilePath, customPracticeId } = requireSketch(mimeType, setUpResult);
    if (!mimeType.includes('video')) throw new Error(`Trying to Transcode mimeType ${mimeType}`);

    const request = {
      externalFilePath,
      customPracticeId,
      keepAudio: true,
      overwriteExisting: false,
      removeWatermark: true,
      mobileFirst: true,
      objectData: { ...setUpResult.objectData, contentId: customPracticeId },
    } as const;
    return this.socket.request('sketchTranscode', request, { club });
  }

  /** Adds an uploaded document to its folder. */
  async finalizeSession({ setUpResult, club }: PickedFile): Promise<void> {
    if (!setUpResult?.session) return;

    const sessionData = sessionDataForSaving(setUpResult);
    const { sessionFolderId } = setUpResult.session;
    const attachment: FolderAttachment = { contentType: 'SessionEntity', sessionData };
    const request: Request<'folderAttachments'> = {
      attachments: [attachment],
      makePdfThumbs: true,
      sessionFolderId,
    };
    await this.socket.request('folderAttachments', request, { club });
  }

  /** Saves an uploaded document of an email. */
  async finalizeEmailSession({ setUpResult, club }: PickedFile): Promise<void> {
    if (!setUpResult?.session?.externalFilePath) return;
    const { sessionFolderId } = setUpResult.session;
    const sessionData = sessionDataForSaving(setUpResult);
    const request = { ...sessionData, makePdfThumbs: false, sessionFolderId } as const;
    await this.socket.request('sessionSave', request, { club });
  }

  /** Decodes Base64, which may begin like a data URL. */
  base64toBlob(text: string, contentType = '', sliceSize = 512): Blob {
    const base64 = text.replace(/^.*?base64,/s, '').replace(/\s/g, '');
    const characters = atob(base64);
    const slices: Uint8Array<ArrayBuffer>[] = [];
    for (let start = 0; start < characters.length; start += sliceSize) {
      const slice = characters.slice(start, start + sliceSize);
      slices.push(Uint8Array.from(slice, (character) => character.charCodeAt(0)));
    }
    return new Blob(slices, { type: contentType });
  }

  private async emitProcessedMedia<Answer extends Reply<'lambdaResizeImages'>>(
    request: Promise<Answer>,
  ): Promise<Answer> {
    const answer = await request;
    this.processedMedia.next(answer);
    return answer;
  }
}

/** Whether the file is neither a photo nor a video. A file without a type doesn't count as a document. */
export function isDocumentType(mimeType: string): boolean {
  return !!mimeType && !/video|image/i.test(mimeType);
}

/** The title for a new record. If the record's title is a path, only its file extension is used. */
function titleForRecord(recordTitle: string, fileName: string | undefined): string {
  const isPath = recordTitle.includes('/');
  if (!isPath) return fileName || 'Autosave';

  const lastPart = recordTitle.slice(recordTitle.lastIndexOf('/') + 1);
  const extensionStart = Math.max(0, lastPart.lastIndexOf('.'));
  return `upload${lastPart.slice(extensionStart)}`;
}

function requireSketch(mimeType: string, { sketch }: SetUpResult) {
  if (!sketch || !mimeType) throw new Error('missing required data for resizeAssets');
  return sketch;
}

function createSetUpRequest(
  attachment: PendingAttachmentRecord,
  sendData: SendData | undefined,
  folderId: number | undefined,
): Request<'setUpAwsSketch'> {
  const { attachmentLocalId, widgetFileId, fileSize, fileName, mimeType, conversationMessageId } = attachment;
  const isBroadcast = folderId === BROADCAST_CHAT_ID;
  const sessionFolderId = isBroadcast ? undefined : folderId;
  return {
    localId: attachmentLocalId,
    fileSize,
    fileName,
    mimeType,
    fileType: mimeType,
    keepAudio: true,
    isClubDocs: !!sessionFolderId,
    sportCodeId: isDocumentType(mimeType) ? null : -1,
    userProfileId: -1,
    tempTitle: '',
    objectData: {
      conversationId: isBroadcast ? BROADCAST_CHAT_ID : sendData?.conversationId,
      currentClubName: sendData?.currentClubName,
      sessionFolderId,
      conversationMessageId,
      sentLocal: sendData?.sentLocal,
      attachmentLocalId,
      widgetFileId,
    },
  };
}

function sessionDataForSaving({ awsDirectoryKey, session }: SetUpResult): FolderAttachment['sessionData'] {
  if (!awsDirectoryKey || !session) throw new Error('Missing needed data in finalizeSession');
  const key = `standard${session.externalFilePath}`;
  return { sessionEntityId: session.sessionEntityId, fullKey: key, resourceLocation: key };
}
