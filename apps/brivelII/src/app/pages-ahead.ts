import { Injectable } from '@angular/core';
import type { PreloadingStrategy, Route } from '@angular/router';
import { defer, EMPTY, lastValueFrom, type Observable } from 'rxjs';
import { renderPath } from './session/data/render-order';

/** The first page and its data go before. Later, a large club's members would hold up the line. */
const SETTLED = 1000;

/** Fetches the pages marked `ahead` before anybody asks, so that they also open where there is no connection. */
@Injectable({ providedIn: 'root' })
export class PagesAhead implements PreloadingStrategy {
  private last?: Promise<unknown>;

  /** One after another: together, the page that somebody taps would come last. */
  preload({ data }: Route, load: () => Observable<unknown>): Observable<unknown> {
    // Nobody taps anything where the website is drawn.
    if (!data?.['ahead'] || location.pathname === renderPath) return EMPTY;
    return defer(() => {
      this.last ??= new Promise((later) => setTimeout(later, SETTLED));
      return (this.last = this.last.then(() => lastValueFrom(load(), { defaultValue: 0 })).catch(() => 0));
    });
  }
}
