import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { filter, fromEvent, Subject } from 'rxjs';
import { everyTab } from '../home/data/tabs';
import { ClubService } from '../session/data/club.service';
import { goBackOrDismiss, hasPageBelow } from '../shared/data/modal-leaving';

type Overlay =
  | HTMLIonModalElement
  | HTMLIonPopoverElement
  | HTMLIonActionSheetElement
  | HTMLIonAlertElement
  | HTMLIonMenuElement
  | (HTMLElement & { close: () => unknown });

/** An entry in the browser's history that was added for an overlay. */
interface Cover {
  /** How many entries it is above the one of the page. */
  level: number;
  /** The address of the page below the overlay. */
  page: string;
}

interface Open {
  overlay: Overlay;
  level: number;
  /** True while the overlay is closing. It may still be asking the person about unsaved changes. */
  isLeaving?: boolean;
}

/** The events with which overlays report that they open and close. */
const events = [
  ...['Modal', 'Popover', 'ActionSheet', 'Alert'].map((name) => [
    `ion${name}WillPresent`,
    `ion${name}WillDismiss`,
  ]),
  ['ionWillOpen', 'ionWillClose'],
  ['pageCovered', 'pageUncovered'],
] as [string, string][];

/**
 * Emits `popstate` events before the router receives them. The browser calls listeners in the order in which they were
 * added, and the router adds its own as soon as it is created.
 */
const moves = new Subject<PopStateEvent>();
window.addEventListener('popstate', (event) => moves.next(event), { capture: true });

/**
 * Lets the browser's back button close overlays before it leaves the page. In a modal with several pages, it goes back
 * through these first.
 *
 * Each overlay adds an entry to the browser's history. If the overlay is closed in another way, its entry stays: the
 * next overlay uses it, or the back button skips it. To remove the entry would take a moment, and could undo a
 * navigation that has just begun.
 */
@Injectable({ providedIn: 'root' })
export class BrowserBackService {
  private readonly router = inject(Router);

  private open: Open[] = [];
  /** The last known entry in the history. When the browser reports a step back, it has already left this entry. */
  private here = coverNow();
  /** The current club. Each entry in the history stores its club, so this also works after a reload. */
  private club: string = history.state?.club ?? '';

  constructor() {
    inject(ClubService)
      .currentClub.pipe(
        filter(({ dravoVoucherId }) => dravoVoucherId > 0),
        takeUntilDestroyed(),
      )
      .subscribe(({ club }) => {
        this.club = club;
        if (!this.router.currentNavigation()) {
          this.noteClub();
        }
      });
    for (const [comes, goes] of events) {
      fromEvent(document, comes)
        .pipe(takeUntilDestroyed())
        .subscribe(({ target }) => this.add(target as Overlay));
      fromEvent(document, goes)
        .pipe(takeUntilDestroyed())
        .subscribe(({ target }) => (this.open = this.open.filter(({ overlay }) => overlay !== target)));
    }
    moves.pipe(takeUntilDestroyed()).subscribe((event) => this.move(event));
    // With Escape, Ionic doesn't close modals that stay open after a tap outside, or popovers while a toast is visible.
    fromEvent<KeyboardEvent>(document, 'keydown', { capture: true })
      .pipe(
        filter(({ key, isComposing }) => key === 'Escape' && !isComposing),
        takeUntilDestroyed(),
      )
      .subscribe((event) => this.escape(event));
    this.router.events
      .pipe(
        filter((event) => event instanceof NavigationEnd),
        takeUntilDestroyed(),
      )
      .subscribe(() => this.arrive());
  }

  private add(overlay: Overlay): void {
    // A modal without a backdrop only shows a message in a corner, so the back button ignores it.
    if (isModal(overlay) && overlay.showBackdrop === false) return;
    this.here = coverNow();
    const isFree = this.here.level > (this.top()?.level ?? 0) && this.here.page === location.href;
    if (!isFree) {
      this.here = { level: this.here.level + 1, page: location.href };
      history.pushState({ ...history.state, modal: this.here }, '');
    }
    this.open.push({ overlay, level: this.here.level });
  }

