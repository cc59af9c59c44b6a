import { EnvironmentInjector, inject, Injectable, runInInjectionContext } from '@angular/core';
import { type PreloadingStrategy, type Route, Router } from '@angular/router';
import { wait } from '@common/wait';
import { defer, EMPTY, lastValueFrom, type Observable } from 'rxjs';
import { renderPath } from '../session/data/render-order';

/**
 * The delay in milliseconds before pages are downloaded in advance. The first page and its data come before, and the
 * long list of a large club's members comes after.
 */
const PRELOAD_DELAY_MS = 1000;
const HOME = 'dashboard';

/** Downloads the pages with the mark `ahead` in advance, so that they also open without a connection. */
@Injectable({ providedIn: 'root' })
export class PagePreloader implements PreloadingStrategy {
  private readonly injector = inject(EnvironmentInjector);
  private lastDownload?: Promise<unknown>;

  /**
   * Downloads one page after another. If they came together, a page that somebody taps would have to wait for all of
   * them.
   */
  preload({ data }: Route, load: () => Observable<unknown>): Observable<unknown> {
    // An automated browser is rendering a page of a website, so no other page will be opened.
    if (!data?.['ahead'] || location.pathname === renderPath) return EMPTY;
    return defer(() => {
      this.lastDownload ??= this.downloadParentPage().then(() => wait(PRELOAD_DELAY_MS));
      return (this.lastDownload = this.lastDownload
        .then(() => lastValueFrom(load(), { defaultValue: 0 }))
        .catch(() => 0));
    });
  }

  /**
   * Downloads the page above the one that a link has opened. The person hasn't seen it yet, and may want to go there
   * when the network is gone.
   */
  private async downloadParentPage(): Promise<void> {
    const [root, area = HOME, ...more] = location.pathname.split('/').filter(Boolean);
    if (root !== 'app' || (area === HOME && !more.length)) return;

    const app = this.injector.get(Router).config.find(({ path }) => path === 'app');
    const above = app?.children?.find(({ path }) => path === (more.length ? area : HOME));
    const pages = [above, above?.children?.find(({ path }) => !path)];
    const load = (page?: Route) => runInInjectionContext(this.injector, () => page?.loadComponent?.());
    // If the person opens the missing page later, they get a message.
    await Promise.all(pages.map(async (page) => load(page))).catch(() => undefined);
  }
}
