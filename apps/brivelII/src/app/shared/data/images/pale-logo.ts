/** The brightness, from 0 to 255, from which a colour is hard to see on white. */
const PALE = 210;

/**
 * Whether a transparent logo would be hard to see on a white card, because most of its outline is very bright. A logo
 * that fills its whole rectangle has its own background.
 */
export function isPale({ data, width, height }: Pick<ImageData, 'data' | 'width' | 'height'>): boolean {
  const isSeen = (x: number, y: number) => (data[4 * (y * width + x) + 3] ?? 0) > 127;
  const isLight = (x: number, y: number) => {
    const [red = 0, green = 0, blue = 0] = data.subarray(4 * (y * width + x));
    return 0.21 * red + 0.72 * green + 0.07 * blue > PALE;
  };
  let [seen, outline, light] = [0, 0, 0];
  let [left, right, top, bottom] = [width, 0, height, 0];
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (!isSeen(x, y)) continue;
      seen++;
      [left, right, top, bottom] = [Math.min(left, x), Math.max(right, x), Math.min(top, y), y];
      const isInside =
        (!x || isSeen(x - 1, y)) &&
        (x === width - 1 || isSeen(x + 1, y)) &&
        (!y || isSeen(x, y - 1)) &&
        (y === height - 1 || isSeen(x, y + 1));
      if (isInside) continue;
      outline++;
      if (isLight(x, y)) {
        light++;
      }
    }
  }
  const isFull = seen > 0.97 * (right - left + 1) * (bottom - top + 1);
  return !isFull && light > outline / 2;
}

/** Like `isPale`, but for a canvas. */
export function isPaleLogo(canvas: HTMLCanvasElement): boolean {
  const pixels = canvas.getContext('2d')?.getImageData(0, 0, canvas.width, canvas.height);
  return !!pixels && isPale(pixels);
}
