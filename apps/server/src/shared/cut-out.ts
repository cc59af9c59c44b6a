import sharp from 'sharp';

const MAX_SIDE = 1600;
/** How much two neighbouring pixels of the background may differ in each colour, from 0 to 255. */
const MAX_COLOUR_DIFFERENCE = 14;

/**
 * Makes the background of a picture transparent: everything that is connected to the edges without a sharp change of
 * colour, such as a wall behind a player.
 */
export async function removeBackground(picture: Buffer): Promise<Buffer> {
  const { data, info } = await sharp(picture)
    .rotate()
    .resize(MAX_SIDE, MAX_SIDE, { fit: 'inside', withoutEnlargement: true })
    .ensureAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  const { width, height } = info;
  const isAlike = (one: number, other: number) =>
    [0, 1, 2].every((colour) => {
      const [a = 0, b = 0] = [data[one * 4 + colour], data[other * 4 + colour]];
      return Math.abs(a - b) <= MAX_COLOUR_DIFFERENCE;
    });
  const open: number[] = [];
  const take = (pixel: number) => {
    data[pixel * 4 + 3] = 0;
    open.push(pixel);
  };
  for (let x = 0; x < width; x++) {
    take(x);
  }
  for (let y = 1; y < height; y++) {
    take(y * width);
    take(y * width + width - 1);
  }
  for (let pixel = open.pop(); pixel !== undefined; pixel = open.pop()) {
    const x = pixel % width;
    const neighbours = [x > 0 && pixel - 1, x < width - 1 && pixel + 1, pixel - width, pixel + width];
    for (const other of neighbours) {
      if (other === false || other < 0 || other >= width * height || !data[other * 4 + 3]) continue;
      if (isAlike(pixel, other)) {
        take(other);
      }
    }
  }
  return sharp(data, { raw: { width, height, channels: 4 } })
    .png()
    .toBuffer();
}
