import {
  ALL_FORMATS,
  BufferSource,
  BufferTarget,
  EncodedAudioPacketSource,
  EncodedPacket,
  EncodedPacketSink,
  EncodedVideoPacketSource,
  Input,
  type InputVideoTrack,
  Mp4OutputFormat,
  Output,
} from 'mediabunny';

/** The sound of a video that is part of a post. All times are in seconds, and a volume of 1 is the full volume. */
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

type RawAudio = import('@napi-rs/webcodecs').AudioData;

const SAMPLE_RATE = 48_000;
/** Audio and video files count their time in microseconds. */
const MICROSECONDS = 1_000_000;
/** The encoder gets the sound in pieces of this number of samples. */
const SAMPLES_PER_PIECE = 1024;

/**
 * Adds sounds to a silent video. It also corrects the marks for key frames, because the encoder sets some of them
 * wrongly. With wrong marks, the picture would turn grey when somebody skips a part of the video.
 */
export async function addSounds(video: Uint8Array, sounds: readonly Sound[]): Promise<Uint8Array> {
  const input = new Input({ formats: ALL_FORMATS, source: new BufferSource(video) });
  const pictures = await input.getPrimaryVideoTrack();
  const decoderConfig = await pictures?.getDecoderConfig();
  if (!pictures || !decoderConfig) return video;

  const samples = await mixSounds(sounds, await pictures.computeDuration());
  const output = new Output({
    format: new Mp4OutputFormat({ fastStart: 'in-memory' }),
    target: new BufferTarget(),
  });
  const videoTrack = new EncodedVideoPacketSource('avc');
  const audioTrack = new EncodedAudioPacketSource('aac');
  output.addVideoTrack(videoTrack);
  if (samples) {
    output.addAudioTrack(audioTrack);
  }
  await output.start();
  await copyPictures(pictures, videoTrack, decoderConfig);
  if (samples) {
    await encodeAudio(samples, audioTrack);
  }
  await output.finalize();
  return new Uint8Array(output.target.buffer as ArrayBuffer);
}

async function copyPictures(
  pictures: InputVideoTrack,
  videoTrack: EncodedVideoPacketSource,
  decoderConfig: VideoDecoderConfig,
): Promise<void> {
  const sink = new EncodedPacketSink(pictures);
  let isFirst = true;
  for await (const packet of sink.packets(undefined, undefined, { verifyKeyPackets: true })) {
    // Only the first picture needs the description of the format.
    await videoTrack.add(packet, isFirst ? { decoderConfig } : undefined);
    isFirst = false;
  }
}

/** Encodes samples as AAC. The samples alternate between the left and the right channel. */
async function encodeAudio(samples: Float32Array, audioTrack: EncodedAudioPacketSource): Promise<void> {
  const { AudioData, AudioEncoder } = await import('@napi-rs/webcodecs');
  const encodedPieces: { packet: EncodedPacket; description: unknown }[] = [];
  const encoder = new AudioEncoder({
    output: (chunk, description) => {
      const data = new Uint8Array(chunk.byteLength);
      chunk.copyTo(data);
      const time = chunk.timestamp / MICROSECONDS;
      const duration = (chunk.duration ?? 0) / MICROSECONDS;
      encodedPieces.push({ packet: new EncodedPacket(data, chunk.type, time, duration), description });
    },
    error: (error) => console.error(error),
  });
  encoder.configure({
    codec: 'mp4a.40.2',
    sampleRate: SAMPLE_RATE,
    numberOfChannels: 2,
    bitrate: 128_000,
  });
  const sampleCount = samples.length / 2;
  for (let start = 0; start < sampleCount; start += SAMPLES_PER_PIECE) {
    const end = Math.min(start + SAMPLES_PER_PIECE, sampleCount);
    const piece = {
      format: 'f32',
      sampleRate: SAMPLE_RATE,
      numberOfChannels: 2,
      numberOfFrames: end - start,
      timestamp: Math.round((start / SAMPLE_RATE) * MICROSECONDS),
      data: samples.slice(2 * start, 2 * end),
    };
    encoder.encode(new AudioData(piece as never));
  }
  await encoder.flush();
  for (const { packet, description } of encodedPieces) {
    await audioTrack.add(packet, description as never);
  }
}

