import { Environment } from '@common/environment';
import type { ClubMedia } from '@common/wire/media';

export const inOrder = (medias: readonly ClubMedia[] | undefined): ClubMedia[] =>
  [...(medias ?? [])].sort((one, other) => one.orderIndex - other.orderIndex);

/** The URL of a product's first picture, in the small size for lists. */
export function productPicture(medias: readonly ClubMedia[] | undefined): string | undefined {
  const [first] = inOrder(medias);
  if (!first) return undefined;
  const { mimeType, originalFileLocation, thumbsDirectory } = first;
  const path = mimeType.includes('svg') ? originalFileLocation : `${thumbsDirectory}/b.png`;
  return `${Environment.mediaStorage}/${path}`;
}
