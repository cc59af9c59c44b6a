import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { NavigationEnd, NavigationStart, Router } from '@angular/router';
import { fromEvent } from 'rxjs';
import { isShown } from './platform/data/is-shown';
import { keepPlace } from './platform/data/kept-place';
import { SeoService } from './platform/data/seo.service';
import { StartService } from './start.service';

/** A page may change many times while it loads. */
const PAUSE = 100;

const overlays = 'ion-modal, ion-popover, ion-alert, ion-action-sheet, ion-menu';

/**
 * Hears when a page has opened, whatever outlet it is in. Its heading names the window. Who came by a key goes on from
 * there, and from where they were when the page closes.
 */
@Injectable({ providedIn: 'root' })
export class OpenedPageService {
  private readonly router = inject(Router);
  private readonly seo = inject(SeoService);
  private readonly start = inject(StartService);

  private page = document.querySelector('ion-router-outlet > .ion-page');
  private named?: Element | null;
  private address = this.router.url;
  /** What the person used last. */
  private byKey = false;
  private focused?: Element;
  /** From which pages, and from what there, this one was reached. */
  private way: { address: string; from?: Element }[] = [];
  /** Whoever led to the page that opens, and those that wait where it leads back to. */
  private move?: { opener?: Element; back: (Element | undefined)[]; isOpen?: boolean };
  private timer?: ReturnType<typeof setTimeout>;
  /** The title of the page before, and the one that was given last. */
  private titles: string[] = [];

  constructor() {
    const hear = (name: string, listener: (event: Event) => void) =>
      fromEvent(document, name, { capture: true }).pipe(takeUntilDestroyed()).subscribe(listener);
    hear('keydown', () => this.take(true));
    hear('pointerdown', () => this.take(false));
    hear('focusin', (event) => (this.focused = event.composedPath()[0] as Element));
    hear('ionViewDidEnter', ({ target }) => this.enter(target as Element));
    this.router.events.pipe(takeUntilDestroyed()).subscribe((event) => {
      if (event instanceof NavigationStart) this.titles = [document.title];
      if (event instanceof NavigationEnd) this.arrive(event.urlAfterRedirects);
    });
    const changes = new MutationObserver(() => this.lookSoon());
    const pages = document.getElementById('main-content');
    if (pages) changes.observe(pages, { subtree: true, childList: true, characterData: true });
    this.lookSoon();
    keepPlace();
  }

  /** Whoever does something else meanwhile isn't called away from it. */
  private take(byKey: boolean): void {
    this.byKey = byKey;
    this.move = undefined;
  }

  private arrive(address: string): void {
    if (address === this.address) return;
    const known = this.way.findIndex((step) => step.address === address);
    const back = known < 0 ? [] : this.way.splice(known).map(({ from }) => from);
    const opener = this.focused;
    if (known < 0) {
      this.way = this.way.filter(({ from }) => from?.isConnected);
      this.way.push({ address: this.address, from: opener });
    }
    this.address = address;
    this.move = this.byKey ? { opener, back } : undefined;
  }

  private enter(page: Element): void {
    if (page.parentElement?.localName !== 'ion-router-outlet') return;
    this.page = page;
    if (this.move) this.move.isOpen = true;
    this.lookSoon();
  }

  private lookSoon(): void {
    this.timer ??= setTimeout(() => {
      this.timer = undefined;
      this.look();
    }, PAUSE);
  }

  private look(): void {
    const heading = headingOf(this.page);
    this.nameWindow(heading);
    if (!this.move?.isOpen) return;
    const { opener, back } = this.move;
    // A button that is still there leads to the page, and not back from another.
    const before = isShown(opener) ? undefined : [...back].reverse().find(isShown);
    const next = before ?? heading;
    if (!next) return;
    this.move = undefined;
    const { activeElement } = document;
    if (isShown(activeElement) && activeElement?.closest(`${overlays}, input, textarea`)) return;
    if (heading && next === heading) heading.tabIndex = -1;
    (next as HTMLElement).focus();
  }

  /** Some pages have a title of their own, which says more. */
  private nameWindow(heading?: HTMLElement): void {
    // On a phone a search may take the heading's place.
    if (!heading && this.named === this.page) return;
    this.named = this.page;
    const general = this.start.title();
    if (![...this.titles, this.seo.titleOf([general])].includes(document.title)) return;
    const parts = heading ? partsOf(heading) : [general];
    if (document.title !== this.seo.titleOf(parts)) this.seo.setTitle(parts);
    this.titles = [document.title];
  }
}

/** Of the innermost page that has one: beside a list, what is open there. */
function headingOf(page: Element | null): HTMLElement | undefined {
  const inner = [...(page?.querySelectorAll('ion-router-outlet > .ion-page') ?? [])].reverse().find(isShown);
  for (let at = inner ?? page; at; at = at.parentElement?.closest('ion-router-outlet > .ion-page') ?? null) {
    const own = [...at.querySelectorAll('h1')].find(
      (heading) =>
        heading.closest('ion-router-outlet > .ion-page') === at &&
        isShown(heading) &&
        heading.textContent.trim(),
    );
    if (own) return own;
  }
  return undefined;
}

/** From the page to the whole. Some headings say only of what kind it is, and in `data-about` which one. */
function partsOf(heading: HTMLElement): string[] {
  const parts = heading.matches('.below') ? [...heading.children].reverse() : [heading];
  const texts = parts.map(({ textContent }) => textContent.replace(/\s+/g, ' ').trim());
  return [heading.dataset['about'] ?? '', ...texts].filter(Boolean);
}
