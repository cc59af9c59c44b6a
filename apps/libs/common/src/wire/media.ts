/** A picture or video in a club's library. Its paths are relative to the address of the media storage. */
export interface ClubMedia {
  clubMediaId: number;
  /** The club whose library contains the item. */
  dravoVoucherId: number;
  /** The person who uploaded the item. */
  userAccountId: number;
  /** Milliseconds since 1970. */
  created: number;
  /** The name on the person's device, with its extension. */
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
  /** The converted versions of a video, one for each file format. */
  previewFileLocations: PreviewFile[];
  /** Contains the pictures "a", "b", "c", "d" and "original". */
  thumbsDirectory: string;
  thumbnailExt: string;
  /** Null for an upload that was never confirmed. */
  thumbnailStatus: 'success' | 'processing' | 'making-thumbs' | 'makingThumbs' | 'stabilizingVideo' | null;
  transcodingStatus: string | null;
  /** The size of all files of the item in bytes, or 0 if it isn't known yet. */
  totalStorageSize: number;
  caption: string;
  /** Words with commas between them: see `MediaKind`. */
  tags: string | null;
  /** Notes from the server, such as "serverStabilized". */
  metadata: string | null;
  /** Whether this is a copy without the background. */
  bgRemoved: boolean;
  /** 0 if there is none. */
  bgRemovedMediaId: number;
  lastFrame: boolean;
  /** -1 if there is none. */
  transcriptionDate: number;
  newsfeedPostCount: number;
  orderIndex: number;
  uuid: string | null;
  resourceTags: ResourceTag[];
  discussions: unknown[];
  deleted?: number;

  // The following fields are added by the app, and never sent.

  /** The path of a picture to show while the server is processing the item. */
  previewImage?: string;
  /** The address of the picture, for a generated graphic. */
  thumb?: string;
  checked?: boolean;
}

export interface PreviewFile {
  ext: 'mp4' | 'webm';
  path: string;
}

/** The words that `tags` can contain. */
export type MediaKind = 'PRODUCT' | 'WALKON' | 'BACKGROUND' | 'ACTION';

/** Links a record to a member, a team or an event, or a poll to the message that contains it. */
export interface ResourceTag {
  /** Set by the server. */
  resourceTagId?: number;
  /** What is tagged: an item in the library, a post, or an item in a post. */
  resourceId?: number;
  resourceType?: string;
  /** The person or thing that the tagged item shows. */
  targetId: number;
  targetType: string;
  /** When the tag was added, in milliseconds since 1970, and by whom. */
  tagged?: number;
  taggedById?: number;
  userAccountId?: number;
  firstName?: string;
  lastName?: string;
  label?: string;
}

export interface RemovedMedia {
  /** False if nothing was deleted. */
  removedAssets: boolean;
  /** The ids of items that weren't deleted, because a product shows them. */
  sold?: number[];
}

type News = { push: { destClubMedia: ClubMedia } };
type Changed = { reply: { clubMedia: ClubMedia } };
type Item = { clubMediaId: number };

export interface MediaMethods {
  /** Only for administrators, and for members who look after the club's social media. */
  getClubMedia: {
    request: {
      excludeCreatomate: true;
      /** The name of the list that the device already has. */
      known?: string;
    };
    /** The list is missing if it hasn't changed. */
    reply: { clubMedia?: ClubMedia[]; name: string };
  };
  /** Returns what one member has uploaded. */
  getUserClubMedia: {
    request: { userAccountId: number; excludeCreatomate: true };
    reply: { userClubMedia: ClubMedia[] };
  };
  /** Missing fields stay as they are. */
  editClubMedia: {
    request: Item & { tags?: string; originalFileName?: string; caption?: string };
    reply: { clubMedia: ClubMedia };
  };
  deleteClubMedia: { request: { clubMediaIds: number[] }; reply: RemovedMedia };
  addResourceTags: { request: { tags: ResourceTag[] }; reply: { tags: ResourceTag[] } };
  removeResourceTags: { request: { resourceTagIds: number[] }; reply: { resourceTagIds: number[] } };

  /** Creates the record of a file, and an address for its upload. */
  initUpload: {
    request: {
      fileExtension: string;
      contentType: string;
      /** In bytes, and in pixels. -1 if they aren't known yet. */
      fileSize: number;
      width: number;
      /** Without the extension. */
      originalFileName: string;
      tags?: 'WALKON' | 'PRODUCT';
    };
    reply: { clubMedia: ClubMedia; uploadUri: string };
  };
  /** Sent after the upload. The record then gets a `mediaDirectory`. */
  uploadSuccess: {
    request: Item & { originalClubMediaId?: number; width: number; fileSize: number };
    reply: { clubMedia: ClubMedia };
  };

  /** Converts a video, so that every device can play it. */
  transcodeClubMedia: { request: Item } & Changed;
  stabilizeClubMedia: { request: Item } & Changed;
  /** Returns the item, and as `destClubMedia` the copy that is being made. */
  removeMediaBackground: {
    request: Item;
    reply: { clubMedia: ClubMedia & { destClubMedia: ClubMedia } };
  };

  /** Sent when the last frame of a video has been requested, and again when it is ready. */
  sendLastFrame: News;
  sendLastFrameDone: News;
  /** Sent when a video is ready to play in Safari, and when it is ready for other browsers. */
  hvecDone: News;
  webmHvecDone: News;
}
