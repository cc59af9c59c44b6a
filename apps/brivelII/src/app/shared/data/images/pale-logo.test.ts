/*
 * Draws tiny logos as text, one character per pixel, and checks the verdict of isPaleImage without
 * a canvas.
 */
import { expect, it } from 'vitest';
import { isPaleImage } from './pale-logo';

const colours: Record<string, number[]> = {
  ' ': [0, 0, 0, 0],
  w: [255, 255, 255, 255],
  y: [255, 235, 0, 255],
  r: [190, 20, 30, 255],
};

/**
 * The width comes from the first row, so all rows of a picture need the same length.
 */
const drawn = (...rows: string[]) => ({
  data: new Uint8ClampedArray(rows.flatMap((row) => [...row].flatMap((sign) => colours[sign] ?? []))),
  width: rows[0]?.length ?? 0,
  height: rows.length,
});

// Beside the red sign, 8 of the 12 outline pixels are white, which is more than half.
it.each([
  ['white letters', ['        ', ' w w ww ', ' ww  w  ', ' w w ww '], true],
  ['yellow letters', ['        ', ' y y yy ', ' yy  y  ', ' y y yy '], true],
  ['white letters beside a red sign', ['rr  w w ', 'rr  ww  ', 'rr  w w ', '    w w '], true],
  ['a red sign with white in it', ['  rrrr  ', ' rwwwwr ', ' rwwwwr ', '  rrrr  '], false],
  ['red letters', ['        ', ' r r rr ', ' rr  r  ', ' r r rr '], false],
  ['a picture with a white background', ['        ', 'wwwwwwww', 'wwrwrwww', '        '], false],
  ['nothing at all', ['    ', '    '], false],
])('tells whether a logo is hard to see on white: %s', (_, rows, isLost) => {
  expect(isPaleImage(drawn(...rows))).toBe(isLost);
});
