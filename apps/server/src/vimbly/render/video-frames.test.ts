/*
 * Checks `VideoFrames` against two videos held in memory, one stored as base64 text and one
 * encoded during the test. Each test opens a video, asks for pictures at times that never go
 * backwards, cuts the base64 part out of the returned data URL and lets sharp measure its colours.
 */
import mp4 from 'h264-mp4-encoder';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { VideoFrames } from './video-frames';

/** A video with a red stripe on the right and a transparent left side. */
const stripe =
  'GkXfo59ChoEBQveBAULygQRC84EIQoKEd2VibUKHgQRChYECGFOAZwQAAAACCBFNm3S2TbuPU6uEFUmpZlOshQAAAAA7TbuPU6uEFlSua1OshQAAAACHTbuPU6uEHFO7a1OshQAAAAHzFUmpZscq17GDD0JARImIQFQAAAAAAABEYYgLYHpqUCKkwE2Akk1lZGlhYnVubnkgdjEuNjYuNldBkk1lZGlhYnVubnkgdjEuNjYuNhZUrmvXrtXXgQFzxYEBg4EBnIEAVe6BASK1nIN1bmSGhVZfVlA5Y6KMAQEAAgEKAwEIBAEBI+ODhAJiWgDgnbCBILqBIFPAgQFVsJBVsYEBVbqBDVW7gQFVuYECH0O2dQQAAAABBueBAKBAyqHagQAAAIJJg0JQAfAB9gY4JBwYOgAAIEAAZIv//+3RgPmOqREhPvy9WwukaLs09fJJnVnYs85a1Dx7LwJphxKp//eBj////eC/////7gIH0A//+yB////lbQAAdaHopubugQGl4YJJg0JQAfAB9gY4JBwYOgAAIEAAZIv//+3RgPmOqREhPvy9WwukaLs09fJJnVnYs85a1Dx7LwJphxPg//4oUYd9HuCCtO39+4u5XothT7CgupHMqTck7bO+Eui2heZ7uwCbgSigtKGTgQAoAIYAQJKcKEggAANwAABDQPuB2HWhlqaU7oEBpY+GAECSnChIIAADcAAAQ0CbgSgcU7trkLuOs4EAt4n3gQHxgePwgQM=';

it('keeps the transparent parts of a video', async () => {
  const film = await VideoFrames.open(Buffer.from(stripe, 'base64'));
  const [, picture = ''] = (await film.pictureAt(0)).split(',');
  film.close();
  const { data, info } = await sharp(Buffer.from(picture, 'base64'))
    .raw()
    .toBuffer({ resolveWithObject: true });
  // Raw pixels lie row by row with four bytes each, so this returns red, green, blue and opacity
  // at column x of row 16. Column 4 lies in the transparent part and column 26 in the red stripe.
  // The limits leave room for losses from compression.
  const pixel = (x: number) => [...data.subarray((16 * info.width + x) * 4, (16 * info.width + x) * 4 + 4)];
  expect(pixel(4)[3]).toBeLessThan(20);
  expect(pixel(26)[0]).toBeGreaterThan(200);
  expect(pixel(26)[3]).toBeGreaterThan(235);
});

it('shows each picture of a slow video as long as the video does', async () => {
  const encoder = await mp4.createH264MP4Encoder();
  Object.assign(encoder, { width: 64, height: 64, frameRate: 5, quantizationParameter: 12 });
  encoder.initialize();
  for (const brightness of [20, 120, 220]) {
    encoder.addFrameRgba(new Uint8Array(64 * 64 * 4).fill(brightness));
  }
  encoder.finalize();
  const video = await VideoFrames.open(encoder.FS.readFile(encoder.outputFilename));
  encoder.delete();
  const shown: number[] = [];
  // At 5 pictures per second, the pictures begin at 0, 0.2 and 0.4 seconds. So 0.16 still shows
  // the first and 0.36 the second, while 0.6 lies after the last start and keeps the third.
  for (const time of [0, 0.04, 0.16, 0.2, 0.36, 0.44, 0.6]) {
    const [, picture = ''] = (await video.pictureAt(time)).split(',');
    const { channels } = await sharp(Buffer.from(picture, 'base64')).stats();
    // Rounding hundredths absorbs small compression errors: 20 becomes 0, 120 becomes 1 and 220
    // becomes 2.
    shown.push(Math.round(channels[0]!.mean / 100));
  }
  video.close();
  expect(shown).toEqual([0, 0, 0, 1, 1, 2, 2]);
});
