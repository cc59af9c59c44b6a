import { inject, Service, signal } from '@angular/core';
import type { Job } from '@app/area-slots';
import { LanguageService } from '@app/platform/data/language.service';
import { homePathPattern, reportFirstPageVisible } from '@app/session/data/ahead';
import { pageDrawn } from '@app/shared/rendered-signal';
import { withTimeout } from '@common/wait';

/** How long to wait until the page is drawn. Browsers don't draw a page that is in the background. */
const DRAWING_TIMEOUT_MS = 300;
/** When to load the rest of the app if the first page doesn't report that it is ready. */
const FIRST_PAGE_TIMEOUT_MS = 5000;
/** How long the lists with thousands of records wait for the home page. */
const MAX_LIST_DELAY_MS = 1000;

/** Delays less important work until the first page is visible, so that this page loads faster. */
@Service()
export class FirstViewService {
  private readonly language = inject(LanguageService);
  private resolveFirstPageVisible = () => {};

  /** Resolves when the first page is visible and the rest of the app may load. */
  readonly firstPageVisible = new Promise<void>((resolve) => {
    this.resolveFirstPageVisible = resolve;
  });

  /** The same for templates: true as soon as `firstPageVisible` has resolved. */
  readonly isFirstPageVisible = signal(false);

  /** Whether the app was opened at the home page, which needs only a few records. Other pages may need all of them. */
  readonly isOpenedAtHome = homePathPattern.test(location.pathname);

  /** Lets the home page load first. Call it before loading a long list. */
  async waitBeforeLongLists(): Promise<void> {
    if (!this.isOpenedAtHome) return;
    await withTimeout(this.firstPageVisible, MAX_LIST_DELAY_MS);
  }

  reportFirstPageReady(): void {
    void this.startRestOfApp();
  }

  private async startRestOfApp(): Promise<void> {
    // Wait until the page is drawn, because loading all texts keeps a slow phone busy for a while.
    await withTimeout(pageDrawn(), DRAWING_TIMEOUT_MS);
    // The rest of the app may need any of the texts.
    await this.language.loadAllTexts();
    this.isFirstPageVisible.set(true);
    this.resolveFirstPageVisible();
    reportFirstPageVisible();
  }

  /** Delays a job until the first page is visible. */
  delayUntilFirstPageVisible<Result>(job: Job<Result>): Job<Result> {
    return async (app) => {
      await this.firstPageVisible;
      return job(app);
    };
  }

  /** Starts the rest of the app after a few seconds, if the first page doesn't report that it is ready. */
  reportFirstPageReadyLater(): void {
    setTimeout(() => this.reportFirstPageReady(), FIRST_PAGE_TIMEOUT_MS);
  }
}
