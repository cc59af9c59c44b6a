import { inject, Injectable } from '@angular/core';
import type { Job } from '@app/area-slots';
import { LanguageService } from '@app/platform/data/language.service';
import { homePathPattern, reportFirstPageVisible } from '@app/session/data/ahead';
import { withTimeout } from '@common/wait';

/** The longest time in milliseconds to wait until a page is drawn. Browsers don't draw pages in the background. */
const HIDDEN = 300;
/** The time in milliseconds before the rest of the app loads if the first page doesn't report that it is ready. */
const LATEST = 5000;
/** The longest time in milliseconds for which long lists wait for the home page. */
const LISTS_WAIT = 1000;

/** Delays less important work until the first page is visible, so that this page loads faster. */
@Injectable({ providedIn: 'root' })
export class FirstViewService {
  private readonly language = inject(LanguageService);
  private tell = () => {};

  /** Resolves when the first page is visible and the rest of the app may load. */
  readonly shown = new Promise<void>((resolve) => (this.tell = resolve));

  /**
   * Whether the app was opened at the home page. It needs only a few records, while other pages may need all of them.
   */
  readonly isHome = homePathPattern.test(location.pathname);

  /** Resolves when long lists may be loaded. */
  async passed(): Promise<void> {
    if (!this.isHome) return;
    await withTimeout(this.shown, LISTS_WAIT);
  }

  show(): void {
    void this.follow();
  }

  private async follow(): Promise<void> {
    // Wait until the page is drawn, because loading all texts keeps a slow phone busy.
    const drawn = new Promise<void>((over) => requestAnimationFrame(() => setTimeout(over)));
    await withTimeout(drawn, HIDDEN);
    // The rest of the app may need any of the texts.
    await this.language.loadAllTexts();
    this.tell();
    reportFirstPageVisible();
  }

  /** Delays a job until the first page is visible. */
  after<T>(job: Job<T>): Job<T> {
    return async (app) => {
      await this.shown;
      return job(app);
    };
  }

  /** For pages that don't report when they are ready. */
  showSoon(): void {
    setTimeout(() => this.show(), LATEST);
  }
}
