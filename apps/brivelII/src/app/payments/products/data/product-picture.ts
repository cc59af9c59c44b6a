import { Environment } from '@common/environment';
import type { ClubMedia } from '@common/wire/media';

export const sortPictures = (pictures: readonly ClubMedia[] | undefined): ClubMedia[] =>
  [...(pictures ?? [])].sort((picture, otherPicture) => picture.orderIndex - otherPicture.orderIndex);

/** The URL of a picture in the small size for lists. */
export function getThumbnailUrl({ mimeType, originalFileLocation, thumbsDirectory }: ClubMedia): string {
  const isVectorGraphic = mimeType.includes('svg');
  const path = isVectorGraphic ? originalFileLocation : `${thumbsDirectory}/b.png`;
  return `${Environment.mediaStorage}/${path}`;
}

/** The URL of a product's first picture, in the small size for lists. */
export function getProductPictureUrl(pictures: readonly ClubMedia[] | undefined): string | undefined {
  const [firstPicture] = sortPictures(pictures);
  return firstPicture ? getThumbnailUrl(firstPicture) : undefined;
}
