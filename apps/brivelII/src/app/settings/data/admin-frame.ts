import { distinctUntilChanged, filter, map, type Observable, startWith, switchMap, tap, timer } from 'rxjs';

/** The minimum time in milliseconds between two requests, because these pages are slow to create on the server. */
const MIN_REQUEST_INTERVAL_MS = 5000;
/** How long to wait before a club's page is loaded, in milliseconds. The person may select another club meanwhile. */
const MIN_DELAY_MS = 300;
/** Used in place of a club's code to show an empty page. */
export const EMPTY_PAGE = 'none';

/**
 * Emits the code of the club whose page should be loaded. If the person quickly goes through several clubs, only the
 * last one is loaded.
 */
export function adminPageClubCodes(clubCodes: Observable<string>, firstCode: string): Observable<string> {
  let lastRequestAt = 0;
  const waitForNextRequest = (clubCode: string) => {
    const timeToNextRequest = lastRequestAt + MIN_REQUEST_INTERVAL_MS - Date.now();
    return timer(Math.max(MIN_DELAY_MS, timeToNextRequest)).pipe(map(() => clubCode));
  };
  return clubCodes.pipe(
    filter(Boolean),
    startWith(firstCode),
    distinctUntilChanged(),
    switchMap(waitForNextRequest),
    tap((clubCode) => {
      const needsRequest = clubCode !== EMPTY_PAGE;
      if (needsRequest) {
        lastRequestAt = Date.now();
      }
    }),
  );
}
