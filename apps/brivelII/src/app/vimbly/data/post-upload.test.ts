/*
 * Checks that isSameAsStored ignores case and punctuation in names and accepts a stored name that
 * merely continues the picked one.
 */
import type { ClubMedia } from '@common/wire/media';
import { expect, it } from 'vitest';
import { createItem, isSameAsStored } from './post-upload';

it.each([
  ['IMG_2231.JPG', 'IMG_2231.jpg', true],
  ['Up 2.1 at half-time.jpg', 'Up 2-1 at half-time.jpg', true],
  ['Kick-off', 'Kick-off.jpg', true],
  ['IMG_2231.JPG', 'IMG_2232.jpg', false],
])('compares the picked file %s with %s in the library: %s', (picked, originalFileName, isSame) => {
  const file = new File(['photo'], picked, { type: 'image/jpeg' });
  // Size and type come from the file itself, so only the name decides.
  const stored = { originalFileName, originalSize: file.size, mimeType: file.type } as ClubMedia;
  expect(isSameAsStored(createItem(file), stored)).toBe(isSame);
});
