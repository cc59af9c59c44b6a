/** One brush stroke, in pixels of the picture. */
export interface Stroke {
  width: number;
  points: [x: number, y: number][];
}

/** The colour doesn't matter. A mask only uses the painted area. */
const MASK_COLOUR = '#e5484d';

/** Draws the previous mask and the new strokes. */
export function drawMask(
  context: CanvasRenderingContext2D,
  strokes: readonly Stroke[],
  previousMask?: CanvasImageSource,
): void {
  const { width, height } = context.canvas;
  context.clearRect(0, 0, width, height);
  if (previousMask) {
    context.drawImage(previousMask, 0, 0, width, height);
  }
  context.strokeStyle = MASK_COLOUR;
  context.lineCap = 'round';
  context.lineJoin = 'round';
  for (const { width: lineWidth, points } of strokes) {
    const [first, ...others] = points;
    if (!first) continue;
    context.lineWidth = lineWidth;
    context.beginPath();
    context.moveTo(...first);
    // A single tap draws a dot.
    for (const point of others.length ? others : [first]) {
      context.lineTo(...point);
    }
    context.stroke();
  }
}

/**
 * Draws what will be visible in place of the masked area: a green screen, or the chequered pattern for transparency.
 */
export function drawBackground(context: CanvasRenderingContext2D, isGreen: boolean): void {
  const { width, height } = context.canvas;
  context.fillStyle = isGreen ? '#00b140' : '#ffffff';
  context.fillRect(0, 0, width, height);
  if (isGreen) return;

  const size = Math.max(8, Math.round(width / 40));
  context.fillStyle = '#d9dcd6';
  for (let row = 0; row * size < height; row++) {
    for (let column = row % 2; column * size < width; column += 2) {
      context.fillRect(column * size, row * size, size, size);
    }
  }
}
