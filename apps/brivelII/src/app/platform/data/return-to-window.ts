import { DestroyRef, inject } from '@angular/core';

/** Calls `back` whenever the person returns from another window or tab, until the current component is destroyed. */
export function onReturnToWindow(callback: () => void): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  // Returning from another tab causes both events, so the short timer combines them.
  const seen = () => {
    clearTimeout(timer);
    if (document.visibilityState === 'visible') {
      timer = setTimeout(callback, 100);
    }
  };
  document.addEventListener('visibilitychange', seen);
  window.addEventListener('focus', seen);
  inject(DestroyRef).onDestroy(() => {
    clearTimeout(timer);
    document.removeEventListener('visibilitychange', seen);
    window.removeEventListener('focus', seen);
  });
}
