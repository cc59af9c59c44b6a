import { afterRenderEffect, type Signal, signal } from '@angular/core';

/**
 * Becomes true after the page has been drawn. Pages use it to draw a long list later, so that they open quickly on slow
 * phones. With `isReady`, it also waits for this condition.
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
