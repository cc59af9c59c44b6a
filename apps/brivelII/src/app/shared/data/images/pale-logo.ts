/** The brightness, from 0 to 255, from which a colour is hard to see on white. */
const PALE_BRIGHTNESS = 210;

/**
 * Whether a transparent logo would be hard to see on a white card, because most of its outline is very bright. A logo
 * that fills its whole rectangle has its own background.
 */
export function isPaleImage(image: Pick<ImageData, 'data' | 'width' | 'height'>): boolean {
  const { data, width, height } = image;
  const isVisible = (x: number, y: number) => (data[4 * (y * width + x) + 3] ?? 0) > 127;
  const isVisibleOrOutside = (x: number, y: number) =>
    x < 0 || y < 0 || x === width || y === height || isVisible(x, y);
  const isSurrounded = (x: number, y: number) =>
    isVisibleOrOutside(x - 1, y) &&
    isVisibleOrOutside(x + 1, y) &&
    isVisibleOrOutside(x, y - 1) &&
    isVisibleOrOutside(x, y + 1);

  let visiblePixels = 0;
  let outlinePixels = 0;
  let brightOutlinePixels = 0;
  let [left, right, top, bottom] = [width, 0, height, 0];
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (!isVisible(x, y)) continue;

      visiblePixels++;
      left = Math.min(left, x);
      right = Math.max(right, x);
      top = Math.min(top, y);
      bottom = y;
      if (isSurrounded(x, y)) continue;

      outlinePixels++;
      if (isBright(image, x, y)) {
        brightOutlinePixels++;
      }
    }
  }
  const rectangle = (right - left + 1) * (bottom - top + 1);
  const fillsRectangle = visiblePixels > 0.97 * rectangle;
  return !fillsRectangle && brightOutlinePixels > outlinePixels / 2;
}

function isBright({ data, width }: Pick<ImageData, 'data' | 'width'>, x: number, y: number): boolean {
  const [red = 0, green = 0, blue = 0] = data.subarray(4 * (y * width + x));
  return 0.21 * red + 0.72 * green + 0.07 * blue > PALE_BRIGHTNESS;
}

/** Whether the logo on a canvas would be hard to see on a white card. */
export function isPaleLogo(canvas: HTMLCanvasElement): boolean {
  const image = canvas.getContext('2d')?.getImageData(0, 0, canvas.width, canvas.height);
  return !!image && isPaleImage(image);
}
