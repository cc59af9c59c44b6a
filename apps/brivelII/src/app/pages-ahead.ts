import { inject, Injectable } from '@angular/core';
import type { PreloadingStrategy, Route } from '@angular/router';
import { FirstViewService } from '@app/shared/data/first-view.service';
import { catchError, delay, EMPTY, from, type Observable, switchMap } from 'rxjs';

/** What the first page asks for goes before. */
const SETTLED = 1000;

/** Fetches the pages marked `ahead` before anybody asks, so that they also open where there is no connection. */
@Injectable({ providedIn: 'root' })
export class PagesAhead implements PreloadingStrategy {
  private readonly firstView = inject(FirstViewService);

  preload({ data }: Route, load: () => Observable<unknown>): Observable<unknown> {
    if (!data?.['ahead']) return EMPTY;
    return from(this.firstView.shown).pipe(
      delay(SETTLED),
      switchMap(load),
      catchError(() => EMPTY),
    );
  }
}
