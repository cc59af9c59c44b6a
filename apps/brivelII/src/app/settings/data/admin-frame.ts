import { distinctUntilChanged, filter, map, type Observable, startWith, switchMap, tap, timer } from 'rxjs';

/** The minimum time in milliseconds between two requests, because these pages are slow to create on the server. */
const MIN_REQUEST_INTERVAL_MS = 5000;

/**
 * Emits the code of the club whose page should be loaded. If the person quickly goes through several clubs, only the
 * last one is loaded.
 */
export function adminPageClubCodes(clubCodes: Observable<string>, firstCode: string): Observable<string> {
  let lastRequestAt = 0;
  const waitForNextRequest = (clubCode: string) => {
    const delay = lastRequestAt + MIN_REQUEST_INTERVAL_MS - Date.now();
    return timer(Math.max(300, delay)).pipe(map(() => clubCode));
  };
  return clubCodes.pipe(
    filter(Boolean),
    startWith(firstCode),
    distinctUntilChanged(),
    switchMap(waitForNextRequest),
    tap((clubCode) => {
      // "none" clears the page and needs no request.
      if (clubCode !== 'none') {
        lastRequestAt = Date.now();
      }
    }),
  );
}
