import { wait } from '@common/wait';
import type { EncodedPacket, EncodedPacketSink } from 'mediabunny';
import sharp from 'sharp';

type Codecs = typeof import('@napi-rs/webcodecs');
type Frame = InstanceType<Codecs['VideoFrame']>;
type Decoder = InstanceType<Codecs['VideoDecoder']>;

/** Videos count their time in microseconds. */
const MICROSECONDS = 1_000_000;
/**
 * The times in a drawing are rounded to hundredths of a second. So a picture may begin slightly after the rounded time,
 * by up to this many seconds.
 */
const ROUNDING_SECONDS = 0.006;
/** How many pictures are decoded in advance. Each takes several megabytes. */
const DECODED_IN_ADVANCE = 12;
/** The largest width or height of a picture, in pixels. */
const MAX_PICTURE_SIZE = 1080;

/**
 * Reads single pictures from a video, to draw them in a post for social media. This is fast as long as each picture
 * comes later in the video than the previous one.
 */
export class VideoFrames {
  private decoder?: Decoder;
  private packets?: AsyncGenerator<EncodedPacket, void, unknown>;
  private decodedFrames: Frame[] = [];
  /**
   * Decodes the transparency of a video without a background. The file contains it as a second video, in which the
   * opaque parts are light.
   */
  private maskDecoder?: Decoder;
  private readonly maskFrames = new Map<number, Frame>();
  private lastPicture?: { time: number; picture: string };
  private decodingError?: Error;

  private constructor(
    private readonly codecs: Codecs,
    private readonly sink: EncodedPacketSink,
    private readonly config: VideoDecoderConfig,
  ) {}

  /** Opens a video. It fails if the file isn’t a video, or if this computer can’t decode it. */
  static async open(content: Uint8Array): Promise<VideoFrames> {
    const codecs = await import('@napi-rs/webcodecs');
    const { ALL_FORMATS, BufferSource, EncodedPacketSink, Input } = await import('mediabunny');
    const input = new Input({ formats: ALL_FORMATS, source: new BufferSource(content) });
    const track = await input.getPrimaryVideoTrack();
    const config = await track?.getDecoderConfig();
    if (!track || !config) throw new Error('This film has no pictures');
    return new VideoFrames(codecs, new EncodedPacketSink(track), config);
  }

  /** Returns the picture at a time in seconds, encoded for the drawing. After the end, it is the last picture. */
  async pictureAt(time: number): Promise<string> {
    const isBeforeLastPicture = !!this.lastPicture && time < this.lastPicture.time - 0.001;
    if (!this.packets || isBeforeLastPicture) {
      await this.startAt(time);
    }
    const frame = await this.takeFrame(time);
    if (frame) {
      const picture = await frameDataUrl(frame, this.maskFrames.get(frame.timestamp));
      this.lastPicture = { time, picture };
      this.closeFrame(frame);
    }
    return this.lastPicture?.picture ?? '';
  }

  /** Returns the frame that is visible at this time. Undefined if it is the same as in the last call. */
  private async takeFrame(time: number): Promise<Frame | undefined> {
    let visibleFrame: Frame | undefined;
    let nextFrame = await this.findNextFrame();
    while (nextFrame) {
      const hasPicture = !!visibleFrame || !!this.lastPicture;
      const hasBegun = nextFrame.timestamp <= (time + ROUNDING_SECONDS) * MICROSECONDS;
      if (hasPicture && !hasBegun) break;

      if (visibleFrame) {
        this.closeFrame(visibleFrame);
      }
      visibleFrame = nextFrame;
      this.decodedFrames.shift();
      nextFrame = await this.findNextFrame();
    }
    return visibleFrame;
  }

  private async findNextFrame(): Promise<Frame | undefined> {
    let hasMore = true;
    while (!this.decodedFrames.length && hasMore) {
      hasMore = await this.decodeMore();
    }
    return this.decodedFrames[0];
  }

  close(): void {
    for (const frame of [...this.decodedFrames, ...this.maskFrames.values()]) {
      frame.close();
    }
    this.decodedFrames = [];
    this.maskFrames.clear();
    for (const decoder of [this.decoder, this.maskDecoder]) {
      if (decoder?.state === 'configured') {
        decoder.close();
      }
    }
    this.maskDecoder = undefined;
  }

