/*
 * Tests both helpers with small fake fonts, so the expected characters and widths can be worked
 * out by hand.
 */
import { expect, it } from 'vitest';
import { fittingFontSize, toPrintableText } from './printed-text';

it("replaces letters that the font of a poster doesn't have", () => {
  const font = { getCharacterSet: () => [...'AZKSodzeé ?-'].map((letter) => letter.charCodeAt(0)) };
  // Adds 76, the code of "L", because "Ł" is only replaced if the font has its replacement.
  expect(toPrintableText('Łódź é 漢', { getCharacterSet: () => [...font.getCharacterSet(), 76] })).toBe(
    'Lodz é ?',
  );
});

it('makes a long name smaller until it fits', () => {
  // In this font, all characters are half as wide as high.
  const font = { widthOfTextAtSize: (text: string, size: number) => (text.length * size) / 2 };
  const room = { size: 20, maxWidth: 200 };
  expect(fittingFontSize('Saltmarsh FC', font, room)).toBe(20);
  const long = 'Saltmarsh Athletic Football and Netball Club';
  const [one, two] = [1, 2].map((lines) => fittingFontSize(long, font, { ...room, lines }));
  expect(font.widthOfTextAtSize(long, one!)).toBeLessThanOrEqual(200);
  expect(two).toBeGreaterThan(one! * 1.5);
  // One word can't be split over two lines. With its trailing space it is 400 wide at size 20, so
  // it shrinks to about half.
  expect(
    fittingFontSize('Llanfairpwllgwyngyllgogerychwyrndrobwll', font, { ...room, lines: 2 }),
  ).toBeLessThan(11);
});
