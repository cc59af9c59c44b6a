import { wait } from '@common/wait';
import type { EncodedPacket, EncodedPacketSink } from 'mediabunny';
import sharp from 'sharp';

type Codecs = typeof import('@napi-rs/webcodecs');
type Frame = InstanceType<Codecs['VideoFrame']>;

const MICROSECONDS = 1_000_000;
/** Drawings name the time in hundredths of a second, so a picture may be due a little earlier. */
const ROUNDING = 0.006;
/** How many pictures are decoded in advance. Each takes several megabytes. */
const DECODED_IN_ADVANCE = 12;

/** Reads pictures from a video, in the order in which a post needs them. */
export class VideoFrames {
  private decoder?: InstanceType<Codecs['VideoDecoder']>;
  private packets?: AsyncGenerator<EncodedPacket, void, unknown>;
  private decodedFrames: Frame[] = [];
  /**
   * Decodes the transparency of a video without a background. It is stored as a second video, in which light parts are
   * opaque.
   */
  private maskDecoder?: InstanceType<Codecs['VideoDecoder']>;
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
    if (!this.packets || (this.lastPicture && time < this.lastPicture.time - 0.001)) {
      await this.startAt(time);
    }
    let latest: Frame | undefined;
    for (;;) {
      const [next] = this.decodedFrames;
      const isFirst = !latest && !this.lastPicture;
      if (next && (isFirst || next.timestamp <= (time + ROUNDING) * MICROSECONDS)) {
        if (latest) {
          this.closeFrame(latest);
        }
        latest = this.decodedFrames.shift();
      } else if (next || !(await this.decodeMore())) break;
    }
    if (latest) {
      const picture = await frameDataUrl(latest, this.maskFrames.get(latest.timestamp));
      this.lastPicture = { time, picture };
      this.closeFrame(latest);
    }
    return this.lastPicture?.picture ?? '';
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

  private createDecoder(output: (frame: Frame) => void) {
    const decoder = new this.codecs.VideoDecoder({ output, error: (error) => (this.decodingError = error) });
    decoder.configure(this.config as never);
    return decoder;
  }

  private async startAt(time: number): Promise<void> {
    this.close();
    this.lastPicture = undefined;
    this.decoder = this.createDecoder((frame) => this.decodedFrames.push(frame));
    const first = await this.sink.getKeyPacket(time, { verifyKeyPackets: true });
    this.packets = this.sink.packets(first ?? undefined);
  }

  /** Decodes the next pictures. Returns false at the end. */
  private async decodeMore(): Promise<boolean> {
    const { decoder, packets } = this;
    if (!decoder || !packets) return false;

    for (let count = 0; count < DECODED_IN_ADVANCE; count++) {
      const { value, done } = await packets.next();
      if (done) {
        await Promise.all([decoder.flush(), this.maskDecoder?.flush()]);
        this.packets = noPackets();
        return this.decodedFrames.length > 0;
      }
      if (!value) break;
      const { type, data, microsecondTimestamp: timestamp, microsecondDuration: duration } = value;
      const chunk = (data: Uint8Array) =>
        new this.codecs.EncodedVideoChunk({ type, data, timestamp, duration });
      decoder.decode(chunk(data));
      const { alpha } = value.sideData;
      if (!alpha) continue;
      this.maskDecoder ??= this.createDecoder((frame) => this.maskFrames.set(frame.timestamp, frame));
      this.maskDecoder.decode(chunk(alpha));
    }
    // The decoder works in the background.
    while ((decoder.decodeQueueSize || this.maskDecoder?.decodeQueueSize) && !this.decodingError) {
      await wait(1);
    }
    if (this.decodingError) throw this.decodingError;
    return true;
  }
}

async function* noPackets(): AsyncGenerator<EncodedPacket, void, unknown> {}

async function frameDataUrl(frame: Frame, mask?: Frame): Promise<string> {
  const pixels = new Uint8Array(frame.allocationSize({ format: 'RGBA' }));
  await frame.copyTo(pixels, { format: 'RGBA' });
  const { width = 0, height = 0 } = frame.visibleRect ?? {};
  if (mask) {
    const planes = new Uint8Array(mask.allocationSize());
    const [{ offset, stride } = { offset: 0, stride: width }] = await mask.copyTo(planes);
    for (let pixel = 0; pixel < width * height; pixel++) {
      pixels[pixel * 4 + 3] = planes[offset + Math.floor(pixel / width) * stride + (pixel % width)] ?? 255;
    }
  }
  const picture = sharp(pixels, { raw: { width, height, channels: 4 } }).resize(1080, 1080, {
    fit: 'inside',
    withoutEnlargement: true,
  });
  const [type, data] = mask
    ? ['png', await picture.png({ compressionLevel: 1 }).toBuffer()]
    : ['jpeg', await picture.jpeg({ quality: 88 }).toBuffer()];
  return `data:image/${type};base64,${data.toString('base64')}`;
}
