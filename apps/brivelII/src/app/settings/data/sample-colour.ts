/** The colour is read this many pixels above the centre, where the person's hand casts no shadow on the shirt. */
const READING_OFFSET = 80 + 22;

/** The position in the video at which the colour is read. */
export function readingPosition(videoWidth: number, videoHeight: number): { x: number; y: number } {
  const centreX = Math.ceil(videoWidth / 2);
  const centreY = Math.ceil(videoHeight / 2);
  return { x: centreX, y: Math.max(0, centreY - READING_OFFSET) };
}

const canvas = document.createElement('canvas');

/**
 * Returns the colour at the reading position of the video, such as "#1a2b3c". Returns undefined if the video hasn't
 * started.
 */
export function readColour(video: HTMLVideoElement): string | undefined {
  const { videoWidth, videoHeight } = video;
  const hasStarted = videoWidth > 0;
  const context = hasStarted ? canvas.getContext('2d', { willReadFrequently: true }) : undefined;
  if (!context) return undefined;

  const { x, y } = readingPosition(videoWidth, videoHeight);
  // Draw only this one pixel, because this is faster.
  context.drawImage(video, x, y, 1, 1, 0, 0, 1, 1);
  const [red = 0, green = 0, blue = 0] = context.getImageData(0, 0, 1, 1).data;
  const toHex = (part: number) => part.toString(16).padStart(2, '0');
  return `#${toHex(red)}${toHex(green)}${toHex(blue)}`;
}
