/** What is as large as text of so many pixels, which people make larger for themselves. */
export function scaleWithFontSize(pixels: number): number {
  const size = Number.parseFloat(getComputedStyle(document.documentElement).fontSize) || 16;
  return (pixels * size) / 16;
}

/** How high a row of a long list is: what is around its text, and the text. */
export const rowHeight = (around: number, text: number): number =>
  Math.ceil(around + scaleWithFontSize(text));
