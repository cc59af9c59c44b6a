import { inject, Injector, type ProviderToken } from '@angular/core';

/**
 * Loads a service when it is needed. After a failed download, it tries again the next time. Angular’s own `injectAsync()`
 * would fail until the app is reloaded.
 */
export function injectLater<Service>(
  loadToken: () => Promise<ProviderToken<Service>>,
): () => Promise<Service> {
  const injector = inject(Injector);
  return async () => injector.get(await loadToken());
}
