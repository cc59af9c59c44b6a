import type { PDFFont } from 'pdf-lib';

/**
 * Removes the accents of letters that the font doesn't have. Standard PDF fonts only contain the letters of Western
 * Europe.
 */
export function toPrintableText(text: string, font: Pick<PDFFont, 'getCharacterSet'>): string {
  const characterSet = new Set(font.getCharacterSet());
  const canPrint = (character: string) => characterSet.has(character.codePointAt(0) ?? 0);
  const toPrintable = (character: string) => {
    if (canPrint(character)) return character;
    const replacement = plainLetters[character] ?? character.normalize('NFD').replace(/\p{M}/gu, '');
    return [...replacement].every(canPrint) ? replacement : '?';
  };
  return [...text.normalize('NFC')].map(toPrintable).join('');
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

interface TextSpace {
  size: number;
  maxWidth: number;
  lines?: number;
}

/** Returns the desired font size, or a smaller one if the text wouldn't fit otherwise. */
export function fittingFontSize(
  text: string,
  font: Pick<PDFFont, 'widthOfTextAtSize'>,
  { size, maxWidth, lines = 1 }: TextSpace,
): number {
  const wordWidths = text.split(' ').map((word) => font.widthOfTextAtSize(`${word} `, size));
  const fits = (scale: number) => {
    const scaledWidths = wordWidths.map((width) => width * scale);
    return fitsInLines(scaledWidths, maxWidth, lines);
  };
  let scale = 1;
  while (scale > 0.2 && !fits(scale)) {
    scale -= 0.02;
  }
  return size * scale;
}

function fitsInLines(wordWidths: number[], maxWidth: number, maxLines: number): boolean {
  let line = 1;
  let lineWidth = 0;
  for (const wordWidth of wordWidths) {
    const needsNewLine = lineWidth > 0 && lineWidth + wordWidth > maxWidth;
    if (needsNewLine) {
      line++;
      lineWidth = 0;
    }
    lineWidth += wordWidth;
    if (lineWidth > maxWidth || line > maxLines) return false;
  }
  return true;
}
