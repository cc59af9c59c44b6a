/**
 * Photos and videos have two thumbnails: a small one, "a.png", and a larger one, "b.png". Other addresses stay the
 * same.
 */
export const largerThumbnail = (address: string): string => address.replace('a.png', 'b.png');
export const smallerThumbnail = (address: string): string => address.replace('b.png', 'a.png');

export const otherThumbnail = (address: string): string =>
  address.includes('b.png') ? smallerThumbnail(address) : largerThumbnail(address);

/** Returns the address of the thumbnail that fits this width in pixels. Addresses of other files stay the same. */
export function thumbnailForWidth(address: string, width: number): string {
  const fileName = width >= 320 ? 'b.png' : 'd.png';
  return address.replace(/\/[a-d]\.png$/, `/${fileName}`);
}

/** Whether an address leads to a picture. Other documents have no preview. */
export const isImageUrl = (address = ''): boolean => /\.(png|jpe?g|gif|webp|svg)$/i.test(address);
