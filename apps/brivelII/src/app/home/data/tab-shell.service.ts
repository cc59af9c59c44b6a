import { computed, effect, inject, Injectable, Injector, signal, type Signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { NavigationCancel, NavigationEnd, NavigationError, NavigationStart, Router } from '@angular/router';
import { AREA_SLOTS } from '@app/area-slots';
import { AppNameService } from '@app/platform/data/app-name.service';
import { AppStateService } from '@app/platform/data/app-state.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { isChunkLoadError } from '@app/session/data/app-error-handler';
import { RightsService } from '@app/session/data/rights.service';
import { lastPlaceKey } from '@app/session/data/stored-login.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { BadgesService } from '@app/shared/data/badges.service';
import { isLogoShownOnTabs } from '@common/branding';
import { Environment } from '@common/environment';
import type { Rights } from '@common/rights';
import {
  combineLatest,
  delay,
  filter,
  map,
  type Observable,
  of,
  scan,
  skip,
  startWith,
  switchMap,
  tap,
} from 'rxjs';
import { ClubTabService } from './club-tab.service';
import { everyTab, phoneTabs, tabOf, wideTabs } from './tabs';

/** Pages on which the administrators' button is hidden, because it would cover what people type or tap. */
const withoutAdminButton = [
  '/s/',
  '/open',
  '/details',
  '/chats',
  '/notifications',
  '/settings',
  '/manage',
  '/register',
  '/club/documents',
  '/media',
  '/events/details',
];

const ends = [NavigationEnd, NavigationCancel, NavigationError];

/** The rights that decide which tabs and buttons are visible. */
type Ways = Pick<Rights, 'isManager' | 'clubAdmin' | 'isWebmaster' | 'canSetUpClub'>;
type Place = Ways & { place: string; showClub: boolean };

/** The state of the tabs and buttons around all pages. It exists as long as these do. */
@Injectable()
export class TabShellService {
  private readonly account = inject(UserAccountService);
  private readonly injector = inject(Injector);
  private readonly counts = inject(BadgesService);
  private readonly dates = inject(DateTimeService);
  private readonly router = inject(Router);
  private readonly slots = inject(AREA_SLOTS);

  /** False in the separate app for creating posts. It only has the home page, and no tools for the club. */
  readonly isClubApp = inject(AppNameService).isBrivel();
  /** The layout is chosen once, so that the tabs stay in place when a phone is rotated. */
  readonly isMobile = inject(ResolutionService).isMobileResolution;
  readonly user = toSignal(this.account.currentUser, { requireSync: true });
  readonly club = toSignal(this.account.clubService.currentClub, { requireSync: true });
  private readonly inClub = inject(RightsService);
  private readonly storage = inject(KeyValueStorage);
  private readonly last = signal<Partial<Place>>({});
  private readonly place = computed(() => `${this.user().userAccountId}@${this.club().club}`);
  /** The person's rights. Until they are loaded, those of the last start are used, so that no tabs move. */
  readonly rights = computed((): Ways => {
    const rights = this.inClub.rights();
    return this.inClub.areRightsLoaded() ? rights : { ...rights, ...this.lastHere() };
  });
  private readonly lastHere = computed(() => (this.last().place === this.place() ? this.last() : {}));
  private readonly clubTab = inject(ClubTabService);
  private readonly showClub = computed(
    () => (this.clubTab.isKnown() ? undefined : this.lastHere().showClub) ?? this.clubTab.showClub(),
  );

  /** Emits the current address, and each new one. */
  readonly turns = this.router.events.pipe(
    filter((event) => event instanceof NavigationEnd),
    map(({ urlAfterRedirects }) => urlAfterRedirects),
    startWith(this.router.url),
  );
  private readonly address = toSignal(this.turns, { requireSync: true });

  readonly currentTab = toSignal(
    this.turns.pipe(
      tap((address) => this.sync(address)),
      scan((current, address) => tabOf(address, this.isMobile) ?? current, 'dashboard'),
    ),
    { requireSync: true },
  );

  /** The tab whose page is still loading, which can take a moment. */
  readonly nextTab = toSignal(
    this.router.events.pipe(
      filter((event) => ends.some((end) => event instanceof end) || event instanceof NavigationStart),
      map((event) => (event instanceof NavigationStart ? tabOf(event.url, this.isMobile) : undefined)),
    ),
  );
  readonly markedTab = computed(() => this.nextTab() ?? this.currentTab());

  /**
   * Whether the tabs are visible. On phones, an open chat uses the whole screen. When it is closed, the tabs wait for
   * the end of its animation.
   */
  readonly showTabs = toSignal(
    this.turns.pipe(
      switchMap((address) =>
        this.isMobile && address.startsWith('/app/chats/open/') ? of(false) : of(true).pipe(delay(300)),
      ),
    ),
    { initialValue: true },
  );

  /** The tabs that this person sees in this club. */
  readonly tabs = computed(() =>
    (this.isMobile
      ? phoneTabs({ ...this.rights(), showClub: this.showClub() }, this.club())
      : wideTabs(this.rights(), this.club())
    ).filter(({ name }) => this.isClubApp || name === 'dashboard'),
  );
  readonly clubLogo = computed(() => isLogoShownOnTabs(this.club().branding));

  /** The number of new items for each tab. */
  readonly badges: Signal<Partial<Record<string, number>>> = toSignal(
    combineLatest({
      chats: this.unreadChats(),
      [Environment.slidesOnPhones ? 'dashboard' : 'notifications']: this.counts.newItemCount('notifications'),
    }),
    { requireSync: true },
  );

  /** The club's current notice. */
  readonly ticker = computed(() => {
    const { alertTicker } = this.club().partnerData ?? {};
    const live = alertTicker && alertTicker.inApp !== false && alertTicker.expiry > this.dates.now();
    return live ? alertTicker.text : '';
  });

  readonly hasAdminButton = computed(() => {
    const excluded = Environment.withoutAdminButton.includes(this.user().userAccountId);
    return this.isClubApp && this.rights().canSetUpClub && !excluded;
  });
  readonly hideAdmin = computed(
    () =>
      !this.showTabs() ||
      this.currentTab() === 'chats' ||
      withoutAdminButton.some((part) => this.address().includes(part)),
  );

  /** Tabs whose open pages still belong to the previous club. */
  readonly ofClubBefore = new Set<string>();
  /**
   * The tab in which the person has switched to another club. Its open page may belong to the new club already, for
   * example an event or a chat.
   */
  private changedIn = '';

  constructor() {
    this.account.clubService.currentClubChanges.pipe(skip(1), takeUntilDestroyed()).subscribe(() => {
      this.changedIn = this.currentTab();
      for (const tab of everyTab) {
        if (tab !== this.changedIn) {
          this.ofClubBefore.add(tab);
        }
      }
    });
    this.turns.pipe(takeUntilDestroyed()).subscribe(() => {
      const tab = this.currentTab();
      if (tab === this.changedIn) return;
      // The app itself has opened another tab, so the pages in this one belong to the previous club.
      if (this.changedIn) {
        this.ofClubBefore.add(this.changedIn);
      }
      this.changedIn = '';
      this.ofClubBefore.delete(tab);
    });
    inject(AppStateService)
      .resumed.pipe(takeUntilDestroyed())
      .subscribe(() => this.sync(this.router.url));
    void this.storage.get(lastPlaceKey).then((kept) => kept && this.last.set(JSON.parse(kept)));
    effect(() => {
      if (!this.inClub.areRightsLoaded() || !this.account.rememberMe) return;
      const { isManager, clubAdmin, isWebmaster, canSetUpClub } = this.inClub.rights();
      const place: Place = {
        place: this.place(),
        showClub: this.showClub(),
        isManager,
        clubAdmin,
        isWebmaster,
        canSetUpClub,
      };
      // If the device has no space left, the tabs only appear a little later.
      this.storage.set(lastPlaceKey, JSON.stringify(place)).catch(() => undefined);
    });
  }

  /** Called when the person selects another tab. The pages in the current one are kept then. */
  turnsByHand(): void {
    this.changedIn = '';
  }

  private unreadChats(): Observable<number> {
    const { clubsSubscriber, currentClub } = this.account.clubService;
    return combineLatest([clubsSubscriber, currentClub]).pipe(
      map(([clubs, { club }]) => clubs.find((other) => other.club === club)?.unreadChatCount ?? 0),
      startWith(0),
    );
  }

  /** Updates a tab when it is selected, but not when a page opens on top of it. */
  private sync(address: string): void {
    const tab = tabOf(address, this.isMobile);
    if (!tab || address.includes('/s/')) return;
    for (const { syncs } of this.slots) {
      // Without a connection, the tab keeps its old content, and the page shows a message.
      syncs?.[tab]?.(this.injector).catch((error) => {
        if (!(error instanceof RequestError || isChunkLoadError(error))) throw error;
      });
    }
  }
}
