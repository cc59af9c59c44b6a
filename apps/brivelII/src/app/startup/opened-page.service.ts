import { inject, Service } from '@angular/core';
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
@Service()
export class OpenedPageService {
  private readonly router = inject(Router);
  private readonly seo = inject(SeoService);
  private readonly start = inject(StartService);

  /** The page that is open now. */
  private openPage = document.querySelector('ion-router-outlet > .ion-page');
  /** The page for which the title was last set. */
  private titledPage?: Element | null;
  private updateTimer?: ReturnType<typeof setTimeout>;
  /** The titles that may be replaced. Any other title was set by the page itself. */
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
    this.observeChanges();
    this.scheduleTitleUpdate();
    new FocusManager();
  }

  /** Updates the title when the pages change. A sign-in also resets the title, maybe after the page has set it. */
  private observeChanges(): void {
    const observer = new MutationObserver(() => this.scheduleTitleUpdate());
    const observedElements = [document.getElementById('main-content'), document.querySelector('title')];
    for (const element of observedElements) {
      if (element) {
        observer.observe(element, { subtree: true, childList: true, characterData: true });
      }
    }
  }

  private handleOpenedPage(page: Element): void {
    const isInModal = page.parentElement?.localName !== 'ion-router-outlet';
    if (isInModal) return;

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
    const defaultTitle = this.start.defaultTitle();
    const replaceableTitles = [...this.replaceableTitles, this.seo.titleOf([defaultTitle])];
    if (!replaceableTitles.includes(document.title)) return;

    const parts = heading ? titlePartsOf(heading) : [defaultTitle];
    if (document.title !== this.seo.titleOf(parts)) {
      this.seo.setTitle(parts);
    }
    this.replaceableTitles = [document.title];
  }
}

/**
 * The parts of the window's title, beginning with the most specific one. If a heading only names the kind of page, its
 * attribute `data-about` says what the page is about.
 */
function titlePartsOf(heading: HTMLElement): string[] {
  const hasSeveralLines = heading.matches('.below');
  const lines = hasSeveralLines ? [...heading.children].reverse() : [heading];
  const texts = lines.map(({ textContent }) => textContent.replace(/\s+/g, ' ').trim());
  const topic = heading.dataset['about'] ?? '';
  return [topic, ...texts].filter(Boolean);
}
