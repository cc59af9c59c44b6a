/** The width of the border, as a share of the longer side of the logo. */
const BORDER_RATIO = 0.03;
/** The border consists of white copies of the logo, which are placed around it. This is their number. */
const BORDER_STEPS = 24;

/** Adds a white border around the shape of a logo, so that it is visible on any colour. */
export async function withWhiteBorder(logo: string): Promise<string> {
  const picture = new Image();
  picture.src = logo;
  await picture.decode();
  const { naturalWidth: width, naturalHeight: height } = picture;
  const borderWidth = Math.ceil(Math.max(width, height) * BORDER_RATIO);

  const silhouette = createContext(width, height);
  silhouette.drawImage(picture, 0, 0);
  silhouette.globalCompositeOperation = 'source-in';
  silhouette.fillStyle = 'white';
  silhouette.fillRect(0, 0, width, height);

  const result = createContext(width + 2 * borderWidth, height + 2 * borderWidth);
  for (let step = 0; step < BORDER_STEPS; step++) {
    const angle = (step / BORDER_STEPS) * 2 * Math.PI;
    result.drawImage(
      silhouette.canvas,
      borderWidth * (1 + Math.cos(angle)),
      borderWidth * (1 + Math.sin(angle)),
    );
  }
  result.drawImage(picture, borderWidth, borderWidth);
  return result.canvas.toDataURL('image/png');
}

function createContext(width: number, height: number): CanvasRenderingContext2D {
  const canvas = document.createElement('canvas');
  Object.assign(canvas, { width, height });
  const context = canvas.getContext('2d');
  if (!context) throw new Error('This browser draws no pictures');
  return context;
}
