import { DestroyRef, inject } from '@angular/core';

/** Calls back whenever the person returns from another window or tab, as long as the injecting component is there. */
export function whenComingBack(back: () => void): void {
  const seen = () => {
    if (document.visibilityState === 'visible') back();
  };
  document.addEventListener('visibilitychange', seen);
  window.addEventListener('focus', seen);
  inject(DestroyRef).onDestroy(() => {
    document.removeEventListener('visibilitychange', seen);
    window.removeEventListener('focus', seen);
  });
}
