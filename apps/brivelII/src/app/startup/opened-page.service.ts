import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { NavigationStart, Router } from '@angular/router';
import { fromEvent } from 'rxjs';
import { FocusManager } from '../platform/data/focus-manager';
import { headingOf } from '../platform/data/heading';
import { SeoService } from '../platform/data/seo.service';
import { StartService } from './start.service';

/** A page may change many times while it loads. */
const PAUSE = 100;

/** Hears when a page has opened, whatever outlet it is in. Its heading names the window. */
@Injectable({ providedIn: 'root' })
export class OpenedPageService {
  private readonly router = inject(Router);
  private readonly seo = inject(SeoService);
  private readonly start = inject(StartService);

  private page = document.querySelector('ion-router-outlet > .ion-page');
  private named?: Element | null;
  private timer?: ReturnType<typeof setTimeout>;
  /** The title of the page before, and the one that was given last. */
  private titles: string[] = [];

  constructor() {
    fromEvent(document, 'ionViewDidEnter', { capture: true })
      .pipe(takeUntilDestroyed())
      .subscribe(({ target }) => this.enter(target as Element));
    this.router.events.pipe(takeUntilDestroyed()).subscribe((event) => {
      if (event instanceof NavigationStart) {
        this.titles = [document.title];
      }
    });
    const changes = new MutationObserver(() => this.lookSoon());
    // Whoever signs in brings the app's own title back, maybe after the page has named itself.
    for (const place of [document.getElementById('main-content'), document.querySelector('title')]) {
      if (place) {
        changes.observe(place, { subtree: true, childList: true, characterData: true });
      }
    }
    this.lookSoon();
    new FocusManager();
  }

  private enter(page: Element): void {
    if (page.parentElement?.localName !== 'ion-router-outlet') return;
    this.page = page;
    this.lookSoon();
  }

  private lookSoon(): void {
    this.timer ??= setTimeout(() => {
      this.timer = undefined;
      this.nameWindow(headingOf(this.page));
    }, PAUSE);
  }

  /** Some pages have a title of their own, which says more. */
  private nameWindow(heading?: HTMLElement): void {
    // On a phone a search may take the heading's place.
    if (!heading && this.named === this.page) return;

    this.named = this.page;
    const general = this.start.title();
    if (![...this.titles, this.seo.titleOf([general])].includes(document.title)) return;

    const parts = heading ? partsOf(heading) : [general];
    if (document.title !== this.seo.titleOf(parts)) {
      this.seo.setTitle(parts);
    }
    this.titles = [document.title];
  }
}

/** From the page to the whole. Some headings say only of what kind it is, and in `data-about` which one. */
function partsOf(heading: HTMLElement): string[] {
  const parts = heading.matches('.below') ? [...heading.children].reverse() : [heading];
  const texts = parts.map(({ textContent }) => textContent.replace(/\s+/g, ' ').trim());
  return [heading.dataset['about'] ?? '', ...texts].filter(Boolean);
}
