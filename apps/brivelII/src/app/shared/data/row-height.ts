/** Scales a length in pixels with the font size in the person's settings. */
export function scaleWithFontSize(pixels: number): number {
  const defaultFontSize = 16;
  const { fontSize } = getComputedStyle(document.documentElement);
  return (pixels * (Number.parseFloat(fontSize) || defaultFontSize)) / defaultFontSize;
}

/** Returns the height of a row in a long list. Its text grows with the font size, but the space around it doesn't. */
export const rowHeight = (spaceAround: number, textHeight: number): number =>
  Math.ceil(spaceAround + scaleWithFontSize(textHeight));
