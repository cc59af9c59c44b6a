const wide = 0.03;
const steps = 24;

/** Adds a white border around the shape of a logo, so that it is visible on any colour. */
export async function withWhiteBorder(logo: string): Promise<string> {
  const picture = new Image();
  picture.src = logo;
  await picture.decode();
  const { naturalWidth: width, naturalHeight: height } = picture;
  const edge = Math.ceil(Math.max(width, height) * wide);

  const shape = sized(width, height);
  shape.drawImage(picture, 0, 0);
  shape.globalCompositeOperation = 'source-in';
  shape.fillStyle = 'white';
  shape.fillRect(0, 0, width, height);

  const drawn = sized(width + 2 * edge, height + 2 * edge);
  for (let step = 0; step < steps; step++) {
    const angle = (step / steps) * 2 * Math.PI;
    drawn.drawImage(shape.canvas, edge * (1 + Math.cos(angle)), edge * (1 + Math.sin(angle)));
  }
  drawn.drawImage(picture, edge, edge);
  return drawn.canvas.toDataURL('image/png');
}

function sized(width: number, height: number): CanvasRenderingContext2D {
  const canvas = document.createElement('canvas');
  Object.assign(canvas, { width, height });
  const context = canvas.getContext('2d');
  if (!context) throw new Error('This browser draws no pictures');
  return context;
}
