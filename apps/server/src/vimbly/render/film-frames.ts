/*
 * Turns a video file into encoded still pictures for the times a caller asks for. Packets are
 * decoded in batches and wait in a queue, from which `at` takes frames; a step back in time starts
 * again at a key packet. Calls share the queue and the packet reader, so one call of `at` has to
 * finish before the next begins. Decoded frames hold memory that must be released by hand, so each
 * is closed after use or when the film closes.
 */
import { wait } from '@common/wait';
import type { EncodedPacket, EncodedPacketSink } from 'mediabunny';
import sharp from 'sharp';

type Codecs = typeof import('@napi-rs/webcodecs');
type Frame = InstanceType<Codecs['VideoFrame']>;

/**
 * Frames carry their timestamps in microseconds, so 2.5 seconds is 2,500,000.
 */
const second = 1_000_000;
/** How many pictures are decoded in advance. Each takes several megabytes. */
const AHEAD = 12;

/** Reads pictures from a video, in the order in which a post needs them. */
export class FilmFrames {
  private decoder?: InstanceType<Codecs['VideoDecoder']>;
  private packets?: AsyncGenerator<EncodedPacket, void, unknown>;
  /**
   * Decoded frames that no call has used yet, earliest first. This class owns them until `drop` or
   * `close`.
   */
  private ready: Frame[] = [];
  /**
   * Decodes the transparency of a video without a background. It is stored as a second video, in which light parts are
   * opaque.
   */
  private masks?: InstanceType<Codecs['VideoDecoder']>;
  /**
   * The key is the timestamp that a mask shares with its colour frame.
   */
  private readonly masked = new Map<number, Frame>();
  /**
   * `time` is the time that was asked for, not the timestamp of the frame.
   */
  private shown?: { time: number; picture: string };
  /**
   * The decoders report errors through a callback, which can’t throw to the caller. The error is
   * kept here until `read` throws it.
   */
  private fault?: Error;

  private constructor(
    private readonly codecs: Codecs,
    private readonly sink: EncodedPacketSink,
    private readonly config: VideoDecoderConfig,
  ) {}

  /** Opens a video. It fails if the file isn’t a video, or if this computer can’t decode it. */
  static async open(content: Uint8Array): Promise<FilmFrames> {
    const codecs = await import('@napi-rs/webcodecs');
    const { ALL_FORMATS, BufferSource, EncodedPacketSink, Input } = await import('mediabunny');
    const input = new Input({ formats: ALL_FORMATS, source: new BufferSource(content) });
    const track = await input.getPrimaryVideoTrack();
    const config = await track?.getDecoderConfig();
    if (!track || !config) throw new Error('This film has no pictures');
    return new FilmFrames(codecs, new EncodedPacketSink(track), config);
  }

  /** Returns the picture at a time in seconds, encoded for the drawing. After the end, it is the last picture. */
  async at(time: number): Promise<string> {
    // Packets can only be read forwards, so an earlier time needs a new start. The tolerance of a
    // millisecond keeps rounding differences from causing one.
    if (!this.packets || (this.shown && time < this.shown.time - 0.001)) {
      await this.start(time);
    }
    let latest: Frame | undefined;
    for (;;) {
      const [next] = this.ready;
      if (next && (!latest || next.timestamp <= time * second)) {
        // A later frame also fits, so the one before it is skipped and its memory released.
        if (latest) {
          this.drop(latest);
        }
        latest = this.ready.shift();
      } else if (next || !(await this.read())) break;
    }
    if (latest) {
      const picture = await embedded(latest, this.masked.get(latest.timestamp));
      this.shown = { time, picture };
      this.drop(latest);
    }
    // Without a new frame, as after the end of the film, the previous picture is used again.
    return this.shown?.picture ?? '';
  }

  /**
   * Also runs at each start, so it has to leave the object ready for another pass.
   */
  close(): void {
    for (const frame of [...this.ready, ...this.masked.values()]) {
      frame.close();
    }
    this.ready = [];
    this.masked.clear();
    for (const decoder of [this.decoder, this.masks]) {
      // Closing a decoder twice throws an error, and a decoder that has failed is closed already.
      if (decoder?.state === 'configured') {
        decoder.close();
      }
    }
    // `read` creates this decoder only if there is none, so a closed one must not stay here.
    this.masks = undefined;
  }

