import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { NavigationStart, Router } from '@angular/router';
import { fromEvent } from 'rxjs';
import { FocusManager } from '../platform/data/focus-manager';
import { findPageHeading } from '../platform/data/heading';
import { SeoService } from '../platform/data/seo.service';
import { StartService } from './start.service';

/** The delay in milliseconds before the heading is read, because a page may change many times while it loads. */
const TITLE_UPDATE_DELAY_MS = 100;

/** Sets the window's title to the heading of the page that has opened. */
@Injectable({ providedIn: 'root' })
export class OpenedPageService {
  private readonly router = inject(Router);
  private readonly seo = inject(SeoService);
  private readonly start = inject(StartService);

  private openPage = document.querySelector('ion-router-outlet > .ion-page');
  private titledPage?: Element | null;
  private updateTimer?: ReturnType<typeof setTimeout>;
  /** The title of the previous page, and the one that was last set here. Any other title was set by the page itself. */
  private replaceableTitles: string[] = [];

  constructor() {
    fromEvent(document, 'ionViewDidEnter', { capture: true })
      .pipe(takeUntilDestroyed())
      .subscribe(({ target }) => this.handleOpenedPage(target as Element));
    this.router.events.pipe(takeUntilDestroyed()).subscribe((event) => {
      if (event instanceof NavigationStart) {
        this.replaceableTitles = [document.title];
      }
    });
    const changes = new MutationObserver(() => this.scheduleTitleUpdate());
    // A sign-in resets the window's title, maybe after the page has set it.
    for (const place of [document.getElementById('main-content'), document.querySelector('title')]) {
      if (place) {
        changes.observe(place, { subtree: true, childList: true, characterData: true });
      }
    }
    this.scheduleTitleUpdate();
    new FocusManager();
  }

  private handleOpenedPage(page: Element): void {
    if (page.parentElement?.localName !== 'ion-router-outlet') return;
    this.openPage = page;
    this.scheduleTitleUpdate();
  }

  private scheduleTitleUpdate(): void {
    this.updateTimer ??= setTimeout(() => {
      this.updateTimer = undefined;
      this.updateTitle(findPageHeading(this.openPage));
    }, TITLE_UPDATE_DELAY_MS);
  }

  /** Sets the window's title, unless the page has set a more precise one itself. */
  private updateTitle(heading?: HTMLElement): void {
    // On a phone, a search field may replace the heading. Then the title stays.
    if (!heading && this.titledPage === this.openPage) return;

    this.titledPage = this.openPage;
    const general = this.start.defaultTitle();
    if (![...this.replaceableTitles, this.seo.titleOf([general])].includes(document.title)) return;

    const parts = heading ? titlePartsOf(heading) : [general];
    if (document.title !== this.seo.titleOf(parts)) {
      this.seo.setTitle(parts);
    }
    this.replaceableTitles = [document.title];
  }
}

/**
 * The parts of the title, from the page to the whole. If a heading only names the kind of page, `data-about` says what
 * it is about.
 */
function titlePartsOf(heading: HTMLElement): string[] {
  const parts = heading.matches('.below') ? [...heading.children].reverse() : [heading];
  const texts = parts.map(({ textContent }) => textContent.replace(/\s+/g, ' ').trim());
  return [heading.dataset['about'] ?? '', ...texts].filter(Boolean);
}