  private closeFrame(frame: Frame): void {
    this.maskFrames.get(frame.timestamp)?.close();
    this.maskFrames.delete(frame.timestamp);
    frame.close();
  }

  private createDecoder(onFrame: (frame: Frame) => void): Decoder {
    const decoder = new this.codecs.VideoDecoder({
      output: onFrame,
      error: (error) => {
        this.decodingError = error;
      },
    });
    decoder.configure(this.config as never);
    return decoder;
  }

  private async startAt(time: number): Promise<void> {
    this.close();
    this.lastPicture = undefined;
    this.decoder = this.createDecoder((frame) => this.decodedFrames.push(frame));
    const firstPacket = await this.sink.getKeyPacket(time, { verifyKeyPackets: true });
    this.packets = this.sink.packets(firstPacket ?? undefined);
  }

  /** Decodes the next pictures. Returns false at the end. */
  private async decodeMore(): Promise<boolean> {
    const { decoder, packets } = this;
    if (!decoder || !packets) return false;

    for (let count = 0; count < DECODED_IN_ADVANCE; count++) {
      const { value: packet, done } = await packets.next();
      if (done) {
        await Promise.all([decoder.flush(), this.maskDecoder?.flush()]);
        this.packets = noPackets();
        return this.decodedFrames.length > 0;
      }
      if (!packet) break;
      this.decodePacket(decoder, packet);
    }
    await this.waitForDecoders(decoder);
    return true;
  }

  private decodePacket(decoder: Decoder, packet: EncodedPacket): void {
    const { type, microsecondTimestamp: timestamp, microsecondDuration: duration } = packet;
    const createChunk = (data: Uint8Array) =>
      new this.codecs.EncodedVideoChunk({ type, data, timestamp, duration });
    decoder.decode(createChunk(packet.data));
    const { alpha } = packet.sideData;
    if (alpha) {
      this.maskDecoder ??= this.createDecoder((frame) => this.maskFrames.set(frame.timestamp, frame));
      this.maskDecoder.decode(createChunk(alpha));
    }
  }

  private async waitForDecoders(decoder: Decoder): Promise<void> {
    const isBusy = () => decoder.decodeQueueSize > 0 || !!this.maskDecoder?.decodeQueueSize;
    while (isBusy() && !this.decodingError) {
      await wait(1);
    }
    if (this.decodingError) throw this.decodingError;
  }
}

async function* noPackets(): AsyncGenerator<EncodedPacket, void, unknown> {}

/** Encodes a frame, so that it can be a part of the drawing. `mask` contains the transparency of the frame. */
async function frameDataUrl(frame: Frame, mask?: Frame): Promise<string> {
  const pixels = new Uint8Array(frame.allocationSize({ format: 'RGBA' }));
  await frame.copyTo(pixels, { format: 'RGBA' });
  const { width = 0, height = 0 } = frame.visibleRect ?? {};
  if (mask) {
    await copyTransparency(mask, pixels, width, height);
  }
  const picture = sharp(pixels, { raw: { width, height, channels: 4 } });
  const smallPicture = picture.resize(MAX_PICTURE_SIZE, MAX_PICTURE_SIZE, {
    fit: 'inside',
    withoutEnlargement: true,
  });
  if (mask) {
    const png = await smallPicture.png({ compressionLevel: 1 }).toBuffer();
    return `data:image/png;base64,${png.toString('base64')}`;
  }
  const jpeg = await smallPicture.jpeg({ quality: 88 }).toBuffer();
  return `data:image/jpeg;base64,${jpeg.toString('base64')}`;
}

/** Copies the brightness of the mask into the opacity of the frame. The opacity is the fourth value of each pixel. */
async function copyTransparency(
  mask: Frame,
  pixels: Uint8Array,
  width: number,
  height: number,
): Promise<void> {
  const maskValues = new Uint8Array(mask.allocationSize());
  const [brightness = { offset: 0, stride: width }] = await mask.copyTo(maskValues);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const opacity = maskValues[brightness.offset + y * brightness.stride + x] ?? 255;
      pixels[4 * (y * width + x) + 3] = opacity;
    }
  }
}
