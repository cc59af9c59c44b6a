import { DestroyRef, inject, signal, type Signal } from '@angular/core';
import { isChunkLoadError } from '@app/session/data/app-error-handler';

/**
 * Loads a part of a page separately. The signal is undefined until then. If there is no network, the page still works,
 * and the part is loaded when the network is back.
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
