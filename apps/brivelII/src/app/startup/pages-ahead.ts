import { EnvironmentInjector, inject, runInInjectionContext, Service } from '@angular/core';
import { type PreloadingStrategy, type Route, Router } from '@angular/router';
import { FirstViewService } from '@app/shared/data/first-view.service';
import { wait } from '@common/wait';
import { defer, EMPTY, lastValueFrom, type Observable } from 'rxjs';
import { renderPath } from '../session/data/render-order';

/**
 * How long after the first page other pages are downloaded, in milliseconds. The long list of a large club's members is
 * loaded later.
 */
const PRELOAD_DELAY_MS = 1000;
const HOME = 'dashboard';

/** Downloads the pages with the mark `ahead` in advance, so that they also open without a connection. */
@Service()
export class PagePreloader implements PreloadingStrategy {
  private readonly injector = inject(EnvironmentInjector);
  private readonly firstView = inject(FirstViewService);
  private lastDownload?: Promise<unknown>;

  /**
   * Downloads one page after another. If they came together, a page that somebody taps would have to wait for all of
   * them.
   */
  preload({ data }: Route, load: () => Observable<unknown>): Observable<unknown> {
    // An automated browser is rendering a page of a website, so no other page will be opened.
    const isRenderingWebsite = location.pathname === renderPath;
    if (!data?.['ahead'] || isRenderingWebsite) return EMPTY;

    return defer(() => {
      const previousDownload = this.lastDownload ?? this.prepareDownloads();
      const download = previousDownload.then(() => lastValueFrom(load(), { defaultValue: undefined }));
      // If a page can't be downloaded, the next one still can.
      this.lastDownload = download.catch(() => undefined);
      return this.lastDownload;
    });
  }

  private async prepareDownloads(): Promise<void> {
    await this.downloadParentPage();
    await this.firstView.firstPageVisible;
    await wait(PRELOAD_DELAY_MS);
  }

  /**
   * Downloads the page above the one that a link has opened. The person hasn't seen it yet, and may want to go there
   * when the network is gone.
   */
  private async downloadParentPage(): Promise<void> {
    const [root, area = HOME, ...pathInArea] = location.pathname.split('/').filter(Boolean);
    const isDeepLink = pathInArea.length > 0;
    const hasParentPage = root === 'app' && (isDeepLink || area !== HOME);
    if (!hasParentPage) return;

    const appRoute = this.injector.get(Router).config.find(({ path }) => path === 'app');
    const parentPath = isDeepLink ? area : HOME;
    const parentRoute = appRoute?.children?.find(({ path }) => path === parentPath);
    // On a wide screen, the parent page shows another page beside it, which has an empty path.
    const routeBeside = parentRoute?.children?.find(({ path }) => !path);
    const download = async (route?: Route) =>
      runInInjectionContext(this.injector, () => route?.loadComponent?.());
    // If a download fails and the person opens the page later, they get a message.
    await Promise.all([download(parentRoute), download(routeBeside)]).catch(() => undefined);
  }
}
