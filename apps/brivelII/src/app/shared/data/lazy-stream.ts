import type { Injector } from '@angular/core';
import type { Job } from '@app/area-slots';
import { isChunkLoadError, waitForRetry } from '@app/session/data/app-error-handler';
import { defer, type Observable, retry, switchMap, throwError } from 'rxjs';

/**
 * Loads an observable from another area. If its files can't be loaded, it tries again, because an error in the stream
 * would break every page that uses it.
 */
export function lazyStream<Value>(loadStream: Job<Observable<Value>>, injector: Injector): Observable<Value> {
  const waitOrFail = (error: unknown) =>
    isChunkLoadError(error) ? waitForRetry(error) : throwError(() => error);
  return defer(() => loadStream(injector)).pipe(
    retry({ delay: waitOrFail }),
    switchMap((stream) => stream),
  );
}
