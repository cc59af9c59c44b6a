import { expect, it } from 'vitest';
import { fittingFontSize, toPrintableText } from './printed-text';

it('writes names on a poster whose letters its font lacks', () => {
  const font = { getCharacterSet: () => [...'AZKSodzeé ?-'].map((letter) => letter.charCodeAt(0)) };
  expect(toPrintableText('Łódź é 漢', { getCharacterSet: () => [...font.getCharacterSet(), 76] })).toBe(
    'Lodz é ?',
  );
});

it('writes a long name smaller, until it fits into its lines', () => {
  // Each sign is half as wide as high.
  const font = { widthOfTextAtSize: (text: string, size: number) => (text.length * size) / 2 };
  const room = { size: 20, maxWidth: 200 };
  expect(fittingFontSize('Saltmarsh FC', font, room)).toBe(20);
  const long = 'Saltmarsh Athletic Football and Netball Club';
  const [one, two] = [1, 2].map((lines) => fittingFontSize(long, font, { ...room, lines }));
  expect(font.widthOfTextAtSize(long, one!)).toBeLessThanOrEqual(200);
  expect(two).toBeGreaterThan(one! * 1.5);
  expect(
    fittingFontSize('Llanfairpwllgwyngyllgogerychwyrndrobwll', font, { ...room, lines: 2 }),
  ).toBeLessThan(11);
});
