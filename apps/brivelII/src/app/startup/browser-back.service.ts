import { inject, Service } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { filter, firstValueFrom, fromEvent, Subject } from 'rxjs';
import { allTabNames } from '../home/data/tabs';
import { ClubService } from '../session/data/club.service';
import { goBackOrDismiss, hasPreviousPage } from '../shared/data/modal-leaving';

type Overlay =
  | HTMLIonModalElement
  | HTMLIonPopoverElement
  | HTMLIonActionSheetElement
  | HTMLIonAlertElement
  | HTMLIonMenuElement
  | (HTMLElement & { close: () => unknown });

/** An entry in the browser's history that was added for an overlay, such as a modal. */
interface OverlayEntry {
  /** 0 for the page itself, 1 for the first overlay that has opened above it, 2 for the next one, and so on. */
  level: number;
  /** The URL of the page below the overlay. */
  page: string;
}

interface OpenOverlay {
  overlay: Overlay;
  /** The level of its entry in the history. */
  level: number;
  /** True while the overlay is closing. It may still be asking the person about unsaved changes. */
  isClosing?: boolean;
}

/** The events with which overlays report that they open and close. */
const OVERLAY_EVENTS = [
  { open: 'ionModalWillPresent', close: 'ionModalWillDismiss' },
  { open: 'ionPopoverWillPresent', close: 'ionPopoverWillDismiss' },
  { open: 'ionActionSheetWillPresent', close: 'ionActionSheetWillDismiss' },
  { open: 'ionAlertWillPresent', close: 'ionAlertWillDismiss' },
  { open: 'ionWillOpen', close: 'ionWillClose' },
  { open: 'pageCovered', close: 'pageUncovered' },
];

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
 * next overlay uses it, or the back button skips it. Removing the entry would take a moment, and could undo a navigation
 * that has just begun.
 */
@Service()
export class BrowserBackService {
  private readonly router = inject(Router);

  private openOverlays: OpenOverlay[] = [];
  /** The last known entry in the history. When the browser reports a step back, it has already left this entry. */
  private currentEntry = readOverlayEntry();
  /**
   * The code of the current club. Each entry in the history stores its club, so the code is still known after a reload.
   */
  private clubCode: string = history.state?.club ?? '';

