/** A picture or a video of a club's library. Its paths lie under the media storage's address. */
export interface ClubMedia {
  clubMediaId: number;
  /** The club that it belongs to. */
  dravoVoucherId: number;
  /** Who uploaded it. */
  userAccountId: number;
  /** Milliseconds since the epoch. */
  created: number;
  /** As the person named it, with its extension. */
  originalFileName: string;
  originalExt: string;
  /** The uploaded file itself. */
  originalFileLocation: string;
  /** In bytes, and in pixels. */
  originalSize: number;
  originalWidth: number;
  mimeType: string;
  /** Empty until the server has registered the finished upload. */
  mediaDirectory: string;
  optimisedDirectory: string;
  /** A video as it can be played, one for each kind of file. */
  previewFileLocations: PreviewFile[];
  /** With the pictures "a", "b", "c", "d" and "original". */
  thumbsDirectory: string;
  thumbnailExt: string;
  /** Nothing for an upload that nobody confirmed. */
  thumbnailStatus: 'success' | 'processing' | 'making-thumbs' | 'makingThumbs' | 'stabilizingVideo' | null;
  transcodingStatus: string | null;
  /** Bytes of all its files; 0 until they are known. */
  totalStorageSize: number;
  caption: string;
  /** Words with commas between them: see `MediaKind`. */
  tags: string | null;
  /** Notes of the server, such as "serverStabilized". */
  metadata: string | null;
  /** A copy without its background. */
  bgRemoved: boolean;
  /** 0 for none. */
  bgRemovedMediaId: number;
  lastFrame: boolean;
  /** -1 stands for none. */
  transcriptionDate: number;
  newsfeedPostCount: number;
  orderIndex: number;
  uuid: string | null;
  resourceTags: ResourceTag[];
  discussions: unknown[];
  deleted?: number;

  // What the app adds, and never sends.

  /** Path of a picture to show while the server works on the item. */
  previewImage?: string;
  /** Address of the picture of a generated graphic. */
  thumb?: string;
  checked?: boolean;
}

export interface PreviewFile {
  ext: 'mp4' | 'webm';
  path: string;
}

/** The words that an item's `tags` may hold. */
export type MediaKind = 'PRODUCT' | 'WALKON' | 'BACKGROUND' | 'ACTION';

/** Ties a record to a member, a team or an event, or a poll to the message that asks it. */
export interface ResourceTag {
  /** Given by the server. */
  resourceTagId?: number;
  /** What is tagged: an item of the library, a post, an item of a post. */
  resourceId?: number;
  resourceType?: string;
  /** Whom or what it shows. */
  targetId: number;
  targetType: string;
  /** Milliseconds since the epoch, and by whom. */
  tagged?: number;
  taggedById?: number;
  userAccountId?: number;
  firstName?: string;
  lastName?: string;
  label?: string;
}

export interface RemovedMedia {
  /** False when all of them stay. */
  removedAssets: boolean;
  /** The ids of those that stay, as a product shows them. */
  sold?: number[];
}

type News = { push: { destClubMedia: ClubMedia } };
type Changed = { reply: { clubMedia: ClubMedia } };
type Item = { clubMediaId: number };

export interface MediaMethods {
  /** For administrators, and for members who look after the club's social media. */
  getClubMedia: {
    request: {
      excludeCreatomate: true;
      /** The name of the list that the device has. */
      known?: string;
    };
    /** Without the list when it is still the same. */
    reply: { clubMedia?: ClubMedia[]; name: string };
  };
  /** What one member uploaded. */
  getUserClubMedia: {
    request: { userAccountId: number; excludeCreatomate: true };
    reply: { userClubMedia: ClubMedia[] };
  };
  /** Fields that are left out stay as they are. */
  editClubMedia: {
    request: Item & { tags?: string; originalFileName?: string; caption?: string };
    reply: { clubMedia: ClubMedia };
  };
  deleteClubMedia: { request: { clubMediaIds: number[] }; reply: RemovedMedia };
  addResourceTags: { request: { tags: ResourceTag[] }; reply: { tags: ResourceTag[] } };
  removeResourceTags: { request: { resourceTagIds: number[] }; reply: { resourceTagIds: number[] } };

  /** Makes the record of a file, and an address to send it to. */
  initUpload: {
    request: {
      fileExtension: string;
      contentType: string;
      /** In bytes, and in pixels; -1 while they are not known. */
      fileSize: number;
      width: number;
      /** Without its extension. */
      originalFileName: string;
      tags?: 'WALKON' | 'PRODUCT';
    };
    reply: { clubMedia: ClubMedia; uploadUri: string };
  };
  /** The file is there: its record gets a `mediaDirectory`. */
  uploadSuccess: {
    request: Item & { originalClubMediaId?: number; width: number; fileSize: number };
    reply: { clubMedia: ClubMedia };
  };

  /** Has a video made ready to play everywhere. */
  transcodeClubMedia: { request: Item } & Changed;
  stabilizeClubMedia: { request: Item } & Changed;
  /** Answers with the item, and with the copy that is being made as `destClubMedia`. */
  removeMediaBackground: {
    request: Item;
    reply: { clubMedia: ClubMedia & { destClubMedia: ClubMedia } };
  };

  /** The last picture of a video was asked for, and is there. */
  sendLastFrame: News;
  sendLastFrameDone: News;
  /** A video can be played in Safari, and in other browsers. */
  hvecDone: News;
  webmHvecDone: News;
}
