export interface CompressionRequest {
  picture: Blob;
  type: 'image/png' | 'image/jpeg';
  /** The quality of a JPEG, from 0 to 1. */
  quality: number;
  /** The maximum length of the longer side in pixels. */
  maxSide?: number;
  /** The maximum file size in bytes. It may be exceeded if the picture would lose too much quality. */
  maxBytes: number;
}

const MAX_ATTEMPTS = 10;
const MIN_QUALITY = 0.5;

/** Compresses a picture, with lower quality and size in each step. It usually runs in a worker. */
export async function compress(request: CompressionRequest): Promise<Blob> {
  const { picture, type, maxSide = Infinity, maxBytes } = request;
  const source = await createImageBitmap(picture);
  let { quality } = request;
  let scale = Math.min(1, maxSide / Math.max(source.width, source.height));
  let result: Blob | undefined;
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    result = await drawScaled(source, scale, type).convertToBlob({ type, quality });
    if (result.size <= maxBytes) break;

    // For a PNG, only the size can be reduced, because it has no quality setting.
    quality = Math.max(MIN_QUALITY, quality - 0.08);
    if (type === 'image/png' || quality === MIN_QUALITY) {
      scale *= 0.85;
    }
  }
  source.close();
  return result as Blob;
}

function drawScaled(source: ImageBitmap, scale: number, type: CompressionRequest['type']): OffscreenCanvas {
  const width = Math.max(1, Math.round(source.width * scale));
  const height = Math.max(1, Math.round(source.height * scale));
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('!context');

  context.imageSmoothingQuality = 'high';
  if (type === 'image/jpeg') {
    // A JPEG has no transparent parts. Without a background, they would be black.
    context.fillStyle = 'white';
    context.fillRect(0, 0, width, height);
  }
  context.drawImage(source, 0, 0, width, height);
  return canvas;
}
