/** One line of the brush, in pixels of the picture. */
export interface Stroke {
  width: number;
  points: [x: number, y: number][];
}

/** Any colour would do: only where there is one counts. */
const colour = '#e5484d';

/** Draws an earlier mask and what was painted since. */
export function drawMask(
  context: CanvasRenderingContext2D,
  strokes: readonly Stroke[],
  earlier?: CanvasImageSource,
): void {
  const { width, height } = context.canvas;
  context.clearRect(0, 0, width, height);
  if (earlier) {
    context.drawImage(earlier, 0, 0, width, height);
  }
  context.strokeStyle = colour;
  context.lineCap = 'round';
  context.lineJoin = 'round';
  for (const { width: lineWidth, points } of strokes) {
    const [first, ...others] = points;
    if (!first) continue;
    context.lineWidth = lineWidth;
    context.beginPath();
    context.moveTo(...first);
    // A tap leaves a dot.
    for (const point of others.length ? others : [first]) {
      context.lineTo(...point);
    }
    context.stroke();
  }
}

/** What shows where the mask is painted: a green screen, or the squares that stand for nothing. */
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
