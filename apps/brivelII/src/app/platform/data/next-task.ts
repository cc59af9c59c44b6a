/** Lets the screen draw and answer before long work goes on. */
export const nextTask = () => new Promise<void>((free) => setTimeout(free));
