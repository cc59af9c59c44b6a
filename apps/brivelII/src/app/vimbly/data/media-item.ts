import { Environment } from '@common/environment';
import { uploadProblem, uploadProblemKey } from '@common/uploads';
import type { ClubMedia, MediaKind } from '@common/wire/media';

/** The result of an item's tools: the edited item, an item to create a graphic from, or the id of a deleted item. */
export type MediaToolsResult = ClubMedia | { clubMedia: ClubMedia } | { without: number };

export type MediaChoice = 'create' | 'editImage' | 'delete' | 'multiple' | 'stabilize';

type MediaItem = Partial<ClubMedia>;

/** True while the server is processing the item, or hasn't received it yet. */
export const isProcessing = ({ thumbnailStatus, mediaDirectory }: MediaItem): boolean =>
  thumbnailStatus === 'processing' || thumbnailStatus === 'stabilizingVideo' || !mediaDirectory;

export const isVideoItem = ({ mimeType }: MediaItem): boolean => !!mimeType?.includes('video');

/** The translation key of the reason why the library doesn't accept a file, or undefined if it does. */
export function findMediaProblem({ type, size, name }: File): string | undefined {
  // Many computers don't recognise HEIC photos as images.
  const isUnknownHeic = !type && /\.hei[cf]$/i.test(name);
  if (isUnknownHeic) return 'crop.unreadable';

  const problem = uploadProblem(type, size);
  const isMedia = /^(image|video)\//.test(type);
  if (problem === 'type' || !isMedia) return 'mediaLibrary.wrongType';
  return problem && uploadProblemKey(problem, type);
}

/**
 * Separates the files that the library accepts from those that it refuses. `refusals` contains the name of each refused
 * file, with the reason.
 */
export function separateRefusedFiles(
  files: readonly File[],
  translate: (key: string) => string,
): { acceptedFiles: File[]; refusals: string[] } {
  const acceptedFiles: File[] = [];
  const refusals: string[] = [];
  for (const file of files) {
    const problem = findMediaProblem(file);
    if (problem) {
      refusals.push(`${file.name}: ${translate(problem)}`);
    } else {
      acceptedFiles.push(file);
    }
  }
  return { acceptedFiles, refusals };
}

/** The text for a failed upload. */
export const uploadErrorMessage = (error: unknown): string =>
  error instanceof Error ? error.message : 'upload.refused';

/** The full address of a file in the media storage. */
export const mediaStorageUrl = (path: string): string => `${Environment.mediaStorage}/${path}`;

/** The address of an item's picture. While the server is still creating thumbnails, this is the original photo. */
export function pictureUrlOf(item: MediaItem): string {
  const { thumb, thumbsDirectory, thumbnailExt, thumbnailStatus, previewImage, originalFileLocation } = item;
  if (thumb) return thumb;
  if (isVideoItem(item) && previewImage) return mediaStorageUrl(previewImage);

  const hasNoThumbnailYet = thumbnailStatus === 'makingThumbs' || thumbnailStatus === 'making-thumbs';
  const mustShowOriginal = hasNoThumbnailYet && !isVideoItem(item);
  if (mustShowOriginal && originalFileLocation) return mediaStorageUrl(originalFileLocation);
  if (!thumbsDirectory) return '';

  const extension = thumbnailExt || 'png';
  return mediaStorageUrl(`${thumbsDirectory}/b.${extension}`);
}

/** Adds a kind to an item's kinds, or removes it. They are stored as a text such as "ACTION,WALKON". */
export function toggleKindTag(storedKinds: string | null | undefined, kind: MediaKind): string {
  const kinds = (storedKinds ?? '').split(',').filter(Boolean);
  const newKinds = kinds.includes(kind) ? kinds.filter((otherKind) => otherKind !== kind) : [...kinds, kind];
  return newKinds.join(',');
}
