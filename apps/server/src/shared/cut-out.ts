import sharp from 'sharp';

const MAX_SIDE = 1600;
/** How much two neighbouring pixels of the background may differ in each colour, from 0 to 255. */
const MAX_COLOUR_DIFFERENCE = 14;

const CHANNELS = 4;
/** Each pixel has four values: red, green, blue and its opacity. This is the position of the opacity. */
const ALPHA = 3;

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
  clearBackground(data, width, height);
  return sharp(data, { raw: { width, height, channels: CHANNELS } })
    .png()
    .toBuffer();
}

/** Makes the pixels at the edges transparent, then similar pixels beside them, and so on. */
function clearBackground(data: Buffer, width: number, height: number): void {
  const pixelsToVisit: number[] = [];
  const clearPixel = (pixel: number) => {
    data[pixel * CHANNELS + ALPHA] = 0;
    pixelsToVisit.push(pixel);
  };
  for (let x = 0; x < width; x++) {
    clearPixel(x);
  }
  for (let y = 1; y < height; y++) {
    const firstInRow = y * width;
    clearPixel(firstInRow);
    clearPixel(firstInRow + width - 1);
  }

  let pixel = pixelsToVisit.pop();
  while (pixel !== undefined) {
    for (const neighbour of neighboursOf(pixel, width, height)) {
      const isVisible = !!data[neighbour * CHANNELS + ALPHA];
      if (isVisible && haveSimilarColours(data, pixel, neighbour)) {
        clearPixel(neighbour);
      }
    }
    pixel = pixelsToVisit.pop();
  }
}

function neighboursOf(pixel: number, width: number, height: number): number[] {
  const x = pixel % width;
  const neighbours: number[] = [];
  if (x > 0) {
    neighbours.push(pixel - 1);
  }
  if (x < width - 1) {
    neighbours.push(pixel + 1);
  }
  if (pixel >= width) {
    neighbours.push(pixel - width);
  }
  if (pixel + width < width * height) {
    neighbours.push(pixel + width);
  }
  return neighbours;
}

function haveSimilarColours(data: Buffer, pixel: number, otherPixel: number): boolean {
  return [0, 1, 2].every((colour) => {
    const value = data[pixel * CHANNELS + colour] ?? 0;
    const otherValue = data[otherPixel * CHANNELS + colour] ?? 0;
    return Math.abs(value - otherValue) <= MAX_COLOUR_DIFFERENCE;
  });
}
