import {
  drawLotteryBanner,
  drawTemplate,
  lotteryBanner,
  templateDuration,
  templateSounds,
  templates,
  type Modifications,
} from '@common/posts/templates';
import type { RenderFields } from '@common/wire/vimbly';
import mp4 from 'h264-mp4-encoder';
import sharp from 'sharp';
import { replaceTextsByShapes } from './outlines';
import { addSounds } from './soundtrack';
import { VideoFrames } from './video-frames';

/**
 * A picture or video to draw. It contains all files that are needed, because the drawing thread can’t read the server’s
 * data.
 */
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
  /** The pictures and videos in the post, by their address. */
  pictures: ReadonlyMap<string, Uint8Array>;
}

/** An error whose message tells the user why something can’t be drawn. */
export class RenderError extends Error {
  override readonly name = 'RenderError';
}

const MAX_FRAMES = 2000;
/** The largest width or height of a picture in a post, in pixels. */
const MAX_PHOTO_SIZE = 1400;

export async function render(job: RenderJob): Promise<Uint8Array> {
  const template = templates.find(({ id }) => id === job.template_id);
  const isBanner = job.template_id === lotteryBanner.id;
  if (!template && !isBanner) throw new RenderError('We can’t find this template');

  const { width, height } = template ?? lotteryBanner;
  const scale = Math.min(
    (job.max_width ?? Infinity) / width,
    (job.max_height ?? Infinity) / height,
    job.render_scale ?? 1,
    1,
  );
  const even = (pixels: number) => Math.max(2, 2 * Math.round((pixels * scale) / 2));
  const size = { width: even(width), height: even(height) };
  const media = await PostMedia.open(job.pictures);
  const frame = async (time: number) => {
    const drawn = template
      ? drawTemplate(template, job.modifications, time)
      : drawLotteryBanner(job.modifications);
    const svg = drawn.replace(/width="\d+" height="\d+"/, `width="${size.width}" height="${size.height}"`);
    return replaceTextsByShapes(await media.embed(svg));
  };
  try {
    if (template && job.output_format === 'mp4') {
      const made = await encodeVideo(
        frame,
        size,
        templateDuration(template, job.modifications),
        job.frame_rate ?? 25,
      );
      const heard = templateSounds(template, job.modifications).flatMap(({ source, ...sound }) => {
        const content = job.pictures.get(source);
        return content ? [{ ...sound, content }] : [];
      });
      return await addSounds(made, heard);
    }
    const time = parseFloat(job.snapshot_time ?? '') || (template?.stillTime ?? 0);
    return await sharp(Buffer.from(await frame(time)))
      .png()
      .toBuffer();
  } finally {
    media.close();
  }
}

async function encodeVideo(
  frame: (time: number) => Promise<string>,
  { width, height }: { width: number; height: number },
  seconds: number,
  wantedFrameRate: number,
): Promise<Uint8Array> {
  // Long videos get fewer pictures per second, so that they are complete.
  const frameRate = Math.max(1, Math.min(wantedFrameRate, Math.floor(MAX_FRAMES / seconds)));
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
    const frames = Math.min(MAX_FRAMES, Math.round(seconds * frameRate));
    for (let index = 0; index < frames; index++) {
      const svg = await frame(index / frameRate);
      // Often nothing has moved since the last picture, so it can be used again.
      if (svg !== last) {
        pixels = await sharp(Buffer.from(svg)).ensureAlpha().raw().toBuffer();
      }
      last = svg;
      encoder.addFrameRgba(pixels);
    }
    encoder.finalize();
    return encoder.FS.readFile(encoder.outputFilename);
  } finally {
    encoder.delete();
  }
}

const EMPTY_IMAGE_URL = 'data:image/svg+xml,%3Csvg xmlns=%22http://www.w3.org/2000/svg%22/%3E';
const decodeEntities = (text: string) => text.replaceAll('&amp;', '&').replaceAll('&#39;', "'");
const MEDIA_LINK = /href="([^"#]+)(?:#t=([\d.]+)|#[^"]*)?"/g;

/** The photos and videos in a post, which become part of its drawing. */
class PostMedia {
  private constructor(
    private readonly photos: ReadonlyMap<string, string>,
    private readonly videos: ReadonlyMap<string, VideoFrames>,
  ) {}

  static async open(contents: RenderJob['pictures']): Promise<PostMedia> {
    const [photos, videos] = [new Map<string, string>(), new Map<string, VideoFrames>()];
    for (const [name, content] of contents) {
      try {
        if (/\.(mp4|webm|mov|m4v)$/i.test(name)) {
          videos.set(name, await VideoFrames.open(content));
        } else {
          photos.set(name, await photoDataUrl(content));
        }
      } catch {
        throw new RenderError(name);
      }
    }
    return new PostMedia(photos, videos);
  }

  async embed(svg: string): Promise<string> {
    const shown = new Map<string, string>();
    for (const [whole, name = '', time] of svg.matchAll(MEDIA_LINK)) {
      const film = this.videos.get(decodeEntities(name));
      const picture = film ? await film.pictureAt(Number(time) || 0) : this.photos.get(decodeEntities(name));
      shown.set(whole, `href="${picture || EMPTY_IMAGE_URL}"`);
    }
    return svg.replace(MEDIA_LINK, (whole) => shown.get(whole) ?? whole);
  }

  close(): void {
    for (const film of this.videos.values()) {
      film.close();
    }
  }
}

/** Encodes a photo as a part of the drawing. It isn’t larger than necessary. */
async function photoDataUrl(content: Uint8Array): Promise<string> {
  const picture = sharp(content, { density: 150 }).rotate();
  const { hasAlpha } = await picture.metadata();
  const small = picture.resize(MAX_PHOTO_SIZE, MAX_PHOTO_SIZE, { fit: 'inside', withoutEnlargement: true });
  const [type, data] = hasAlpha
    ? ['png', await small.png({ compressionLevel: 1 }).toBuffer()]
    : ['jpeg', await small.jpeg({ quality: 92 }).toBuffer()];
  return `data:image/${type};base64,${data.toString('base64')}`;
}
