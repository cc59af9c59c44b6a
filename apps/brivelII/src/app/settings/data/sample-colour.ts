/** The colour is read this many pixels above the centre, where the person's hand casts no shadow on the shirt. */
const READING_OFFSET = 80 + 22;

export function readingPosition(width: number, height: number): { x: number; y: number } {
  return { x: Math.ceil(width / 2), y: Math.max(0, Math.ceil(height / 2) - READING_OFFSET) };
}

const canvas = document.createElement('canvas');

/**
 * Returns the colour at this position in the video, such as "#1a2b3c". Returns undefined if the video hasn't started.
 */
export function readColour(video: HTMLVideoElement): string | undefined {
  const { videoWidth, videoHeight } = video;
  const context = videoWidth ? canvas.getContext('2d', { willReadFrequently: true }) : undefined;
  if (!context) return undefined;

  const { x, y } = readingPosition(videoWidth, videoHeight);
  // Draw only this one pixel, because this is faster.
  context.drawImage(video, x, y, 1, 1, 0, 0, 1, 1);
  const [red = 0, green = 0, blue = 0] = context.getImageData(0, 0, 1, 1).data;
  return `#${[red, green, blue].map((part) => part.toString(16).padStart(2, '0')).join('')}`;
}
