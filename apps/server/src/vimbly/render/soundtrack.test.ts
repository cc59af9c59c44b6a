/*
 * Checks the finished film by reading it back: where its key frames are, and how loud each second
 * is. The sound test makes its own tone with a known peak, so the expected loudness can be
 * calculated. Encoders and decoders deliver results through callbacks, so the helpers flush them
 * before they use what was collected.
 */
import { AudioData, AudioDecoder, AudioEncoder, EncodedAudioChunk } from '@napi-rs/webcodecs';
import mp4 from 'h264-mp4-encoder';
import * as media from 'mediabunny';
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { addSounds } from './soundtrack';

const rate = 44_100;

/** Creates four seconds of a single tone. */
async function note(): Promise<Uint8Array> {
  const output = new media.Output({ format: new media.Mp4OutputFormat(), target: new media.BufferTarget() });
  const track = new media.EncodedAudioPacketSource('aac');
  output.addAudioTrack(track);
  await output.start();
  const packets: [media.EncodedPacket, unknown][] = [];
  const encoder = new AudioEncoder({
    output: (chunk, described) => {
      const data = new Uint8Array(chunk.byteLength);
      chunk.copyTo(data);
      // Each AAC packet holds 1024 samples, about 0.023 seconds at this rate, and can be decoded
      // by itself, so all are key packets. The encoder counts in microseconds, but the packet
      // needs seconds.
      packets.push([new media.EncodedPacket(data, 'key', chunk.timestamp / 1e6, 1024 / rate), described]);
    },
    error: (error) => expect.fail(error.message),
  });
  encoder.configure({ codec: 'mp4a.40.2', sampleRate: rate, numberOfChannels: 1, bitrate: 96_000 });
  for (let start = 0; start < 4 * rate; start += 1024) {
    // Counting from `start` continues the wave smoothly across blocks. Halving it gives a peak of
    // 0.5.
    const data = Float32Array.from({ length: 1024 }, (_, at) => Math.sin((start + at) / 16) / 2);
    const timestamp = Math.round((start / rate) * 1e6);
    const shape = { format: 'f32', sampleRate: rate, numberOfChannels: 1, numberOfFrames: 1024 } as const;
    encoder.encode(new AudioData({ ...shape, timestamp, data }));
  }
  await encoder.flush();
  // The encoder’s callback can’t wait for `add`, so the packets are written here, one after the
  // other.
  for (const [packet, described] of packets) {
    await track.add(packet, described as never);
  }
  await output.finalize();
  return new Uint8Array(output.target.buffer as ArrayBuffer);
}

/** Returns the loudest sample in each second. */
async function loudness(film: Uint8Array): Promise<number[]> {
  const input = new media.Input({ formats: media.ALL_FORMATS, source: new media.BufferSource(film) });
  const track = await input.getPrimaryAudioTrack();
  const peaks: number[] = [];
  const decoder = new AudioDecoder({
    output: (data) => {
      const samples = new Float32Array(data.numberOfFrames);
      data.copyTo(samples, { planeIndex: 0, format: 'f32-planar' });
      // A block counts for the second in which it begins. A second without any samples leaves a
      // gap in the list, which the comparisons below wouldn’t accept as silence.
      const at = Math.floor(data.timestamp / 1e6);
      peaks[at] = Math.max(peaks[at] ?? 0, ...samples.map(Math.abs));
    },
    error: (error) => expect.fail(error.message),
  });
  decoder.configure((await track?.getDecoderConfig()) as never);
  for await (const packet of new media.EncodedPacketSink(track!).packets()) {
    const { type, data, microsecondTimestamp: timestamp } = packet;
    decoder.decode(new EncodedAudioChunk({ type, data, timestamp }));
  }
  await decoder.flush();
  return peaks;
}

it('lets viewers jump to any second of a finished video', async () => {
  const encoder = await mp4.createH264MP4Encoder();
  // A key frame is due every 10 frames, so 30 frames should have them at 0, 10 and 20.
  Object.assign(encoder, { width: 64, height: 64, frameRate: 25, groupOfPictures: 10 });
  encoder.initialize();
  for (let at = 0; at < 30; at++) {
    // Each frame has its own shade of grey. The last value is 29 × 8 = 232, which still fits into
    // a byte.
    encoder.addFrameRgba(new Uint8Array(64 * 64 * 4).fill(at * 8));
  }
  encoder.finalize();
  const film = await addSounds(encoder.FS.readFile(encoder.outputFilename), []);
  // The encoder owns the file system that holds the video, so it is deleted only after the file
  // has been read.
  encoder.delete();
  const input = new media.Input({ formats: media.ALL_FORMATS, source: new media.BufferSource(film) });
  const types: string[] = [];
  const pictures = new media.EncodedPacketSink((await input.getPrimaryVideoTrack())!);
  for await (const { type } of pictures.packets()) {
    types.push(type);
  }
  const keys = types.flatMap((type, at) => (type === 'key' ? at : []));
  expect([types.length, keys]).toEqual([30, [0, 10, 20]]);
});

it('adds the sound of one video to another with the requested volume and length', async () => {
  const silent = readFileSync('apps/server/src/demo/films/match.mp4');
  // The tone should be heard from second 2 to second 4, although the note itself lasts four
  // seconds.
  const heard = await addSounds(silent, [{ content: await note(), at: 2, from: 0, length: 2, volume: 0.5 }]);
  const peaks = await loudness(heard);
  expect(peaks[0]).toBeLessThan(0.01);
  // The tone’s peak of 0.5 at half volume gives 0.25. One digit of precision leaves room for the
  // losses of AAC.
  expect(peaks[3]).toBeCloseTo(0.25, 1);
  expect(peaks[5]).toBeLessThan(0.01);
});
