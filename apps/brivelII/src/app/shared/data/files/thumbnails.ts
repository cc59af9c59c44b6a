/** Media have a small thumbnail, "a.png", and a larger one, "b.png". Other addresses stay as they are. */
export const largerThumbnail = (address: string): string => address.replace('a.png', 'b.png');
export const smallerThumbnail = (address: string): string => address.replace('b.png', 'a.png');

export const otherThumbnail = (address: string): string =>
  address.includes('b.png') ? smallerThumbnail(address) : largerThumbnail(address);

/** The same picture in the size that fits so many pixels. An address without a size stays as it is. */
export const thumbnailFor = (address: string, pixels: number): string =>
  address.replace(/\/[a-d]\.png$/, `/${pixels >= 320 ? 'b' : 'd'}.png`);

/** Whether a document's address is that of a picture of it. Of others there is nothing to see but their name. */
export const isImageUrl = (address = ''): boolean => /\.(png|jpe?g|gif|webp|svg)$/i.test(address);
