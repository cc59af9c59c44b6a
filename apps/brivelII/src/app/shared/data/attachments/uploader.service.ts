import { inject, Injectable } from '@angular/core';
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

const mostIds = 214_748_364;

/** Sends the server requests about files, before and after their upload to the media storage. */
@Injectable({ providedIn: 'root' })
export class UploaderService {
  private readonly language = inject(LanguageService);
  private readonly wss = inject(WebsocketService);

  /** Emits photos and videos when the server has processed them, with the data of their upload. */
  readonly ready = new Subject<{ objectData: ObjectData; sketch: CustomPractice }>();

  widgetFileToAttachment({
    id,
    name,
    type,
    data,
  }: Omit<PickedFile, 'brivelAttachment'>): PendingAttachmentRecord {
    const attachmentLocalId = Math.floor(Math.random() * mostIds);
    return {
      attachmentLocalId,
      localId: attachmentLocalId,
      widgetFileId: id,
      fileName: name,
      title: name,
      fileSize: data.size,
      mimeType: type,
    };
  }

  /** Asks the server to create a record for the file and to choose its path. */
  async setupAWSObj(
    attachment: PendingAttachmentRecord,
    sendData?: SendData,
    folderId?: number,
    club?: string,
  ): Promise<SetUpResult> {
    const { attachmentLocalId, widgetFileId, fileSize, fileName, mimeType, conversationMessageId } =
      attachment;
    const isBroadcast = folderId === BROADCAST_CHAT_ID;
    const sessionFolderId = isBroadcast ? undefined : folderId;
    const isDocument = namesDocument(mimeType);
    try {
      const request: Request<'setUpAwsSketch'> = {
        localId: attachmentLocalId,
        fileSize,
        fileName,
        mimeType,
        fileType: mimeType,
        keepAudio: true,
        isClubDocs: !!sessionFolderId,
        sportCodeId: isDocument ? null : -1,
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
      return await this.wss.request(isDocument ? 'setupSessionUpload' : 'setUpAwsSketch', request, { club });
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      console.warn('Error setting up this attachment.', error.message);
      const text = this.language.text('attachments.setUpFailed');
      throw new RequestError(text, error.reason, undefined, error.serverMessage);
    }
  }

  /** Returns the attachment with the record that the server has created for it. */
  prepUploadToS3(
    { awsDirectoryKey, fullKey, session, sketch }: SetUpResult,
    attachment: PendingAttachmentRecord,
  ): PendingAttachmentRecord & Attachment {
    const awsData = { awsDirectoryKey, fullKey };
    if (session) {
      const { sessionEntityId: contentId } = session;
      return { ...attachment, awsData, contentType: 'SessionEntity', contentId, contentData: session };
    }
    if (!sketch) throw new Error('Weird upload type...');
    const { customPracticeId } = sketch;
    return {
      ...attachment,
      awsData,
      contentType: 'CustomPractice',
      contentId: customPracticeId,
      customPracticeId,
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
      title: titleOf(sketch.title, data.name),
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
    const saved = this.wss.request('sketchSaveExternalFilePath', request, { club });
    // Photos are announced later, when the server has resized them.
    return mimeType.includes('video') ? this.announce(saved) : saved;
  }

  resizeImages(mimeType: string, result: SetUpResult, club?: string): Promise<Reply<'lambdaResizeImages'>> {
    const { externalFilePath, customPracticeId } = sketchOf(mimeType, result);
    if (!mimeType.includes('image')) throw new Error(`Trying to lambdaResizeImages mimeType ${mimeType}`);
    const objectData = about(result.objectData, customPracticeId, true);
    const request = { customPracticeId, externalFilePath, makeAx2: true, objectData } as const;
    return this.announce(this.wss.request('lambdaResizeImages', request, { club }));
  }

  transcodeVideo(mimeType: string, result: SetUpResult, club?: string): Promise<Reply<'sketchTranscode'>> {
    const { externalFilePath, customPracticeId } = sketchOf(mimeType, result);
    if (!mimeType.includes('video')) throw new Error(`Trying to Transcode mimeType ${mimeType}`);
    const request = {
      externalFilePath,
      customPracticeId,
      keepAudio: true,
      overwriteExisting: false,
      removeWatermark: true,
      mobileFirst: true,
      objectData: about(result.objectData, customPracticeId),
    } as const;
    return this.wss.request('sketchTranscode', request, { club });
  }

  /** Adds an uploaded document to its folder. */
  async finalizeSession({ setUpResult, club }: PickedFile): Promise<void> {
    if (!setUpResult?.session) return;

    const sessionData = storedSession(setUpResult);
    const { sessionFolderId } = setUpResult.session;
    const attachment: FolderAttachment = { contentType: 'SessionEntity', sessionData };
    const request: Request<'folderAttachments'> = {
      attachments: [attachment],
      makePdfThumbs: true,
      sessionFolderId,
    };
    await this.wss.request('folderAttachments', request, { club });
  }

  /** Saves an uploaded document of an email. */
  async finalizeEmailSession({ setUpResult, club }: PickedFile): Promise<void> {
    if (!setUpResult?.session?.externalFilePath) return;
    const { sessionFolderId } = setUpResult.session;
    const sessionData = storedSession(setUpResult);
    const request = { ...sessionData, makePdfThumbs: false, sessionFolderId } as const;
    await this.wss.request('sessionSave', request, { club });
  }

  /** Decodes Base64, which may begin like a data URL. */
  base64toBlob(text: string, contentType = '', sliceSize = 512): Blob {
    const characters = atob(text.replace(/^.*?base64,/s, '').replace(/\s/g, ''));
    const slices: Uint8Array<ArrayBuffer>[] = [];
    for (let start = 0; start < characters.length; start += sliceSize) {
      slices.push(Uint8Array.from(characters.slice(start, start + sliceSize), (sign) => sign.charCodeAt(0)));
    }
    return new Blob(slices, { type: contentType });
  }

  private async announce<Answer extends Reply<'lambdaResizeImages'>>(made: Promise<Answer>): Promise<Answer> {
    const answer = await made;
    this.ready.next(answer);
    return answer;
  }
}

/** Whether the file is neither a photo nor a video. A file without a type doesn't count as a document. */
export function namesDocument(mimeType: string): boolean {
  return !!mimeType && !/video|image/i.test(mimeType);
}

/** The title for a new record. If the record's title is a path, only its file extension is used. */
function titleOf(recordTitle: string, name: string | undefined): string {
  if (!recordTitle.includes('/')) return name || 'Autosave';
  const last = recordTitle.slice(recordTitle.lastIndexOf('/') + 1);
  return `upload${last.slice(Math.max(0, last.lastIndexOf('.')))}`;
}

function sketchOf(mimeType: string, { sketch }: SetUpResult) {
  if (!sketch || !mimeType) throw new Error('missing required data for resizeAssets');
  return sketch;
}

function about(objectData: ObjectData, contentId: number, named = false): ObjectData {
  const localId = objectData.tempAttachId || objectData.localId;
  return { ...objectData, contentId, ...(named && { localId }) };
}

function storedSession({ awsDirectoryKey, session }: SetUpResult): FolderAttachment['sessionData'] {
  if (!awsDirectoryKey || !session) throw new Error('Missing needed data in finalizeSession');
  const key = `standard${session.externalFilePath}`;
  return { sessionEntityId: session.sessionEntityId, fullKey: key, resourceLocation: key };
}
