import { Injectable } from '@angular/core';
import type { PreloadingStrategy, Route } from '@angular/router';
import { catchError, EMPTY, type Observable, switchMap, timer } from 'rxjs';

/** The first page and its data go before. Later, a large club's members would hold up the line. */
const SETTLED = 1000;

/** Fetches the pages marked `ahead` before anybody asks, so that they also open where there is no connection. */
@Injectable({ providedIn: 'root' })
export class PagesAhead implements PreloadingStrategy {
  preload({ data }: Route, load: () => Observable<unknown>): Observable<unknown> {
    if (!data?.['ahead']) return EMPTY;
    return timer(SETTLED).pipe(
      switchMap(load),
      catchError(() => EMPTY),
    );
  }
}
