/** One brush stroke, in pixels of the picture. */
export interface Stroke {
  width: number;
  points: [x: number, y: number][];
}

/** Any colour would do, because a mask only uses the area that is painted. */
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
  for (const stroke of strokes) {
    drawStroke(context, stroke);
  }
}

function drawStroke(context: CanvasRenderingContext2D, { width, points }: Stroke): void {
  const [firstPoint, ...otherPoints] = points;
  if (!firstPoint) return;

  context.lineWidth = width;
  context.beginPath();
  context.moveTo(...firstPoint);
  // A single tap draws a dot: a line that ends where it starts.
  const isDot = !otherPoints.length;
  const lineEnds = isDot ? [firstPoint] : otherPoints;
  for (const point of lineEnds) {
    context.lineTo(...point);
  }
  context.stroke();
}

/** Draws what the masked area will show: a green screen, or the chequered pattern that stands for transparency. */
export function drawBackground(context: CanvasRenderingContext2D, isGreen: boolean): void {
  const { width, height } = context.canvas;
  context.fillStyle = isGreen ? '#00b140' : '#ffffff';
  context.fillRect(0, 0, width, height);
  if (!isGreen) {
    drawGreySquares(context);
  }
}

function drawGreySquares(context: CanvasRenderingContext2D): void {
  const { width, height } = context.canvas;
  const squareSize = Math.max(8, Math.round(width / 40));
  context.fillStyle = '#d9dcd6';
  for (let row = 0; row * squareSize < height; row++) {
    const firstColumn = row % 2;
    for (let column = firstColumn; column * squareSize < width; column += 2) {
      context.fillRect(column * squareSize, row * squareSize, squareSize, squareSize);
    }
  }
}
