/** A folder of a club's documents. */
export interface SessionFolder {
  sessionFolderId: number;
  /** 0 for the club's own top folder, which is named "club home". */
  parentSessionFolderId: number;
  folderName: string;
  /** The teams and groups that it is locked to; empty for a folder that every member may open. */
  contactLabelIds: number[];
  isEncrypted: boolean;
  /** Account id of who made it. */
  authorId: number;
  description: string;
  icon: string;
  live: boolean;
  /** -1 on the free pack's place in the list. */
  boughtCount: number;
  pricingTier: number;
  receivedFrom: object | null;
  sharedFolder: boolean;
  shareSubFolders: boolean;
  sharedUsers: unknown[];
  subFolders: unknown[];
  conversationId?: number;
  currentClubName?: string;
}

/** A document. Keys of the bucket lie under the address of the club's files. */
export interface SessionEntity {
  sessionEntityId: number;
  sessionFolderId: number;
  title: string;
  /** Key of the stored file. */
  resourceLocation?: string;
  /** Key of the file as a PDF, which is better for reading. */
  pdfUrl?: string;
  /** Where the upload was stored. */
  externalFilePath?: string;
  /** "dd/mm/yyyy" */
  madeDate?: string;
  /** Begins as "dd/mm/yyyy". */
  created?: string;
  authorId: number;
  longStory?: string;
}

/** A picture or a video. */
export interface CustomPractice {
  customPracticeId: number;
  sessionFolderId: number;
  title: string;
  mimeType: string;
  /** Where it is stored; empty until the upload has completed. */
  externalFilePath: string;
  /** Path of its picture on the media host. */
  imageSource: string;
  /** "dd/mm/yyyy" */
  madeDate?: string;
  /** Begins as "dd/mm/yyyy". */
  created?: string;
  authorId: number;
}

export interface FolderContents {
  folders: SessionFolder[];
  sessions: SessionEntity[];
  media: CustomPractice[];
}

/** Names a document, or a picture or video. */
export type FolderFileKey = Pick<SessionEntity, 'sessionEntityId'> | Pick<CustomPractice, 'customPracticeId'>;

type FolderKey = Pick<SessionFolder, 'sessionFolderId'>;

/** The server refuses what the person may not open or change: see `opensTo`. */
export interface ClubFoldersMethods {
  /** 0 asks for the club's top folder, here and in the next one. */
  getFolder: { request: FolderKey; reply: FolderKey & { docs: FolderContents } };
  /** Of another club's folder only that club's id comes, and nothing at all when there is no such folder. */
  findFolder: { request: FolderKey; reply: { folder?: SessionFolder; expectedDravoVoucherId?: number } };
  addFolder: {
    request: Pick<SessionFolder, 'parentSessionFolderId' | 'folderName'>;
    reply: { folder: SessionFolder };
  };
  /** Renames, moves or locks it: fields that are left out stay as they are. */
  updateFolder: {
    request: FolderKey &
      Partial<Pick<SessionFolder, 'parentSessionFolderId' | 'folderName' | 'contactLabelIds'>> & {
        /** Who could open it, as the person saw it: what others changed of that since stays. */
        before?: Pick<SessionFolder, 'contactLabelIds'>;
      };
    reply: { folder: SessionFolder };
  };
  /** Only an empty folder goes; else the reply names what is still in it. */
  deleteFolder: {
    request: FolderKey;
    reply: { success?: true; sessionEntityId?: number; subFolderIds?: number[] };
  };
  moveFolderFile: { request: FolderFileKey & FolderKey; reply: { moved: true } };
  deleteFolderFile: { request: FolderFileKey; reply: { deleted: true } };
}
