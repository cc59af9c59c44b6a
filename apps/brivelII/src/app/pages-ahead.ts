import { inject, Injectable } from '@angular/core';
import type { PreloadingStrategy, Route } from '@angular/router';
import { FirstViewService } from '@app/shared/data/first-view.service';
import { catchError, EMPTY, from, type Observable, switchMap } from 'rxjs';

/**
 * Fetches the pages marked `ahead` as soon as the first one is there, before anybody asks: so they open at once, also
 * where there is no connection.
 */
@Injectable({ providedIn: 'root' })
export class PagesAhead implements PreloadingStrategy {
  private readonly firstView = inject(FirstViewService);

  preload({ data }: Route, load: () => Observable<unknown>): Observable<unknown> {
    if (!data?.['ahead']) return EMPTY;
    return from(this.firstView.shown).pipe(
      switchMap(load),
      catchError(() => EMPTY),
    );
  }
}
