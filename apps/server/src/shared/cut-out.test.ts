/*
 * Checks on a small drawing that only the wall connected to the edges becomes transparent.
 */
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { removeBackground } from './cut-out';

it('keeps a person in front of a wall, including the parts inside their outline', async () => {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="60" height="60"><rect width="60" height="60" fill="#cde"/>
    <circle cx="30" cy="30" r="20" fill="#a11"/><circle cx="30" cy="30" r="5" fill="#cde"/></svg>`;
  const { data, info } = await sharp(await removeBackground(Buffer.from(svg)))
    .raw()
    .toBuffer({ resolveWithObject: true });
  const alphaAt = (x: number, y: number) => data[(y * info.width + x) * 4 + 3];
  // The points lie on the wall, on the red ring and in the middle, which has the wall’s colour but
  // is cut off by the ring.
  expect([alphaAt(3, 3), alphaAt(30, 15), alphaAt(30, 30)]).toEqual([0, 255, 255]);
});
