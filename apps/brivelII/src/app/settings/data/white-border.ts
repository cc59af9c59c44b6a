/** The width of the border, as a share of the longer side of the logo. */
const BORDER_RATIO = 0.03;
/** The border consists of white copies of the logo, which are placed around it. This is their number. */
const BORDER_STEPS = 24;

/** Adds a white border around the shape of a logo, so that it is visible on any colour. */
export async function withWhiteBorder(logo: string): Promise<string> {
  const image = new Image();
  image.src = logo;
  await image.decode();
  const { naturalWidth: width, naturalHeight: height } = image;
  const borderWidth = Math.ceil(Math.max(width, height) * BORDER_RATIO);
  const silhouette = drawWhiteSilhouette(image);
  const result = createContext(width + 2 * borderWidth, height + 2 * borderWidth);
  for (let step = 0; step < BORDER_STEPS; step++) {
    const angle = (step / BORDER_STEPS) * 2 * Math.PI;
    const x = borderWidth * (1 + Math.cos(angle));
    const y = borderWidth * (1 + Math.sin(angle));
    result.drawImage(silhouette, x, y);
  }
  result.drawImage(image, borderWidth, borderWidth);
  return result.canvas.toDataURL('image/png');
}

/** Draws the shape of an image in white. */
function drawWhiteSilhouette(image: HTMLImageElement): HTMLCanvasElement {
  const { naturalWidth: width, naturalHeight: height } = image;
  const context = createContext(width, height);
  context.drawImage(image, 0, 0);
  // From now on, only those parts change where the image isn't transparent.
  context.globalCompositeOperation = 'source-in';
  context.fillStyle = 'white';
  context.fillRect(0, 0, width, height);
  return context.canvas;
}

function createContext(width: number, height: number): CanvasRenderingContext2D {
  const canvas = document.createElement('canvas');
  Object.assign(canvas, { width, height });
  const context = canvas.getContext('2d');
  if (!context) throw new Error('This browser draws no pictures');
  return context;
}
