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
  const pixel = (x: number) => [...data.subarray((16 * info.width + x) * 4, (16 * info.width + x) * 4 + 4)];
  expect(pixel(4)[3]).toBeLessThan(20);
  expect(pixel(26)[0]).toBeGreaterThan(200);
  expect(pixel(26)[3]).toBeGreaterThan(235);
});