  constructor() {
    this.followCurrentClub();
    for (const events of OVERLAY_EVENTS) {
      fromEvent(document, events.open)
        .pipe(takeUntilDestroyed())
        .subscribe(({ target }) => this.addOverlay(target as Overlay));
      fromEvent(document, events.close)
        .pipe(takeUntilDestroyed())
        .subscribe(({ target }) => this.removeOverlay(target as Overlay));
    }
    historyMoves.pipe(takeUntilDestroyed()).subscribe((event) => this.handleHistoryMove(event));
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

  private followCurrentClub(): void {
    inject(ClubService)
      .currentClub.pipe(
        filter(({ dravoVoucherId }) => dravoVoucherId > 0),
        takeUntilDestroyed(),
      )
      .subscribe(({ club }) => {
        this.clubCode = club;
        const isNavigating = !!this.router.currentNavigation();
        if (!isNavigating) {
          this.storeClubInHistory();
        }
      });
  }

  /** Adds an entry to the browser's history for an overlay that opens, or uses one that is left over. */
  private addOverlay(overlay: Overlay): void {
    // A modal without a backdrop only shows a message in a corner, so the back button ignores it.
    const isMessageInCorner = isModal(overlay) && overlay.showBackdrop === false;
    if (isMessageInCorner) return;

    this.currentEntry = readOverlayEntry();
    const { level, page } = this.currentEntry;
    const topLevel = this.findTopOverlay()?.level ?? 0;
    const isUnusedEntry = level > topLevel && page === location.href;
    if (!isUnusedEntry) {
      this.currentEntry = { level: level + 1, page: location.href };
      history.pushState({ ...history.state, modal: this.currentEntry }, '');
    }
    this.openOverlays.push({ overlay, level: this.currentEntry.level });
  }

  private removeOverlay(closedOverlay: Overlay): void {
    this.openOverlays = this.openOverlays.filter(({ overlay }) => overlay !== closedOverlay);
  }

  /** When the browser has gone back from an overlay's entry, closes the overlay instead of leaving the page. */
  private handleHistoryMove(event: PopStateEvent): void {
    const previousEntry = this.currentEntry;
    this.currentEntry = readOverlayEntry();
    const { level } = this.currentEntry;
    const isOnSamePage = location.href === previousEntry.page;
    const hasLeftOverlayEntry = isOnSamePage && level < previousEntry.level;
    if (!hasLeftOverlayEntry) {
      this.skipPageOfPreviousClub(event);
      return;
    }

    // The router must not react to this event.
    event.stopImmediatePropagation();
    const topOverlay = this.findTopOverlay();
    if (topOverlay) {
      void this.closeOverlaysAbove(level, topOverlay);
    } else {
      // The overlays of these entries have already been closed. So skip the entries and leave the page, as the person
      // expects.
      history.go(-1 - level);
    }
  }

  /** Closes the overlays above an entry of the history, or at least the topmost one. */
  private async closeOverlaysAbove(level: number, topOverlay: OpenOverlay): Promise<void> {
    // If the person presses twice quickly, the browser may go back two entries at once.
    const overlaysAbove = this.openOverlays.filter((open) => open.level > level).reverse();
    for (const open of overlaysAbove.length ? overlaysAbove : [topOverlay]) {
      const mayStayOpen = canStayOpen(open.overlay);
      if (mayStayOpen && open.level > level) {
        history.go(open.level - level);
        // The overlay may ask a question, which adds an entry of its own. The browser has to be back at the right one.
        await firstValueFrom(historyMoves);
      }
      void this.closeOverlay(open);
      if (mayStayOpen) return;
    }
  }

  /**
   * Prevents the browser from returning to an event or a chat of the previous club. The tab's first page opens instead,
   * with the data of the current club.
   */
  private skipPageOfPreviousClub(event: PopStateEvent): void {
    const { club = this.clubCode } = event.state ?? {};
    if (!this.clubCode || club === this.clubCode) return;

    const { pathname } = location;
    const [, tab] = /^\/app\/([^/]+)\/./.exec(pathname) ?? [];
    let path = pathname;
    if (tab) {
      path = allTabNames.includes(tab) ? `/app/${tab}` : '/app/dashboard';
      history.replaceState(history.state, '', path);
    }
    const isAlreadyOpen = path === this.router.url;
    if (isAlreadyOpen) {
      event.stopImmediatePropagation();
      history.back();
    }
  }

  /**
   * Closes two kinds of overlays that Ionic leaves open when the person presses Escape: modals that also stay open after
   * a tap outside, and popovers while a toast is visible.
   */
  private handleEscape(event: KeyboardEvent): void {
    const topOverlay = this.findTopOverlay();
    if (!topOverlay) return;

    const { overlay } = topOverlay;
    const isPopover = overlay.localName === 'ion-popover';
    if (isPopover || hasOnlyCloseButton(overlay)) {
      event.stopPropagation();
      void this.closeOverlay(topOverlay);
    }
  }

  private async closeOverlay(open: OpenOverlay): Promise<void> {
    const { overlay } = open;
    if (open.isClosing || mustBeAnswered(overlay)) return;

    open.isClosing = true;
    if (isModal(overlay)) {
      await goBackOrDismiss(overlay);
    } else if ('dismiss' in overlay) {
      await overlay.dismiss(undefined, 'backdrop');
    } else {
      await overlay.close();
    }
    open.isClosing = false;
  }

  /**
   * Updates the history entry of a page that has just opened. If the page has replaced an entry that was added for an
   * overlay, the entry stays marked as such, because the previous page's own entry is still below it.
   */
  private handleNavigationEnd(): void {
    const hasReplacedPage = this.router.currentNavigation()?.extras.replaceUrl;
    const isOverlayEntry = this.currentEntry.level > 0;
    if (hasReplacedPage && isOverlayEntry && !history.state?.modal) {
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

  private findTopOverlay(): OpenOverlay | undefined {
    // An overlay that was a part of a page may have disappeared with the page.
    this.openOverlays = this.openOverlays.filter(({ overlay }) => overlay.isConnected);
    return this.openOverlays.at(-1);
  }
}

/** The current entry of the browser's history. If it wasn't added for an overlay, its level is 0. */
function readOverlayEntry(): OverlayEntry {
  return history.state?.modal ?? { level: 0, page: location.href };
}

/** Whether an alert can only be closed with one of its buttons. */
function mustBeAnswered(overlay: Overlay): boolean {
  const isAlert = overlay.localName === 'ion-alert';
  return isAlert && !(overlay as HTMLIonAlertElement).backdropDismiss;
}

function isModal(overlay: Overlay): overlay is HTMLIonModalElement {
  return overlay.localName === 'ion-modal';
}

/** Whether an overlay is a modal that ignores taps outside, but has a button in its header that closes it. */
function hasOnlyCloseButton(overlay: Overlay): boolean {
  if (!isModal(overlay)) return false;

  const ignoresTapsOutside = !overlay.backdropDismiss && overlay.showBackdrop;
  return ignoresTapsOutside && !!overlay.querySelector('app-modal-head ion-button');
}

/** Whether an overlay may stay open when the back button is pressed, for example because of unsaved changes. */
function canStayOpen(overlay: Overlay): boolean {
  const decidesItself = 'canDismiss' in overlay && typeof overlay.canDismiss === 'function';
  return mustBeAnswered(overlay) || hasPreviousPage(overlay) || decidesItself;
}
