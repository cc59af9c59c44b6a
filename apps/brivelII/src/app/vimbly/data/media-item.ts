import { Environment } from '@common/environment';
import { uploadProblem, uploadProblemKey } from '@common/uploads';
import type { ClubMedia, MediaKind } from '@common/wire/media';

/** What the tools for an item close with: it, for a graphic or the post being made, or the id of one that is gone. */
export type MediaToolsResult = ClubMedia | { clubMedia: ClubMedia } | { without: number };

export type MediaChoice = 'create' | 'editImage' | 'delete' | 'multiple' | 'stabilize';

type Item = Partial<ClubMedia>;

/** The server is at work on it, or has not taken it in yet. */
export const isBusy = ({ thumbnailStatus, mediaDirectory }: Item): boolean =>
  thumbnailStatus === 'processing' || thumbnailStatus === 'stabilizingVideo' || !mediaDirectory;

export const isVideoItem = ({ mimeType }: Item): boolean => !!mimeType?.includes('video');

/** The text that says why the library doesn't take a file. It has pictures and videos only. */
export function mediaFault({ type, size, name }: File): string | undefined {
  // Many computers don't know these photos of phones as pictures.
  if (!type && /\.hei[cf]$/i.test(name)) return 'crop.unreadable';
  const fault = uploadProblem(type, size);
  const isMedia = /^(image|video)\//.test(type);
  if (fault === 'type' || !isMedia) return 'mediaLibrary.wrongType';
  return fault && uploadProblemKey(fault, type);
}

/** What to say of a file that didn't get away. */
export const messageOf = (error: unknown): string =>
  error instanceof Error ? error.message : 'upload.refused';

/** An address on the media storage. */
export const storedAt = (path: string): string => `${Environment.mediaStorage}/${path}`;

/** The picture of an item, or what stands in for it while the server makes one. */
export function pictureOf(item: Item): string {
  const { thumb, thumbsDirectory, thumbnailExt, thumbnailStatus, previewImage, originalFileLocation } = item;
  if (thumb) return thumb;
  if (isVideoItem(item) && previewImage) return storedAt(previewImage);

  const isMaking = thumbnailStatus === 'makingThumbs' || thumbnailStatus === 'making-thumbs';
  if (isMaking && !isVideoItem(item) && originalFileLocation) return storedAt(originalFileLocation);
  return thumbsDirectory ? storedAt(`${thumbsDirectory}/b.${thumbnailExt || 'png'}`) : '';
}

export function withKind(tags: string | null | undefined, kind: MediaKind): string {
  const kinds = (tags ?? '').split(',').filter(Boolean);
  return (kinds.includes(kind) ? kinds.filter((other) => other !== kind) : [...kinds, kind]).join(',');
}
