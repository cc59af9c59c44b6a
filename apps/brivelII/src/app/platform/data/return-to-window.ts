import { DestroyRef, inject } from '@angular/core';

/** Calls `callback` whenever the person returns from another window or tab, until the current component is destroyed. */
export function onReturnToWindow(callback: () => void): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  // Returning from another tab causes two events, "visibilitychange" and "focus". The short timer combines them.
  const handleReturn = () => {
    clearTimeout(timer);
    if (document.visibilityState === 'visible') {
      timer = setTimeout(callback, 100);
    }
  };
  document.addEventListener('visibilitychange', handleReturn);
  window.addEventListener('focus', handleReturn);
  inject(DestroyRef).onDestroy(() => {
    clearTimeout(timer);
    document.removeEventListener('visibilitychange', handleReturn);
    window.removeEventListener('focus', handleReturn);
  });
}
