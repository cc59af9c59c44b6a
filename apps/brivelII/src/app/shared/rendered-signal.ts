import { afterRenderEffect, type Signal, signal } from '@angular/core';

/**
 * Whether the page, or what it waits for, is on the screen. A slow phone draws that first and its long list then: the tab
 * answers at once.
 */
export function renderedSignal(isReady = () => true): Signal<boolean> {
  const isDrawn = signal(false);
  const watch = afterRenderEffect(() => {
    if (!isReady()) return;
    requestAnimationFrame(() => setTimeout(() => isDrawn.set(true)));
    watch.destroy();
  });
  return isDrawn.asReadonly();
}
