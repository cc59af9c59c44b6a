import type { ObjectData, SessionData } from './chats';
import type { CustomPractice, SessionEntity } from './club-folders';

/** What the server prepared for a file before it is sent to the media storage. */
export interface SetUpResult {
  /** The directory that the file goes into. */
  awsDirectoryKey: string;
  fullKey: string;
  /** The record of a document. */
  session?: SessionEntity;
  /** The record of a picture or a video. */
  sketch?: CustomPractice;
  objectData: ObjectData;
}

/** How one file is announced. */
export interface FileSetUp {
  localId: number;
  fileSize: number;
  fileName: string;
  mimeType: string;
  fileType: string;
  keepAudio: true;
  /** It goes into a folder of the club's documents. */
  isClubDocs: boolean;
  sportCodeId: number | null;
  userProfileId: -1;
  tempTitle: '';
  objectData: ObjectData;
}

/** A finished upload, as it is attached to a folder. */
export interface FolderAttachment {
  contentType: 'SessionEntity';
  sessionData: Required<Pick<SessionData, 'sessionEntityId' | 'fullKey' | 'resourceLocation'>>;
}

type Sketched = { reply: { sketch: CustomPractice; objectData: ObjectData } };

/** From a file that somebody picked to a document, picture or video that the server knows. */
export interface AttachmentMethods {
  setupSessionUpload: { request: FileSetUp; reply: SetUpResult };
  setUpAwsSketch: { request: FileSetUp; reply: SetUpResult };
  /** A picture or video has arrived. */
  sketchSaveExternalFilePath: {
    request: Pick<
      CustomPractice,
      'externalFilePath' | 'mimeType' | 'customPracticeId' | 'sessionFolderId' | 'title'
    > & {
      userProfileId: -1;
      privateContent: true;
      clientSideTranscode: false;
      makeThumbs: true;
      objectData: ObjectData;
    };
  } & Sketched;
  lambdaResizeImages: {
    request: Pick<CustomPractice, 'externalFilePath' | 'customPracticeId'> & {
      makeAx2: true;
      objectData: ObjectData;
    };
  } & Sketched;
  sketchTranscode: {
    request: Pick<CustomPractice, 'externalFilePath' | 'customPracticeId'> & {
      keepAudio: true;
      overwriteExisting: false;
      removeWatermark: true;
      mobileFirst: true;
      objectData: ObjectData;
    };
  } & Sketched;
  /** A video can be played. */
  transcodeComplete: { push: { sketch: CustomPractice } };
  /** Puts documents that have arrived into their folder. */
  folderAttachments: {
    request: { attachments: FolderAttachment[]; makePdfThumbs: true; sessionFolderId: number };
    reply: object;
  };
  /** The same for a document of an e-mail, which lies in no folder. */
  sessionSave: {
    request: FolderAttachment['sessionData'] & { makePdfThumbs: false; sessionFolderId?: number };
    reply: { session: SessionEntity };
  };
}
