import { DestroyRef, inject, signal, type Signal } from '@angular/core';
import { isChunkLoadError } from '@app/session/data/app-error-handler';

/**
 * Loads a part of a page separately. The signal is undefined until then. If there is no network, the page still works,
 * and the part is loaded when the network is back.
 */
export function lazySignal<Part>(loadPart: () => Promise<Part>): Signal<Part | undefined> {
  const part = signal<Part | undefined>(undefined);
  const tryToLoad = async () => {
    try {
      part.set(await loadPart());
    } catch (error) {
      if (!isChunkLoadError(error)) throw error;
      addEventListener('online', retry, { once: true });
    }
  };
  const retry = () => void tryToLoad();
  inject(DestroyRef).onDestroy(() => removeEventListener('online', retry));
  void tryToLoad();
  return part.asReadonly();
}
