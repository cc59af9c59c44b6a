import type { PDFFont } from 'pdf-lib';

/**
 * Removes the accents of letters that the font doesn't have. Standard PDF fonts only contain the letters of Western
 * Europe.
 */
export function toPrintableText(text: string, font: Pick<PDFFont, 'getCharacterSet'>): string {
  const known = new Set(font.getCharacterSet());
  const isKnown = (letter: string) => known.has(letter.codePointAt(0) ?? 0);
  return [...text.normalize('NFC')]
    .map((letter) => {
      if (isKnown(letter)) return letter;
      const plain = plainLetters[letter] ?? letter.normalize('NFD').replace(/\p{M}/gu, '');
      return [...plain].every(isKnown) ? plain : '?';
    })
    .join('');
}

/** Replacements for letters that can't be split into a letter and an accent. */
const plainLetters: Record<string, string> = {
  Ł: 'L',
  ł: 'l',
  Đ: 'D',
  đ: 'd',
  Ħ: 'H',
  ħ: 'h',
  ı: 'i',
  Ŧ: 'T',
  ŧ: 't',
  '‐': '-',
  '‑': '-',
  '′': "'",
  '\u202f': ' ',
  '\u00a0': ' ',
};

interface Room {
  size: number;
  maxWidth: number;
  lines?: number;
}

/** Returns the desired font size, or a smaller one if the text wouldn't fit otherwise. */
export function fittingFontSize(
  text: string,
  font: Pick<PDFFont, 'widthOfTextAtSize'>,
  { size, maxWidth, lines = 1 }: Room,
): number {
  const widths = text.split(' ').map((word) => font.widthOfTextAtSize(`${word} `, size));
  const fits = (scale: number) => {
    let [row, used] = [1, 0];
    for (const width of widths) {
      if (used && used + width * scale > maxWidth) {
        [row, used] = [row + 1, 0];
      }
      used += width * scale;
      if (used > maxWidth || row > lines) return false;
    }
    return true;
  };
  let scale = 1;
  while (scale > 0.2 && !fits(scale)) {
    scale -= 0.02;
  }
  return size * scale;
}
