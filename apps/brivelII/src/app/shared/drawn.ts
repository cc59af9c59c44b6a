import { afterNextRender, type Signal, signal } from '@angular/core';

/** Whether the page is on the screen. A slow phone draws that first and its long list then: the tab answers at once. */
export function drawn(): Signal<boolean> {
  const isDrawn = signal(false);
  afterNextRender(() => requestAnimationFrame(() => setTimeout(() => isDrawn.set(true))));
  return isDrawn.asReadonly();
}
