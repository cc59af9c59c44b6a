/** A folder with documents of a club. */
export interface SessionFolder {
  sessionFolderId: number;
  /** 0 for the club's top folder, which is called "club home". */
  parentSessionFolderId: number;
  folderName: string;
  /** The teams and groups that can open the folder. If this is empty, every member can. */
  contactLabelIds: number[];
  isEncrypted: boolean;
  /** The account id of the person who created the folder. */
  authorId: number;
  description: string;
  icon: string;
  live: boolean;
  /** -1 for the entry of the free pack. */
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

/** A document. The keys of its files belong to the address `Environment.clubFiles`. */
export interface SessionEntity {
  sessionEntityId: number;
  sessionFolderId: number;
  title: string;
  /** The key of the stored file. */
  resourceLocation?: string;
  /** The key of a PDF version, which is easier to read. */
  pdfUrl?: string;
  /** The path of the uploaded file. */
  externalFilePath?: string;
  /** "dd/mm/yyyy" */
  madeDate?: string;
  /** Begins with a date such as "dd/mm/yyyy". */
  created?: string;
  authorId: number;
  longStory?: string;
}

/** A picture or video. */
export interface CustomPractice {
  customPracticeId: number;
  sessionFolderId: number;
  title: string;
  mimeType: string;
  /** The path of the stored file. Empty until the upload has finished. */
  externalFilePath: string;
  /** The path of a preview picture on the media host. */
  imageSource: string;
  /** "dd/mm/yyyy" */
  madeDate?: string;
  /** Begins with a date such as "dd/mm/yyyy". */
  created?: string;
  authorId: number;
}

export interface FolderContents {
  folders: SessionFolder[];
  sessions: SessionEntity[];
  media: CustomPractice[];
}

/** Identifies a document, or a picture or video. */
export type FolderFileKey = Pick<SessionEntity, 'sessionEntityId'> | Pick<CustomPractice, 'customPracticeId'>;

type FolderKey = Pick<SessionFolder, 'sessionFolderId'>;

/** The server refuses requests for folders that the person may not open or change: see `isFolderOpenTo()`. */
export interface ClubFoldersMethods {
  /** 0 is the club's top folder, also in `findFolder`. */
  getFolder: { request: FolderKey; reply: FolderKey & { docs: FolderContents } };
  /**
   * If the folder belongs to another club, the reply only contains that club's id. If there is no such folder, it is empty.
   */
  findFolder: { request: FolderKey; reply: { folder?: SessionFolder; expectedDravoVoucherId?: number } };
  addFolder: {
    request: Pick<SessionFolder, 'parentSessionFolderId' | 'folderName'>;
    reply: { folder: SessionFolder };
  };
  /** Renames, moves or locks a folder. Missing fields stay as they are. */
  updateFolder: {
    request: FolderKey &
      Partial<Pick<SessionFolder, 'parentSessionFolderId' | 'folderName' | 'contactLabelIds'>> & {
        /**
         * Who could open the folder before the person changed this. So the server can keep what others have changed in
         * the meantime.
         */
        before?: Pick<SessionFolder, 'contactLabelIds'>;
      };
    reply: { folder: SessionFolder };
  };
  /** Deletes an empty folder. If it isn't empty, it stays, and the reply names its content. */
  deleteFolder: {
    request: FolderKey;
    reply: { success?: true; sessionEntityId?: number; subFolderIds?: number[] };
  };
  moveFolderFile: { request: FolderFileKey & FolderKey; reply: { moved: true } };
  deleteFolderFile: { request: FolderFileKey; reply: { deleted: true } };
}
