import { distinctUntilChanged, filter, map, type Observable, startWith, switchMap, tap, timer } from 'rxjs';

/** Milliseconds between two pages that the server has to put together. */
const between = 5000;

/** Which club's page to load for the support, each when it is time: the latest choice always gets its turn. */
export function adminPages(codes: Observable<string>, first: string): Observable<string> {
  let last = 0;
  return codes.pipe(
    filter(Boolean),
    startWith(first),
    distinctUntilChanged(),
    switchMap((code) => timer(Math.max(300, last + between - Date.now())).pipe(map(() => code))),
    tap((code) => {
      // "none" only empties the page.
      if (code !== 'none') {
        last = Date.now();
      }
    }),
  );
}
