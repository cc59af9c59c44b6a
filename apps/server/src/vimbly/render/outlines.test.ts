/*
 * Checks which parts of a text become shapes and which stay text.
 */
import { expect, it } from 'vitest';
import { replaceTextsByShapes } from './outlines';

const drawn = (text: string) =>
  replaceTextsByShapes(`<text x="0" y="50" font-size="40" font-weight="800" fill="#fff">${text}</text>`);

it('draws text in the app’s font even if it contains an emoji', () => {
  expect(drawn('CHAMPIONS')).toMatch(/^<path [^>]*\/>$/);
  // The letters on both sides of the emoji share one path, and the emoji’s text element comes
  // after it.
  const [letters, sign] = drawn('CHAMPIONS 🏆 2027').split(/(?=<text)/);
  expect(letters).toMatch(/^<path [^>]*\/>$/);
  expect(sign).toMatch(/^<text x="\d{3}[^>]*>🏆<\/text>$/);
  // Text that the font can’t draw stays as text.
  expect(drawn('Αθήνα')).toMatch(/^<text .*>Αθήνα<\/text>$/);
});
