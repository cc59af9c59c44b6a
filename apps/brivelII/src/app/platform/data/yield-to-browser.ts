/** Pauses long work, so that the browser can update the screen and react to taps. */
export const yieldToBrowser = () => new Promise<void>((resolve) => setTimeout(resolve));
