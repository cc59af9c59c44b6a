import type { ObjectData, SessionData } from './chats';
import type { CustomPractice, SessionEntity } from './club-folders';

/** What the server has prepared for a file before its upload. */
export interface SetUpResult {
  /** The directory for the file in the media storage. */
  awsDirectoryKey: string;
  fullKey: string;
  /** Only for a document. */
  session?: SessionEntity;
  /** Only for a picture or video. */
  sketch?: CustomPractice;
  objectData: ObjectData;
}

/** Tells the server about a file before its upload. */
export interface FileSetUp {
  localId: number;
  fileSize: number;
  fileName: string;
  mimeType: string;
  fileType: string;
  keepAudio: true;
  /** Whether the file belongs in a folder of the club's documents. */
  isClubDocs: boolean;
  sportCodeId: number | null;
  userProfileId: -1;
  tempTitle: '';
  objectData: ObjectData;
}

/** An uploaded file that is added to a folder. */
export interface FolderAttachment {
  contentType: 'SessionEntity';
  sessionData: Required<Pick<SessionData, 'sessionEntityId' | 'fullKey' | 'resourceLocation'>>;
}

type Sketched = { reply: { sketch: CustomPractice; objectData: ObjectData } };

/** The requests that turn a file from the device into a document, picture or video on the server. */
export interface AttachmentMethods {
  setupSessionUpload: { request: FileSetUp; reply: SetUpResult };
  setUpAwsSketch: { request: FileSetUp; reply: SetUpResult };
  /** Sent after the upload of a picture or video. */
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
  /** Tells the app that a video is ready to play. */
  transcodeComplete: { push: { sketch: CustomPractice } };
  /** Puts uploaded documents into their folder. */
  folderAttachments: {
    request: { attachments: FolderAttachment[]; makePdfThumbs: true; sessionFolderId: number };
    reply: object;
  };
  /** Saves an uploaded document of an email, which doesn't need a folder. */
  sessionSave: {
    request: FolderAttachment['sessionData'] & { makePdfThumbs: false; sessionFolderId?: number };
    reply: { session: SessionEntity };
  };
}