/**
 * Mixes all sounds of a video with this length in seconds. The samples alternate between the left and the right channel.
 * Returns undefined if there is no sound.
 */
async function mixSounds(sounds: readonly Sound[], videoLength: number): Promise<Float32Array | undefined> {
  const mixedSamples = new Float32Array(Math.ceil(videoLength * SAMPLE_RATE) * 2);
  let hasSound = false;
  for (const sound of sounds) {
    for await (const audio of decodeSound(sound)) {
      hasSound = true;
      addToMix(mixedSamples, audio, sound, videoLength);
    }
  }
  return hasSound ? mixedSamples : undefined;
}

/** Adds a piece of a sound to the mix, at its time and with its volume. */
function addToMix(mixedSamples: Float32Array, audio: DecodedAudio, sound: Sound, videoLength: number): void {
  const soundStart = sound.at * SAMPLE_RATE;
  const soundEnd = Math.min(sound.at + sound.length, videoLength) * SAMPLE_RATE;
  const startTime = sound.at + audio.time - sound.from;
  const firstPosition = Math.round(startTime * SAMPLE_RATE);
  const sampleCount = Math.floor((audio.left.length / audio.sampleRate) * SAMPLE_RATE);
  for (let index = 0; index < sampleCount; index++) {
    const position = firstPosition + index;
    if (position < soundStart || position >= soundEnd) continue;

    // The sound and the mix may have different sample rates.
    const sourceIndex = Math.floor((index / SAMPLE_RATE) * audio.sampleRate);
    const [left, right] = [2 * position, 2 * position + 1];
    mixedSamples[left] = (mixedSamples[left] ?? 0) + (audio.left[sourceIndex] ?? 0) * sound.volume;
    mixedSamples[right] = (mixedSamples[right] ?? 0) + (audio.right[sourceIndex] ?? 0) * sound.volume;
  }
}

/** A piece of a sound. It begins at the second `time` of its video. */
interface DecodedAudio {
  time: number;
  sampleRate: number;
  left: Float32Array;
  right: Float32Array;
}

/** Decodes the part of a sound that is played. */
async function* decodeSound({ content, from, length }: Sound): AsyncGenerator<DecodedAudio> {
  const { AudioDecoder, EncodedAudioChunk } = await import('@napi-rs/webcodecs');
  const input = new Input({ formats: ALL_FORMATS, source: new BufferSource(content) });
  const track = await input.getPrimaryAudioTrack();
  const config = await track?.getDecoderConfig();
  if (!track || !config) return;

  const decodedPieces: DecodedAudio[] = [];
  const decoder = new AudioDecoder({
    output: (data) => {
      decodedPieces.push(readSamples(data));
      data.close();
    },
    error: (error) => console.error(error),
  });
  decoder.configure(config as never);
  const sink = new EncodedPacketSink(track);
  const firstPacket = await sink.getPacket(from);
  for await (const packet of sink.packets(firstPacket ?? undefined)) {
    if (packet.timestamp > from + length) break;

    const { type, data, microsecondTimestamp: timestamp, microsecondDuration: duration } = packet;
    decoder.decode(new EncodedAudioChunk({ type, data, timestamp, duration }));
  }
  await decoder.flush();
  decoder.close();
  yield* decodedPieces;
}

/** If a sound has only one channel, it is played on both sides. */
function readSamples(data: RawAudio): DecodedAudio {
  const readChannel = (planeIndex: number) => {
    const samples = new Float32Array(data.numberOfFrames);
    data.copyTo(samples, { planeIndex, format: 'f32-planar' });
    return samples;
  };
  const left = readChannel(0);
  const right = data.numberOfChannels > 1 ? readChannel(1) : left;
  return { time: data.timestamp / MICROSECONDS, sampleRate: data.sampleRate, left, right };
}
