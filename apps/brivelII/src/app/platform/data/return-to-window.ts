import { DestroyRef, inject } from '@angular/core';

/** Calls back whenever the person returns from another window or tab, as long as the injecting component is there. */
export function onReturnToWindow(back: () => void): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  // Who comes from another tab causes both events.
  const seen = () => {
    clearTimeout(timer);
    if (document.visibilityState === 'visible') {
      timer = setTimeout(back, 100);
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
