import type { ClubMedia } from '@common/wire/media';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import type { PickedTag } from './resource-tags';

/** A collection of photos and videos for a post in the newsfeed. */
export interface PostUpload {
  uuid: string;
  /** The club that the post is for. */
  club: string;
  data: CollectionData;
  /** True once the user has tapped "Publish". The post appears when all files are uploaded. */
  publishing?: boolean;
  /** The unpublished post on the server. */
  newsfeedPost?: NewsfeedPost;
}

export interface CollectionData {
  caption: string;
  /** The tags of the whole collection. */
  displayTags: readonly PickedTag[];
  /** The picked files, in the order in which they were picked. */
  tempPostItems: readonly TempPostItem[];
  /** The progress of all uploads together in percent, or -1 if nothing has been picked. */
  progress: number;
}

/** A picked file. Once the server knows it, this also contains the data of the library's item. */
export interface TempPostItem extends Partial<Omit<ClubMedia, 'caption'>> {
  /** Identifies the item on the device, even if it moves in the list. */
  key: string;
  name: string;
  type: string;
  size: number;
  lastModified: number;
  caption: string;
  displayTags: readonly PickedTag[];
  /** The progress of the upload in percent. */
  progress: number;
  /** The reason why the upload failed, as text for the user. */
  error?: string;
  /** True if the app was closed before the file was stored on the device. The user has to pick it again. */
  missing?: boolean;
  /** The address of a preview, which is only valid until the page is closed. */
  imageSrc?: string;
}

export const emptyCollection: CollectionData = {
  caption: '',
  displayTags: [],
  tempPostItems: [],
  progress: -1,
};

/** True if the file is in the library. */
export const isUploaded = ({ mediaDirectory }: TempPostItem): boolean => !!mediaDirectory;

export const isVideo = ({ type }: Pick<TempPostItem, 'type'>): boolean => type.includes('video');

export const createItem = ({ name, type, size, lastModified }: File): TempPostItem => ({
  key: crypto.randomUUID(),
  name,
  type,
  size,
  lastModified,
  caption: '',
  displayTags: [],
  progress: 0,
});

/** Recognises a file that the user picks again, so that it keeps its caption and tags. */
export const isSameFile = (item: TempPostItem, file: File): boolean =>
  item.name === file.name && item.size === file.size;

/** Compares a picked file with an item of the library, which may store the name in a slightly different form. */
export const isSameAsStored = (item: TempPostItem, storedItem: ClubMedia): boolean => {
  const simplify = (fileName: string) => fileName.replace(/\W/g, '').toLowerCase();
  const hasSameName = simplify(storedItem.originalFileName).startsWith(simplify(item.name));
  return hasSameName && storedItem.originalSize === item.size && storedItem.mimeType === item.type;
};

/** The progress of all items together in percent, or -1 if there are none. */
export function totalProgress(items: readonly TempPostItem[]): number {
  if (!items.length) return -1;
  const sum = items.reduce((total, item) => total + (isUploaded(item) ? 100 : item.progress), 0);
  return Math.floor(sum / items.length);
}

/** Removes everything that is only valid until the page is closed. */
export function withoutTemporaryData(collection: PostUpload): PostUpload {
  const tempPostItems = collection.data.tempPostItems.map((item) => ({
    ...item,
    imageSrc: undefined,
    error: undefined,
  }));
  return { ...collection, data: { ...collection.data, tempPostItems } };
}
