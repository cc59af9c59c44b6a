import { inject, Injectable } from '@angular/core';
import type { Job } from '@app/area-slots';
import { LanguageService } from '@app/platform/data/language.service';
import { firstPageShown, homePath } from '@app/session/data/ahead';
import { withTimeout } from '@common/wait';

/** A page that wasn't drawn by then is behind another. */
const HIDDEN = 300;
/** However slow the first page is, the rest doesn't wait for longer. */
const LATEST = 5000;
/** For no longer long lists wait until home stands. */
const LISTS_WAIT = 1000;

/** Keeps the line free for what a person opened the app for. */
@Injectable({ providedIn: 'root' })
export class FirstViewService {
  private readonly language = inject(LanguageService);
  private tell = () => {};

  /** The first page shows what it is about: the rest may load. */
  readonly shown = new Promise<void>((resolve) => (this.tell = resolve));

  /** Home stands on a few rows. Any other page may be about all of them. */
  readonly isHome = homePath.test(location.pathname);

  /** Resolves when there is time for long lists. */
  async passed(): Promise<void> {
    if (!this.isHome) return;
    await withTimeout(this.shown, LISTS_WAIT);
  }

  show(): void {
    void this.follow();
  }

  private async follow(): Promise<void> {
    // All words at once keep a slow phone busy. A page in the background isn't drawn.
    const drawn = new Promise<void>((over) => requestAnimationFrame(() => setTimeout(over)));
    await withTimeout(drawn, HIDDEN);
    // What follows may need any word.
    await this.language.loadAllTexts();
    this.tell();
    firstPageShown();
  }

  /** Puts off what loads more of the app. */
  after<T>(job: Job<T>): Job<T> {
    return async (app) => {
      await this.shown;
      return job(app);
    };
  }

  /** For a page that can't tell. */
  showSoon(): void {
    setTimeout(() => this.show(), LATEST);
  }
}
