/** How high a row of a long list is: what is around its text, and the text, which people make larger for themselves. */
export function rowHeight(around: number, text: number): number {
  const size = Number.parseFloat(getComputedStyle(document.documentElement).fontSize) || 16;
  return Math.ceil(around + (text * size) / 16);
}
