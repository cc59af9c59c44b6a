/** Photos and videos have a small thumbnail, "a.png", and a larger one, "b.png". Other addresses aren't changed. */
export const largerThumbnail = (address: string): string => address.replace('a.png', 'b.png');
export const smallerThumbnail = (address: string): string => address.replace('b.png', 'a.png');

export const otherThumbnail = (address: string): string =>
  address.includes('b.png') ? smallerThumbnail(address) : largerThumbnail(address);

/** Returns the address of the thumbnail that fits this width in pixels. Other addresses aren't changed. */
export const thumbnailFor = (address: string, pixels: number): string =>
  address.replace(/\/[a-d]\.png$/, `/${pixels >= 320 ? 'b' : 'd'}.png`);

/** Whether an address leads to a picture. Other documents have no preview. */
export const isImageUrl = (address = ''): boolean => /\.(png|jpe?g|gif|webp|svg)$/i.test(address);
