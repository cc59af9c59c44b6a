import {
  ALL_FORMATS,
  BufferSource,
  BufferTarget,
  EncodedAudioPacketSource,
  EncodedPacket,
  EncodedPacketSink,
  EncodedVideoPacketSource,
  Input,
  Mp4OutputFormat,
  Output,
} from 'mediabunny';

/** The sound of a video within a post. All times are in seconds, and the full volume is 1. */
export interface Sound {
  content: Uint8Array;
  /**
   * `at` is when the sound begins in the post, `from` is where it begins in the video, and `length` is how long it
   * lasts.
   */
  at: number;
  from: number;
  length: number;
  volume: number;
}

const SAMPLE_RATE = 48_000;
const MICROSECONDS = 1_000_000;

/**
 * Adds sounds to a video that has none. It also corrects the encoder’s marks that say which pictures can be shown on
 * their own. Otherwise, the video would turn grey when somebody jumps to another place.
 */
export async function addSounds(video: Uint8Array, sounds: readonly Sound[]): Promise<Uint8Array> {
  const picture = await new Input({
    formats: ALL_FORMATS,
    source: new BufferSource(video),
  }).getPrimaryVideoTrack();
  const decoderConfig = await picture?.getDecoderConfig();
  if (!picture || !decoderConfig) return video;

  const mixed = await mixSounds(sounds, await picture.computeDuration());
  const output = new Output({
    format: new Mp4OutputFormat({ fastStart: 'in-memory' }),
    target: new BufferTarget(),
  });
  const [images, track] = [new EncodedVideoPacketSource('avc'), new EncodedAudioPacketSource('aac')];
  output.addVideoTrack(images);
  if (mixed) {
    output.addAudioTrack(track);
  }
  await output.start();
  let meta: { decoderConfig: VideoDecoderConfig } | undefined = { decoderConfig };
  const packets = new EncodedPacketSink(picture).packets(undefined, undefined, { verifyKeyPackets: true });
  for await (const packet of packets) {
    await images.add(packet, meta);
    meta = undefined;
  }
  if (mixed) {
    await encodeAudio(mixed, track);
  }
  await output.finalize();
  return new Uint8Array(output.target.buffer as ArrayBuffer);
}

async function encodeAudio(mixed: Float32Array, track: EncodedAudioPacketSource): Promise<void> {
  const { AudioData, AudioEncoder } = await import('@napi-rs/webcodecs');
  const heard: [EncodedPacket, unknown][] = [];
  const encoder = new AudioEncoder({
    output: (chunk, described) => {
      const data = new Uint8Array(chunk.byteLength);
      chunk.copyTo(data);
      const [time, duration] = [chunk.timestamp / MICROSECONDS, (chunk.duration ?? 0) / MICROSECONDS];
      heard.push([new EncodedPacket(data, chunk.type, time, duration), described]);
    },
    error: (error) => console.error(error),
  });
  encoder.configure({ codec: 'mp4a.40.2', sampleRate: SAMPLE_RATE, numberOfChannels: 2, bitrate: 128_000 });
  const frames = mixed.length / 2;
  for (let start = 0; start < frames; start += 1024) {
    const numberOfFrames = Math.min(1024, frames - start);
    const data = mixed.slice(2 * start, 2 * (start + numberOfFrames));
    const timestamp = Math.round((start / SAMPLE_RATE) * MICROSECONDS);
    const piece = {
      format: 'f32',
      sampleRate: SAMPLE_RATE,
      numberOfChannels: 2,
      numberOfFrames,
      timestamp,
      data,
    };
    encoder.encode(new AudioData(piece as never));
  }
  await encoder.flush();
  for (const [packet, described] of heard) {
    await track.add(packet, described as never);
  }
}

/** Mixes all sounds, with alternating values for left and right. Returns undefined if there is no sound. */
async function mixSounds(sounds: readonly Sound[], length: number): Promise<Float32Array | undefined> {
  const mixed = new Float32Array(Math.ceil(length * SAMPLE_RATE) * 2);
  let isHeard = false;
  for (const sound of sounds) {
    const { at, from, volume } = sound;
    const end = Math.min(at + sound.length, length);
    for await (const { time, rate, left, right } of decodeSound(sound)) {
      isHeard = true;
      const start = at + time - from;
      const frames = Math.floor((left.length / rate) * SAMPLE_RATE);
      for (let index = 0; index < frames; index++) {
        const place = Math.round(start * SAMPLE_RATE) + index;
        if (place < at * SAMPLE_RATE || place >= end * SAMPLE_RATE) continue;
        const read = Math.floor((index / SAMPLE_RATE) * rate);
        mixed[2 * place] = (mixed[2 * place] ?? 0) + (left[read] ?? 0) * volume;
        mixed[2 * place + 1] = (mixed[2 * place + 1] ?? 0) + (right[read] ?? 0) * volume;
      }
    }
  }
  return isHeard ? mixed : undefined;
}

interface DecodedAudio {
  time: number;
  rate: number;
  left: Float32Array;
  right: Float32Array;
}

async function* decodeSound({ content, from, length }: Sound): AsyncGenerator<DecodedAudio> {
  const { AudioDecoder, EncodedAudioChunk } = await import('@napi-rs/webcodecs');
  const input = new Input({ formats: ALL_FORMATS, source: new BufferSource(content) });
  const track = await input.getPrimaryAudioTrack();
  const config = await track?.getDecoderConfig();
  if (!track || !config) return;

  const pieces: DecodedAudio[] = [];
  const decoder = new AudioDecoder({
    output: (data) => {
      const channel = (planeIndex: number) => {
        const samples = new Float32Array(data.numberOfFrames);
        data.copyTo(samples, { planeIndex, format: 'f32-planar' });
        return samples;
      };
      const left = channel(0);
      const right = data.numberOfChannels > 1 ? channel(1) : left;
      pieces.push({ time: data.timestamp / MICROSECONDS, rate: data.sampleRate, left, right });
      data.close();
    },
    error: (error) => console.error(error),
  });
  decoder.configure(config as never);
  const sink = new EncodedPacketSink(track);
  for await (const packet of sink.packets((await sink.getPacket(from)) ?? undefined)) {
    if (packet.timestamp > from + length) break;
    const { type, data, microsecondTimestamp: timestamp, microsecondDuration: duration } = packet;
    decoder.decode(new EncodedAudioChunk({ type, data, timestamp, duration }));
  }
  await decoder.flush();
  decoder.close();
  yield* pieces;
}
