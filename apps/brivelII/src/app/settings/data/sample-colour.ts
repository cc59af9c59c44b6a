/** Above the middle, where the thumb that holds the phone doesn't shade the shirt. */
const above = 80 + 22;

export function pixelAt(width: number, height: number): { x: number; y: number } {
  return { x: Math.ceil(width / 2), y: Math.max(0, Math.ceil(height / 2) - above) };
}

const canvas = document.createElement('canvas');

/** The colour at that place of a film's present picture, as "#rrggbb". Nothing while there is no picture. */
export function sampleFrom(video: HTMLVideoElement): string | undefined {
  const { videoWidth, videoHeight } = video;
  const context = videoWidth ? canvas.getContext('2d', { willReadFrequently: true }) : undefined;
  if (!context) return undefined;

  const { x, y } = pixelAt(videoWidth, videoHeight);
  // Only the one pixel is drawn: the rest would be work for nothing.
  context.drawImage(video, x, y, 1, 1, 0, 0, 1, 1);
  const [red = 0, green = 0, blue = 0] = context.getImageData(0, 0, 1, 1).data;
  return `#${[red, green, blue].map((part) => part.toString(16).padStart(2, '0')).join('')}`;
}
