import type { Injector } from '@angular/core';
import type { Job } from '@app/area-slots';
import { isChunkLoadError, waitForRetry } from '@app/session/data/app-error-handler';
import { defer, type Observable, retry, switchMap, throwError } from 'rxjs';

/**
 * What another area publishes. Without a connection its files may not come: then they are asked for again, since an
 * error in a stream would end every screen that shows it.
 */
export function lazyStream<T>(job: Job<Observable<T>>, injector: Injector): Observable<T> {
  return defer(() => job(injector)).pipe(
    retry({ delay: (error) => (isChunkLoadError(error) ? waitForRetry(error) : throwError(() => error)) }),
    switchMap((stream) => stream),
  );
}
