import type { ClubMedia } from '@common/wire/media';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import type { PickedTag } from './resource-tags';

/** Photos and videos that become one post of the newsfeed. */
export interface PostUpload {
  uuid: string;
  /** The club in which it was begun. */
  club: string;
  data: PostData;
  /** The person has said "Publish": it appears once everything is there. */
  publishing?: boolean;
  /** What the server has of it so far. Nobody sees it there yet. */
  newsfeedPost?: NewsfeedPost;
}

export interface PostData {
  caption: string;
  /** Of the whole collection. */
  displayTags: readonly PickedTag[];
  /** In the order in which they were picked. */
  tempPostItems: readonly TempPostItem[];
  /** In percent; -1 before anything was picked. */
  progress: number;
}

/** A picked file, and once it is known to the server the item of the library as well. */
export interface TempPostItem extends Partial<Omit<ClubMedia, 'caption'>> {
  /** Of its own, so that what arrives finds it wherever it stands by then. */
  key: string;
  name: string;
  type: string;
  size: number;
  lastModified: number;
  caption: string;
  displayTags: readonly PickedTag[];
  /** In percent. */
  progress: number;
  /** Why it didn't arrive, in words for the person. */
  error?: string;
  /** The app was closed before the device had the file: somebody has to pick it again. */
  missing?: boolean;
  /** A small picture of the file. Its address holds as long as the page. */
  imageSrc?: string;
}

export const emptyData: PostData = { caption: '', displayTags: [], tempPostItems: [], progress: -1 };

/** The library has the file. */
export const hasArrived = ({ mediaDirectory }: TempPostItem): boolean => !!mediaDirectory;

export const isVideo = ({ type }: Pick<TempPostItem, 'type'>): boolean => type.includes('video');

export const itemOf = ({ name, type, size, lastModified }: File): TempPostItem => ({
  key: crypto.randomUUID(),
  name,
  type,
  size,
  lastModified,
  caption: '',
  displayTags: [],
  progress: 0,
});

/** The file that a person picks again: the same photo keeps its caption and its tags. */
export const isSameFile = (item: TempPostItem, file: File): boolean =>
  item.name === file.name && item.size === file.size;

/** The library writes some names in another way. */
export const isFileOf = (item: TempPostItem, stored: ClubMedia): boolean => {
  const [name = '', storedName = ''] = [item.name, stored.originalFileName].map((one) =>
    one.replace(/\W/g, '').toLowerCase(),
  );
  return stored.originalSize === item.size && stored.mimeType === item.type && storedName.startsWith(name);
};

/** Whole percents of all items together. */
export function progressOf(items: readonly TempPostItem[]): number {
  if (!items.length) return -1;
  const sum = items.reduce((total, item) => total + (hasArrived(item) ? 100 : item.progress), 0);
  return Math.floor(sum / items.length);
}

/** What lasts longer than the page. */
export function withoutAddresses(batch: PostUpload): PostUpload {
  const tempPostItems = batch.data.tempPostItems.map((item) => ({
    ...item,
    imageSrc: undefined,
    error: undefined,
  }));
  return { ...batch, data: { ...batch.data, tempPostItems } };
}
