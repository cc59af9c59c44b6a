import { DestroyRef, inject, signal, type Signal } from '@angular/core';
import { isChunkLoadError } from '@app/session/data/app-error-handler';

/**
 * A part of a page that is loaded beside it: undefined until it is there. What can't be had without a connection comes
 * with the next one, and the page is there all the same.
 */
export function lazySignal<Part>(load: () => Promise<Part>): Signal<Part | undefined> {
  const part = signal<Part | undefined>(undefined);
  const again = () => void bring();
  const bring = async () => {
    try {
      part.set(await load());
    } catch (error) {
      if (!isChunkLoadError(error)) throw error;
      addEventListener('online', again, { once: true });
    }
  };
  inject(DestroyRef).onDestroy(() => removeEventListener('online', again));
  void bring();
  return part.asReadonly();
}
