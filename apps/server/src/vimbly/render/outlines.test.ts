import { expect, it } from 'vitest';
import { outlined } from './outlines';

const drawn = (text: string) =>
  outlined(`<text x="0" y="50" font-size="40" font-weight="800" fill="#fff">${text}</text>`);

it('writes words with the app’s letters also where an emoji stands between them', () => {
  expect(drawn('CHAMPIONS')).toMatch(/^<path [^>]*\/>$/);
  const [letters, sign] = drawn('CHAMPIONS 🏆 2027').split(/(?=<text)/);
  expect(letters).toMatch(/^<path [^>]*\/>$/);
  expect(sign).toMatch(/^<text x="\d{3}[^>]*>🏆<\/text>$/);
  // What they can't write at all stays as it is.
  expect(drawn('Αθήνα')).toMatch(/^<text .*>Αθήνα<\/text>$/);
});