  private drop(frame: Frame): void {
    this.masked.get(frame.timestamp)?.close();
    this.masked.delete(frame.timestamp);
    frame.close();
  }

  private decode(output: (frame: Frame) => void) {
    const decoder = new this.codecs.VideoDecoder({ output, error: (error) => (this.fault = error) });
    decoder.configure(this.config as never);
    return decoder;
  }

  private async start(time: number): Promise<void> {
    this.close();
    this.shown = undefined;
    this.decoder = this.decode((frame) => this.ready.push(frame));
    // Decoding can only begin at a key packet, because other packets build on earlier ones. If
    // there is none at or before this time, reading begins with the first packet.
    const first = await this.sink.getKeyPacket(time, { verifyKeyPackets: true });
    this.packets = this.sink.packets(first ?? undefined);
  }

  /** Decodes the next pictures. Returns false at the end. */
  private async read(): Promise<boolean> {
    const { decoder, packets } = this;
    if (!decoder || !packets) return false;

    for (let count = 0; count < AHEAD; count++) {
      const { value, done } = await packets.next();
      if (done) {
        // Decoders hold some frames back. Flushing delivers these last ones to the queue, so there
        // may still be pictures after the last packet.
        await Promise.all([decoder.flush(), this.masks?.flush()]);
        this.packets = ended();
        return this.ready.length > 0;
      }
      if (!value) break;
      const { type, data, microsecondTimestamp: timestamp, microsecondDuration: duration } = value;
      // The colour and its mask get the same timestamp, which later brings the two frames
      // together.
      const chunk = (data: Uint8Array) =>
        new this.codecs.EncodedVideoChunk({ type, data, timestamp, duration });
      decoder.decode(chunk(data));
      const { alpha } = value.sideData;
      if (!alpha) continue;
      // Films without transparency never need this second decoder.
      this.masks ??= this.decode((frame) => this.masked.set(frame.timestamp, frame));
      this.masks.decode(chunk(alpha));
    }
    // The decoder works in the background.
    while ((decoder.decodeQueueSize || this.masks?.decodeQueueSize) && !this.fault) {
      await wait(1);
    }
    if (this.fault) throw this.fault;
    return true;
  }
}

async function* ended(): AsyncGenerator<EncodedPacket, void, unknown> {}

async function embedded(frame: Frame, mask?: Frame): Promise<string> {
  const pixels = new Uint8Array(frame.allocationSize({ format: 'RGBA' }));
  await frame.copyTo(pixels, { format: 'RGBA' });
  const { width = 0, height = 0 } = frame.visibleRect ?? {};
  if (mask) {
    const planes = new Uint8Array(mask.allocationSize());
    const [{ offset, stride } = { offset: 0, stride: width }] = await mask.copyTo(planes);
    // The first plane of the mask holds its brightness, which becomes the fourth byte of each RGBA
    // pixel. Rows can be padded: with a width of 100 and a stride of 128, pixel 250 is in row 2,
    // column 50, so its value is at `offset` + 306 and goes to byte 1003.
    for (let pixel = 0; pixel < width * height; pixel++) {
      pixels[pixel * 4 + 3] = planes[offset + Math.floor(pixel / width) * stride + (pixel % width)] ?? 255;
    }
  }
  const picture = sharp(pixels, { raw: { width, height, channels: 4 } }).resize(1080, 1080, {
    fit: 'inside',
    withoutEnlargement: true,
  });
  // JPEG can’t store transparency, so a frame with a mask becomes a PNG.
  const [type, data] = mask
    ? ['png', await picture.png({ compressionLevel: 1 }).toBuffer()]
    : ['jpeg', await picture.jpeg({ quality: 88 }).toBuffer()];
  return `data:image/${type};base64,${data.toString('base64')}`;
}
