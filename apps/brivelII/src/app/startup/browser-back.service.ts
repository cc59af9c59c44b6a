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
interface OverlayEntry {
  /** How many entries it is above the one of the page. */
  level: number;
  /** The address of the page below the overlay. */
  pageUrl: string;
}

interface OpenOverlay {
  overlay: Overlay;
  level: number;
  /** True while the overlay is closing. It may still be asking the person about unsaved changes. */
  isClosing?: boolean;
}

/** The events with which overlays report that they open and close. */
const OVERLAY_EVENTS = [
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
const historyMoves = new Subject<PopStateEvent>();
window.addEventListener('popstate', (event) => historyMoves.next(event), { capture: true });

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

  private openOverlays: OpenOverlay[] = [];
  /** The last known entry in the history. When the browser reports a step back, it has already left this entry. */
  private currentEntry = readOverlayEntry();
  /** The current club. Each entry in the history stores its club, so this also works after a reload. */
  private clubCode: string = history.state?.club ?? '';

  constructor() {
    inject(ClubService)
      .currentClub.pipe(
        filter(({ dravoVoucherId }) => dravoVoucherId > 0),
        takeUntilDestroyed(),
      )
      .subscribe(({ club }) => {
        this.clubCode = club;
        if (!this.router.currentNavigation()) {
          this.storeClubInHistory();
        }
      });
    for (const [comes, goes] of OVERLAY_EVENTS) {
      fromEvent(document, comes)
        .pipe(takeUntilDestroyed())
        .subscribe(({ target }) => this.addOverlay(target as Overlay));
      fromEvent(document, goes)
        .pipe(takeUntilDestroyed())
        .subscribe(
          ({ target }) => (this.openOverlays = this.openOverlays.filter(({ overlay }) => overlay !== target)),
        );
    }
    historyMoves.pipe(takeUntilDestroyed()).subscribe((event) => this.handleHistoryMove(event));
    // With Escape, Ionic doesn't close modals that stay open after a tap outside, or popovers while a toast is visible.
    fromEvent<KeyboardEvent>(document, 'keydown', { capture: true })
      .pipe(
        filter(({ key, isComposing }) => key === 'Escape' && !isComposing),
        takeUntilDestroyed(),
      )
      .subscribe((event) => this.handleEscape(event));
    this.router.events
      .pipe(
        filter((event) => event instanceof NavigationEnd),
        takeUntilDestroyed(),
      )
      .subscribe(() => this.handleNavigationEnd());
  }

  private addOverlay(overlay: Overlay): void {
    // A modal without a backdrop only shows a message in a corner, so the back button ignores it.
    if (isModal(overlay) && overlay.showBackdrop === false) return;
    this.currentEntry = readOverlayEntry();
    const isFree =
      this.currentEntry.level > (this.findTopOverlay()?.level ?? 0) &&
      this.currentEntry.pageUrl === location.href;
    if (!isFree) {
      this.currentEntry = { level: this.currentEntry.level + 1, pageUrl: location.href };
      history.pushState({ ...history.state, modal: this.currentEntry }, '');
    }
    this.openOverlays.push({ overlay, level: this.currentEntry.level });
  }

  private handleHistoryMove(event: PopStateEvent): void {
    const from = this.currentEntry;
    this.currentEntry = readOverlayEntry();
    const { level } = this.currentEntry;
    if (level >= from.level || location.href !== from.pageUrl) return this.skipPageOfPreviousClub(event);

    event.stopImmediatePropagation();

    const top = this.findTopOverlay();
    if (!top) return history.go(-1 - level);

    // If the person presses twice quickly, the browser may go back two entries at once.
    const above = this.openOverlays.filter((open) => open.level > level).reverse();
    for (const open of above.length ? above : [top]) {
      const isAsked = canStayOpen(open.overlay);
      if (isAsked && open.level > level) {
        history.go(open.level - level);
      }
      void this.closeOverlay(open);
      if (isAsked) return;
    }
  }

  /**
   * Doesn't return to an event or a chat of the previous club. Its tab opens instead, with the data of the current
   * club.
   */
  private skipPageOfPreviousClub(event: PopStateEvent): void {
    const { club = this.clubCode } = event.state ?? {};
    if (!this.clubCode || club === this.clubCode) return;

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

  private handleEscape(event: KeyboardEvent): void {
    const top = this.findTopOverlay();
    if (top?.overlay.localName !== 'ion-popover' && !(top && hasCloseButton(top.overlay))) return;
    event.stopPropagation();
    void this.closeOverlay(top);
  }

  private async closeOverlay(open: OpenOverlay): Promise<void> {
    if (open.isClosing || mustBeAnswered(open.overlay)) return;
    open.isClosing = true;
    if (isModal(open.overlay)) {
      await goBackOrDismiss(open.overlay);
    } else if ('dismiss' in open.overlay) {
      await open.overlay.dismiss(undefined, 'backdrop');
    } else {
      await open.overlay.close();
    }
    open.isClosing = false;
  }

  /**
   * If a page has replaced the previous one, it uses the topmost entry. This one may belong to an overlay. It stays
   * marked as such, because the previous page's own entry is still below it.
   */
  private handleNavigationEnd(): void {
    const isReplaced = this.router.currentNavigation()?.extras.replaceUrl;
    if (isReplaced && this.currentEntry.level && !history.state?.modal) {
      history.replaceState({ ...history.state, modal: this.currentEntry }, '');
    }
    this.currentEntry = readOverlayEntry();
    this.storeClubInHistory();
  }

  private storeClubInHistory(): void {
    if (this.clubCode && history.state?.club !== this.clubCode) {
      history.replaceState({ ...history.state, club: this.clubCode }, '');
    }
  }

  private findTopOverlay() {
    // An overlay that was a part of a page may have been removed with it.
    this.openOverlays = this.openOverlays.filter(({ overlay }) => overlay.isConnected);
    return this.openOverlays.at(-1);
  }
}

const readOverlayEntry = (): OverlayEntry => history.state?.modal ?? { level: 0, pageUrl: location.href };

const mustBeAnswered = (overlay: Overlay) =>
  overlay.localName === 'ion-alert' && !(overlay as HTMLIonAlertElement).backdropDismiss;

const isModal = (overlay: Overlay): overlay is HTMLIonModalElement => overlay.localName === 'ion-modal';

/** Whether a modal ignores taps outside, but has a button in its header that closes it. */
const hasCloseButton = (overlay: Overlay) =>
  isModal(overlay) &&
  !overlay.backdropDismiss &&
  overlay.showBackdrop &&
  !!overlay.querySelector('app-modal-head ion-button');

const canStayOpen = (overlay: Overlay) =>
  mustBeAnswered(overlay) ||
  hasPageBelow(overlay) ||
  ('canDismiss' in overlay && typeof overlay.canDismiss === 'function');
