/** Scales a length in pixels with the font size in the person's settings. */
export function scaleWithFontSize(pixels: number): number {
  const size = Number.parseFloat(getComputedStyle(document.documentElement).fontSize) || 16;
  return (pixels * size) / 16;
}

/** Returns the height of a row in a long list. `around` is the space around its text. */
export const rowHeight = (around: number, text: number): number =>
  Math.ceil(around + scaleWithFontSize(text));
