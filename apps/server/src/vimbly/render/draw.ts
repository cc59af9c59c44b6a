import { drawTemplate, duration, type Modifications, templates } from '@common/posts/templates';
import type { RenderFields } from '@common/wire/vimbly';
import mp4 from 'h264-mp4-encoder';
import sharp from 'sharp';
import { outlined } from './outlines';

/** What is drawn, with the pictures that it names: everything a thread of its own needs. */
export interface RenderJob extends Pick<
  RenderFields,
  | 'template_id'
  | 'output_format'
  | 'max_width'
  | 'max_height'
  | 'render_scale'
  | 'frame_rate'
  | 'snapshot_time'
> {
  modifications: Modifications;
  /** By their addresses. */
  pictures: ReadonlyMap<string, Uint8Array>;
}

/** Says in words for the person why something can't be drawn. */
export class RenderError extends Error {
  override readonly name = 'RenderError';
}

const MOST_FRAMES = 2000;
/** No picture shows more of itself in a poster. */
const LONGEST = 1400;

export async function render(job: RenderJob): Promise<Uint8Array> {
  const template = templates.find(({ id }) => id === job.template_id);
  if (!template) throw new RenderError('There is no such template');
  const { width, height } = template;
  const scale = Math.min(
    (job.max_width ?? Infinity) / width,
    (job.max_height ?? Infinity) / height,
    job.render_scale ?? 1,
    1,
  );
  const even = (pixels: number) => Math.max(2, 2 * Math.round((pixels * scale) / 2));
  const size = { width: even(width), height: even(height) };
  const pictures = new Map<string, string>();
  for (const [address, content] of job.pictures) pictures.set(address, await embedded(address, content));
  const frame = (time: number) => {
    const svg = drawTemplate(template, job.modifications, time)
      .replace(/width="\d+" height="\d+"/, `width="${size.width}" height="${size.height}"`)
      .replace(
        /href="([^"#][^"#]*)(#[^"]*)?"/g,
        (_, address: string) => `href="${pictures.get(plain(address)) ?? blank}"`,
      );
    return outlined(svg);
  };
  if (job.output_format === 'png') {
    const time = parseFloat(job.snapshot_time ?? '') || template.still;
    return sharp(Buffer.from(frame(time)))
      .png()
      .toBuffer();
  }
  return film(frame, size, duration(template, job.modifications), job.frame_rate ?? 25);
}

async function film(
  frame: (time: number) => string,
  { width, height }: { width: number; height: number },
  seconds: number,
  frameRate: number,
): Promise<Uint8Array> {
  const encoder = await mp4.createH264MP4Encoder();
  try {
    Object.assign(encoder, {
      width,
      height,
      frameRate,
      quantizationParameter: 24,
      speed: 8,
      groupOfPictures: 50,
    });
    encoder.initialize();
    let [last, pixels] = ['', Buffer.alloc(0)];
    const frames = Math.min(MOST_FRAMES, Math.round(seconds * frameRate));
    for (let index = 0; index < frames; index++) {
      const svg = frame(index / frameRate);
      // Most of the time nothing moves.
      if (svg !== last) pixels = await sharp(Buffer.from(svg)).ensureAlpha().raw().toBuffer();
      last = svg;
      encoder.addFrameRgba(pixels);
    }
    encoder.finalize();
    return encoder.FS.readFile(encoder.outputFilename);
  } finally {
    encoder.delete();
  }
}

const blank = 'data:image/svg+xml,%3Csvg xmlns=%22http://www.w3.org/2000/svg%22/%3E';
const plain = (text: string) => text.replaceAll('&amp;', '&').replaceAll('&#39;', "'");

/** A picture as part of the poster, no larger than it shows. */
async function embedded(address: string, content: Uint8Array): Promise<string> {
  try {
    const picture = sharp(content, { density: 150 }).rotate();
    const { hasAlpha } = await picture.metadata();
    const small = picture.resize(LONGEST, LONGEST, { fit: 'inside', withoutEnlargement: true });
    const [type, data] = hasAlpha
      ? ['png', await small.png({ compressionLevel: 1 }).toBuffer()]
      : ['jpeg', await small.jpeg({ quality: 92 }).toBuffer()];
    return `data:image/${type};base64,${data.toString('base64')}`;
  } catch {
    throw new RenderError(address);
  }
}
