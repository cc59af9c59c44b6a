import {
  drawLotteryBanner,
  drawTemplate,
  lotteryBanner,
  templateDuration,
  templateSounds,
  templates,
  type Modifications,
  type Template,
} from '@common/posts/templates';
import type { RenderFields } from '@common/wire/vimbly';
import mp4 from 'h264-mp4-encoder';
import sharp from 'sharp';
import { replaceTextsByShapes } from './outlines';
import { addSounds } from './soundtrack';
import { VideoFrames } from './video-frames';

/**
 * A picture or video to draw. It contains all files that are needed, because the thread that draws it can’t read the
 * server’s data.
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

/** The largest number of frames in a video. Long videos get fewer per second. */
const MAX_FRAMES = 2000;
/** The largest width or height of a picture in a post, in pixels. */
const MAX_PHOTO_SIZE = 1400;

interface Size {
  width: number;
  height: number;
}

/** Draws a template at a time of its animation, in seconds. Returns the SVG. */
type DrawFrame = (time: number) => Promise<string>;

export async function render(job: RenderJob): Promise<Uint8Array> {
  const template = templates.find(({ id }) => id === job.template_id);
  const isBanner = job.template_id === lotteryBanner.id;
  if (!template && !isBanner) throw new RenderError('We can’t find this template');

  const size = outputSize(template ?? lotteryBanner, job);
  const media = await PostMedia.open(job.pictures);
  const drawFrame = async (time: number) => {
    const svg = template
      ? drawTemplate(template, job.modifications, time)
      : drawLotteryBanner(job.modifications);
    const svgWithMedia = await media.embed(resizeSvg(svg, size));
    return replaceTextsByShapes(svgWithMedia);
  };
  try {
    if (template && job.output_format === 'mp4') return await renderVideo(template, job, size, drawFrame);

    const time = parseFloat(job.snapshot_time ?? '') || (template?.stillTime ?? 0);
    const svg = await drawFrame(time);
    return await sharp(Buffer.from(svg)).png().toBuffer();
  } finally {
    media.close();
  }
}

/**
 * The size of the finished picture or video. It is as large as the job allows. Videos need an even number of pixels.
 */
function outputSize({ width, height }: Size, job: RenderJob): Size {
  const { max_width = Infinity, max_height = Infinity, render_scale = 1 } = job;
  const scale = Math.min(max_width / width, max_height / height, render_scale, 1);
  const toEvenPixels = (length: number) => Math.max(2, 2 * Math.round((length * scale) / 2));
  return { width: toEvenPixels(width), height: toEvenPixels(height) };
}

const resizeSvg = (svg: string, { width, height }: Size) =>
  svg.replace(/width="\d+" height="\d+"/, `width="${width}" height="${height}"`);

async function renderVideo(
  template: Template,
  job: RenderJob,
  size: Size,
  drawFrame: DrawFrame,
): Promise<Uint8Array> {
  const duration = templateDuration(template, job.modifications);
  const silentVideo = await encodeVideo(drawFrame, size, duration, job.frame_rate ?? 25);
  const sounds = templateSounds(template, job.modifications).flatMap(({ source, ...sound }) => {
    const content = job.pictures.get(source);
    return content ? [{ ...sound, content }] : [];
  });
  return addSounds(silentVideo, sounds);
}

async function encodeVideo(
  drawFrame: DrawFrame,
  size: Size,
  duration: number,
  wantedFrameRate: number,
): Promise<Uint8Array> {
  const possibleFrameRate = Math.floor(MAX_FRAMES / duration);
  const frameRate = Math.max(1, Math.min(wantedFrameRate, possibleFrameRate));
  const frameCount = Math.min(MAX_FRAMES, Math.round(duration * frameRate));
  const encoder = await mp4.createH264MP4Encoder();
  try {
    const quality = { quantizationParameter: 24, speed: 8, groupOfPictures: 50 };
    Object.assign(encoder, { ...size, frameRate, ...quality });
    encoder.initialize();
    let previousSvg = '';
    let pixels = Buffer.alloc(0);
    for (let index = 0; index < frameCount; index++) {
      const svg = await drawFrame(index / frameRate);
      // Often, a frame is the same as the one before it. Then use the same pixels again.
      if (svg !== previousSvg) {
        pixels = await sharp(Buffer.from(svg)).ensureAlpha().raw().toBuffer();
      }
      previousSvg = svg;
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
/**
 * Finds the links to photos and videos in a drawing. The link to a video ends with the second that is shown, as in
 * “match.mp4#t=2.5”.
 */
const MEDIA_LINK = /href="([^"#]+)(?:#t=([\d.]+)|#[^"]*)?"/g;

/** The photos and videos in a post, which become part of its drawing. */
class PostMedia {
  private constructor(
    private readonly photos: ReadonlyMap<string, string>,
    private readonly videos: ReadonlyMap<string, VideoFrames>,
  ) {}

  static async open(files: RenderJob['pictures']): Promise<PostMedia> {
    const photos = new Map<string, string>();
    const videos = new Map<string, VideoFrames>();
    for (const [address, content] of files) {
      const isVideo = /\.(mp4|webm|mov|m4v)$/i.test(address);
      try {
        if (isVideo) {
          videos.set(address, await VideoFrames.open(content));
        } else {
          photos.set(address, await photoDataUrl(content));
        }
      } catch {
        throw new RenderError(address);
      }
    }
    return new PostMedia(photos, videos);
  }

  /** Replaces the links to photos and videos by the pictures themselves. */
  async embed(svg: string): Promise<string> {
    const pictures = new Map<string, string>();
    for (const [link, address = '', time] of svg.matchAll(MEDIA_LINK)) {
      const picture = await this.findPicture(decodeEntities(address), Number(time) || 0);
      pictures.set(link, `href="${picture || EMPTY_IMAGE_URL}"`);
    }
    return svg.replace(MEDIA_LINK, (link) => pictures.get(link) ?? link);
  }

  private async findPicture(address: string, time: number): Promise<string | undefined> {
    const video = this.videos.get(address);
    return video ? video.pictureAt(time) : this.photos.get(address);
  }

  close(): void {
    for (const video of this.videos.values()) {
      video.close();
    }
  }
}

/** Encodes a photo, so that it can be a part of the drawing. Large photos are made smaller. */
async function photoDataUrl(content: Uint8Array): Promise<string> {
  const photo = sharp(content, { density: 150 }).rotate();
  const { hasAlpha } = await photo.metadata();
  const smallPhoto = photo.resize(MAX_PHOTO_SIZE, MAX_PHOTO_SIZE, {
    fit: 'inside',
    withoutEnlargement: true,
  });
  if (hasAlpha) {
    const png = await smallPhoto.png({ compressionLevel: 1 }).toBuffer();
    return `data:image/png;base64,${png.toString('base64')}`;
  }
  const jpeg = await smallPhoto.jpeg({ quality: 92 }).toBuffer();
  return `data:image/jpeg;base64,${jpeg.toString('base64')}`;
}
