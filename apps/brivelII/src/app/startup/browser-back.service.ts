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

/** What an entry of the history says that was made for something over a page. */
interface Cover {
  /** How many entries it stands above the page's own. */
  level: number;
  /** The address of the page beneath. */
  page: string;
}

interface Open {
  overlay: Overlay;
  level: number;
  /** It was told to close, and may be asking the person first. */
  isLeaving?: boolean;
}

/** How something tells that it comes and goes. */
const events = [
  ...['Modal', 'Popover', 'ActionSheet', 'Alert'].map((name) => [
    `ion${name}WillPresent`,
    `ion${name}WillDismiss`,
  ]),
  ['ionWillOpen', 'ionWillClose'],
  ['pageCovered', 'pageUncovered'],
] as [string, string][];

/**
 * Heard before the router hears of them, which listens as soon as it is made: a browser calls those who listen to the
 * window in their order.
 */
const moves = new Subject<PopStateEvent>();
window.addEventListener('popstate', (event) => moves.next(event), { capture: true });

/**
 * A browser's way back closes what lies over a page before it leaves the page, and a modal's own pages before that.
 *
 * What opens gets an entry in the history. If it closes in another way, the entry is left to the next that opens and
 * skipped by who goes back: taking it away takes a moment, and would undo a navigation that begins meanwhile.
 */
@Injectable({ providedIn: 'root' })
export class BrowserBackService {
  private readonly router = inject(Router);

  private open: Open[] = [];
  /** Where the person stands; when the browser tells of a way back, it is there already. */
  private here = coverNow();
  /** The one that is open. Each entry of the history says of which club it is, also when the page is loaded again. */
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
    // Ionic leaves open what a tap beside it doesn't close, and any popover while a toast is shown.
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
    // It stands in a corner, and tells there how a long piece of work ends.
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

    // Who presses twice quickly may go two entries at once.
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

  /** An event or a chat of the club before would lead back into it. Its tab opens instead, as the club of now has it. */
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

    // They are there already.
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

  /** A page that takes the place of the last one took the entry on top: the last one's own is beneath it. */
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
    // One that was part of a page may have gone with it.
    this.open = this.open.filter(({ overlay }) => overlay.isConnected);
    return this.open.at(-1);
  }
}

const coverNow = (): Cover => history.state?.modal ?? { level: 0, page: location.href };

const mustBeAnswered = (overlay: Overlay) =>
  overlay.localName === 'ion-alert' && !(overlay as HTMLIonAlertElement).backdropDismiss;

const isModal = (overlay: Overlay): overlay is HTMLIonModalElement => overlay.localName === 'ion-modal';

/** A tap beside it does nothing, but a button on its top leads out. */
const hasWayOut = (overlay: Overlay) =>
  isModal(overlay) &&
  !overlay.backdropDismiss &&
  overlay.showBackdrop &&
  !!overlay.querySelector('app-modal-head ion-button');

const mayStay = (overlay: Overlay) =>
  mustBeAnswered(overlay) ||
  hasPageBelow(overlay) ||
  ('canDismiss' in overlay && typeof overlay.canDismiss === 'function');
