import { afterRenderEffect, type Signal, signal } from '@angular/core';

/** The longest time in milliseconds to wait until the browser is idle. */
const MAX_WAIT_MS = 500;

/**
 * Becomes true after the page has been drawn and the browser is idle. Pages use it to draw a long list later, so that they
 * open quickly on slow phones, and react to taps in the meantime. With `isReady`, it also waits for this condition.
 */
export function renderedSignal(isReady = () => true): Signal<boolean> {
  const isDrawn = signal(false);
  const watch = afterRenderEffect(() => {
    if (!isReady()) return;
    const whenIdle = globalThis.requestIdleCallback ?? setTimeout;
    void pageDrawn().then(() => whenIdle(() => isDrawn.set(true), { timeout: MAX_WAIT_MS }));
    watch.destroy();
  });
  return isDrawn.asReadonly();
}

/** Resolves after the browser has drawn the page. */
export function pageDrawn(): Promise<void> {
  return new Promise((resolve) => {
    requestAnimationFrame(() => setTimeout(resolve));
  });
}
