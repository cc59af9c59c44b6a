import { computed, effect, inject, Injector, Service, signal, type Signal } from '@angular/core';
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
import { allTabNames, phoneTabs, tabOf, wideTabs } from './tabs';

/** Pages on which the administrators' button is hidden, because it would cover what people type or tap. */
const pagesWithoutAdminButton = [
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

const navigationEvents = [NavigationStart, NavigationEnd, NavigationCancel, NavigationError];

const CHAT_ANIMATION_MS = 300;

/** The rights that decide which tabs and buttons are visible. */
type TabRights = Pick<Rights, 'isManager' | 'clubAdmin' | 'isWebmaster' | 'canSetUpClub'>;
/** What decided about the tabs at the last start. `place` is the person and the club, such as "7@saltmarsh". */
type StoredTabState = TabRights & { place: string; showClub: boolean };

/** The state of the tabs and buttons around all pages. It exists as long as these do. */
@Service({ autoProvided: false })
export class TabShellService {
  private readonly account = inject(UserAccountService);
  private readonly injector = inject(Injector);
  private readonly badgeCounts = inject(BadgesService);
  private readonly dates = inject(DateTimeService);
  private readonly router = inject(Router);
  private readonly slots = inject(AREA_SLOTS);

  /** False in the separate app for creating posts. It only has the home page, and no tools for the club. */
  readonly isClubApp = inject(AppNameService).isBrivel();
  /** The layout is chosen once, so that the tabs stay in place when a phone is rotated. */
  readonly isMobile = inject(ResolutionService).isMobileResolution;
  readonly user = toSignal(this.account.currentUser, { requireSync: true });
  readonly club = toSignal(this.account.clubService.currentClub, { requireSync: true });
  private readonly rightsService = inject(RightsService);
  private readonly storage = inject(KeyValueStorage);
  private readonly storedState = signal<Partial<StoredTabState>>({});
  private readonly personAndClub = computed(() => `${this.user().userAccountId}@${this.club().club}`);
  /** The person's rights. Until they are loaded, those of the last start are used, so that no tabs move. */
  readonly rights = computed((): TabRights => {
    const rights = this.rightsService.rights();
    return this.rightsService.areRightsLoaded() ? rights : { ...rights, ...this.storedStateOfClub() };
  });
  private readonly storedStateOfClub = computed(() =>
    this.storedState().place === this.personAndClub() ? this.storedState() : {},
  );
  private readonly clubTab = inject(ClubTabService);
  private readonly showClub = computed(() => {
    const storedValue = this.clubTab.areTeamsLoaded() ? undefined : this.storedStateOfClub().showClub;
    return storedValue ?? this.clubTab.showClub();
  });

  /** Emits the current address, and each new one. */
  readonly pageAddresses = this.router.events.pipe(
    filter((event) => event instanceof NavigationEnd),
    map(({ urlAfterRedirects }) => urlAfterRedirects),
    startWith(this.router.url),
  );
  private readonly currentAddress = toSignal(this.pageAddresses, { requireSync: true });

  readonly currentTab = toSignal(
    this.pageAddresses.pipe(
      tap((address) => this.updateTab(address)),
      scan((current, address) => tabOf(address, this.isMobile) ?? current, 'dashboard'),
    ),
    { requireSync: true },
  );

  /** The tab whose page is still loading, which can take a moment. */
  readonly loadingTab = toSignal(
    this.router.events.pipe(
      filter((event) => navigationEvents.some((type) => event instanceof type)),
      map((event) => (event instanceof NavigationStart ? tabOf(event.url, this.isMobile) : undefined)),
    ),
  );
  readonly highlightedTab = computed(() => this.loadingTab() ?? this.currentTab());

  /**
   * Whether the tabs are visible. On phones, an open chat uses the whole screen. When it is closed, the tabs wait for
   * the end of its animation.
   */
  readonly showTabs = toSignal(
    this.pageAddresses.pipe(
      switchMap((address) => {
        const isOpenChat = this.isMobile && address.startsWith('/app/chats/open/');
        return isOpenChat ? of(false) : of(true).pipe(delay(CHAT_ANIMATION_MS));
      }),
    ),
    { initialValue: true },
  );

  /** The tabs that this person sees in this club. */
  readonly tabs = computed(() => {
    const tabs = this.isMobile
      ? phoneTabs({ ...this.rights(), showClub: this.showClub() }, this.club())
      : wideTabs(this.rights(), this.club());
    return this.isClubApp ? tabs : tabs.filter(({ name }) => name === 'dashboard');
  });

  readonly showClubLogo = computed(() => isLogoShownOnTabs(this.club().branding));

  /** The number of new items for each tab. */
  readonly badges: Signal<Partial<Record<string, number>>> = toSignal(
    combineLatest({
      chats: this.unreadChats(),
      [Environment.slidesOnPhones ? 'dashboard' : 'notifications']:
        this.badgeCounts.newItemCount('notifications'),
    }),
    { requireSync: true },
  );

  /** The club's current notice. */
  readonly ticker = computed(() => {
    const { alertTicker } = this.club().partnerData ?? {};
    const isCurrent = alertTicker && alertTicker.inApp !== false && alertTicker.expiry > this.dates.now();
    return isCurrent ? alertTicker.text : '';
  });

  readonly hasAdminButton = computed(() => {
    const excluded = Environment.withoutAdminButton.includes(this.user().userAccountId);
    return this.isClubApp && this.rights().canSetUpClub && !excluded;
  });
  readonly isAdminButtonHidden = computed(() => {
    const isInChats = this.currentTab() === 'chats';
    const coversPage = pagesWithoutAdminButton.some((part) => this.currentAddress().includes(part));
    return !this.showTabs() || isInChats || coversPage;
  });

  /** Tabs whose open pages still belong to the previous club. */
  readonly tabsOfPreviousClub = new Set<string>();
  /**
   * The tab in which the person has switched to another club. Its open page may belong to the new club already, for
   * example an event or a chat.
   */
  private tabOfClubSwitch = '';

  constructor() {
    this.trackTabsOfPreviousClub();
    inject(AppStateService)
      .resumed.pipe(takeUntilDestroyed())
      .subscribe(() => this.updateTab(this.router.url));
    void this.readStoredState();
    effect(() => this.storeState());
  }

  /** Called when the person selects a tab. The pages that are open in the current tab are kept then. */
  keepPagesOfCurrentTab(): void {
    this.tabOfClubSwitch = '';
  }

  /** After a switch to another club, remembers which tabs still show pages of the previous club. */
  private trackTabsOfPreviousClub(): void {
    // The first value is the club at the start.
    const clubSwitches = this.account.clubService.currentClubChanges.pipe(skip(1));
    clubSwitches.pipe(takeUntilDestroyed()).subscribe(() => {
      this.tabOfClubSwitch = this.currentTab();
      const otherTabs = allTabNames.filter((tab) => tab !== this.tabOfClubSwitch);
      for (const tab of otherTabs) {
        this.tabsOfPreviousClub.add(tab);
      }
    });
    this.pageAddresses.pipe(takeUntilDestroyed()).subscribe(() => this.handleOpenedTab(this.currentTab()));
  }

  private handleOpenedTab(tab: string): void {
    if (tab === this.tabOfClubSwitch) return;

    // The app itself has left the tab of the club switch, so the pages in that tab belong to the previous club.
    if (this.tabOfClubSwitch) {
      this.tabsOfPreviousClub.add(this.tabOfClubSwitch);
    }
    this.tabOfClubSwitch = '';
    this.tabsOfPreviousClub.delete(tab);
  }

  private async readStoredState(): Promise<void> {
    const storedText = await this.storage.get(lastPlaceKey);
    if (storedText) {
      this.storedState.set(JSON.parse(storedText));
    }
  }

  /** Stores the rights that decide which tabs are visible, so that the next start shows the right tabs immediately. */
  private storeState(): void {
    if (!this.rightsService.areRightsLoaded() || !this.account.rememberMe) return;

    const { isManager, clubAdmin, isWebmaster, canSetUpClub } = this.rightsService.rights();
    const state: StoredTabState = {
      place: this.personAndClub(),
      showClub: this.showClub(),
      isManager,
      clubAdmin,
      isWebmaster,
      canSetUpClub,
    };
    // If the device has no space left, the tabs only appear a little later.
    this.storage.set(lastPlaceKey, JSON.stringify(state)).catch(() => undefined);
  }

  private unreadChats(): Observable<number> {
    const { clubsSubscriber, currentClub } = this.account.clubService;
    return combineLatest([clubsSubscriber, currentClub]).pipe(
      map(([clubs, { club: currentCode }]) => {
        const clubWithCounts = clubs.find(({ club }) => club === currentCode);
        return clubWithCounts?.unreadChatCount ?? 0;
      }),
      startWith(0),
    );
  }

  /** Updates a tab when it is selected, but not when a page opens on top of it. */
  private updateTab(address: string): void {
    const tab = tabOf(address, this.isMobile);
    const isPageOnTop = address.includes('/s/');
    if (!tab || isPageOnTop) return;

    for (const { syncs } of this.slots) {
      syncs?.[tab]?.(this.injector).catch((error) => {
        // Without a connection, the tab keeps its old content, and the page shows a message.
        const isConnectionError = error instanceof RequestError || isChunkLoadError(error);
        if (!isConnectionError) throw error;
      });
    }
  }
}
