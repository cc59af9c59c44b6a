import { EnvironmentInjector, inject, Injectable, runInInjectionContext } from '@angular/core';
import { type PreloadingStrategy, type Route, Router } from '@angular/router';
import { wait } from '@common/wait';
import { defer, EMPTY, lastValueFrom, type Observable } from 'rxjs';
import { renderPath } from '../session/data/render-order';

/** The first page and its data go before. Later, a large club's members would hold up the line. */
const SETTLED = 1000;
const HOME = 'dashboard';

/** Fetches the pages marked `ahead` before anybody asks, so that they also open where there is no connection. */
@Injectable({ providedIn: 'root' })
export class PagesAhead implements PreloadingStrategy {
  private readonly injector = inject(EnvironmentInjector);
  private last?: Promise<unknown>;

  /** One after another: together, the page that somebody taps would come last. */
  preload({ data }: Route, load: () => Observable<unknown>): Observable<unknown> {
    // Nobody taps anything where the website is drawn.
    if (!data?.['ahead'] || location.pathname === renderPath) return EMPTY;
    return defer(() => {
      this.last ??= this.wayBack().then(() => wait(SETTLED));
      return (this.last = this.last.then(() => lastValueFrom(load(), { defaultValue: 0 })).catch(() => 0));
    });
  }

  /** Who came by a link has seen nothing above the page yet, and may want to go there once the network is gone. */
  private async wayBack(): Promise<void> {
    const [root, area = HOME, ...more] = location.pathname.split('/').filter(Boolean);
    if (root !== 'app' || (area === HOME && !more.length)) return;

    const app = this.injector.get(Router).config.find(({ path }) => path === 'app');
    const above = app?.children?.find(({ path }) => path === (more.length ? area : HOME));
    const pages = [above, above?.children?.find(({ path }) => !path)];
    const load = (page?: Route) => runInInjectionContext(this.injector, () => page?.loadComponent?.());
    // Whoever goes back without it is told.
    await Promise.all(pages.map(async (page) => load(page))).catch(() => undefined);
  }
}
