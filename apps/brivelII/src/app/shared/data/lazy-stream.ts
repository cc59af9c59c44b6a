import type { Injector } from '@angular/core';
import type { Job } from '@app/area-slots';
import { isChunkLoadError, waitForRetry } from '@app/session/data/app-error-handler';
import { defer, type Observable, retry, switchMap, throwError } from 'rxjs';

/**
 * Loads an observable from another area. If its files can't be loaded, it tries again, because an error in the stream
 * would break every page that uses it.
 */
export function lazyStream<T>(job: Job<Observable<T>>, injector: Injector): Observable<T> {
  return defer(() => job(injector)).pipe(
    retry({ delay: (error) => (isChunkLoadError(error) ? waitForRetry(error) : throwError(() => error)) }),
    switchMap((stream) => stream),
  );
}