  private move(event: PopStateEvent): void {
    const from = this.here;
    this.here = coverNow();
    const { level } = this.here;
    if (level >= from.level || location.href !== from.page) return this.stayInClub(event);

    event.stopImmediatePropagation();

    const top = this.top();
    if (!top) return history.go(-1 - level);

    // If the person presses twice quickly, the browser may go back two entries at once.
    const above = this.open.filter((open) => open.level > level).reverse();
    for (const open of above.length ? above : [top]) {
      const isAsked = mayStay(open.overlay);
      if (isAsked && open.level > level) {
        history.go(open.level - level);
      }
      void this.close(open);
      if (isAsked) return;
    }
  }

  /**
   * Doesn't return to an event or a chat of the previous club. Its tab opens instead, with the data of the current
   * club.
   */
  private stayInClub(event: PopStateEvent): void {
    const { club = this.club } = event.state ?? {};
    if (!this.club || club === this.club) return;

    const { pathname } = location;
    const [, tab] = /^\/app\/([^/]+)\/./.exec(pathname) ?? [];
    const address = tab ? `/app/${everyTab.includes(tab) ? tab : 'dashboard'}` : pathname;
    if (tab) {
      history.replaceState(history.state, '', address);
    }
    if (address !== this.router.url) return;

    // The app already shows this address, so the entry is skipped.
    event.stopImmediatePropagation();
    history.back();
  }

  private escape(event: KeyboardEvent): void {
    const top = this.top();
    if (top?.overlay.localName !== 'ion-popover' && !(top && hasWayOut(top.overlay))) return;
    event.stopPropagation();
    void this.close(top);
  }

  private async close(open: Open): Promise<void> {
    if (open.isLeaving || mustBeAnswered(open.overlay)) return;
    open.isLeaving = true;
    if (isModal(open.overlay)) {
      await goBackOrDismiss(open.overlay);
    } else if ('dismiss' in open.overlay) {
      await open.overlay.dismiss(undefined, 'backdrop');
    } else {
      await open.overlay.close();
    }
    open.isLeaving = false;
  }

  /**
   * If a page has replaced the previous one, it uses the topmost entry. This one may belong to an overlay. It stays
   * marked as such, because the previous page's own entry is still below it.
   */
  private arrive(): void {
    const isReplaced = this.router.currentNavigation()?.extras.replaceUrl;
    if (isReplaced && this.here.level && !history.state?.modal) {
      history.replaceState({ ...history.state, modal: this.here }, '');
    }
    this.here = coverNow();
    this.noteClub();
  }

  private noteClub(): void {
    if (this.club && history.state?.club !== this.club) {
      history.replaceState({ ...history.state, club: this.club }, '');
    }
  }

  private top() {
    // An overlay that was a part of a page may have been removed with it.
    this.open = this.open.filter(({ overlay }) => overlay.isConnected);
    return this.open.at(-1);
  }
}

const coverNow = (): Cover => history.state?.modal ?? { level: 0, page: location.href };

const mustBeAnswered = (overlay: Overlay) =>
  overlay.localName === 'ion-alert' && !(overlay as HTMLIonAlertElement).backdropDismiss;

const isModal = (overlay: Overlay): overlay is HTMLIonModalElement => overlay.localName === 'ion-modal';

/** Whether a modal ignores taps outside, but has a button in its header that closes it. */
const hasWayOut = (overlay: Overlay) =>
  isModal(overlay) &&
  !overlay.backdropDismiss &&
  overlay.showBackdrop &&
  !!overlay.querySelector('app-modal-head ion-button');

const mayStay = (overlay: Overlay) =>
  mustBeAnswered(overlay) ||
  hasPageBelow(overlay) ||
  ('canDismiss' in overlay && typeof overlay.canDismiss === 'function');
