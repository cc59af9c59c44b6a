import { distinctUntilChanged, filter, map, type Observable, startWith, switchMap, tap, timer } from 'rxjs';

/** The minimum time in milliseconds between two requests, because these pages are slow to create on the server. */
const between = 5000;

/** Emits the code of the club whose page should be loaded. If the club changes quickly, only the last one is loaded. */
export function adminPages(codes: Observable<string>, first: string): Observable<string> {
  let last = 0;
  return codes.pipe(
    filter(Boolean),
    startWith(first),
    distinctUntilChanged(),
    switchMap((code) => timer(Math.max(300, last + between - Date.now())).pipe(map(() => code))),
    tap((code) => {
      // "none" clears the page and needs no request.
      if (code !== 'none') {
        last = Date.now();
      }
    }),
  );
}
