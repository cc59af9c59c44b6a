/** Lets the screen draw and answer before long work goes on. */
export const yieldToBrowser = () => new Promise<void>((free) => setTimeout(free));
