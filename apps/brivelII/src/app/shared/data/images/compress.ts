export interface Compression {
  picture: Blob;
  type: 'image/png' | 'image/jpeg';
  /** The quality of a JPEG, from 0 to 1. */
  quality: number;
  /** The maximum length of the longer side in pixels. */
  longest?: number;
  /** The maximum file size in bytes. It may be exceeded if the picture would lose too much quality. */
  target: number;
}

const steps = 10;

/** Compresses a picture, with lower quality and size in each step. It usually runs in a worker. */
export async function compress({ picture, type, quality, longest, target }: Compression): Promise<Blob> {
  const source = await createImageBitmap(picture);
  let scale = Math.min(1, (longest ?? Infinity) / Math.max(source.width, source.height));
  let best: Blob | undefined;
  for (let step = 0; step < steps && (!best || best.size > target); step++) {
    const canvas = new OffscreenCanvas(
      Math.max(1, Math.round(source.width * scale)),
      Math.max(1, Math.round(source.height * scale)),
    );
    const context = canvas.getContext('2d');
    if (!context) throw new Error('!context');
    context.imageSmoothingQuality = 'high';
    context.drawImage(source, 0, 0, canvas.width, canvas.height);
    best = await canvas.convertToBlob({ type, quality });
    // For a PNG, only the size can be reduced, because it has no quality setting.
    quality = Math.max(0.5, quality - 0.08);
    if (type === 'image/png' || quality === 0.5) {
      scale *= 0.85;
    }
  }
  source.close();
  return best as Blob;
}
