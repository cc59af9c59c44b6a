/*
 * Drives the side menu of the signed-in app. Signals derived from the user, the club, their rights
 * and the contact labels decide what the template can show, and the handlers carry out what
 * somebody taps. Handlers that navigate or open a modal here wait for the menu to close first.
 * Services for push messages, products and portraits are imported on demand, so their signals
 * begin with a default and change later. The host has to call `onWillOpen` before the menu opens,
 * because that renews the values that may have gone stale and preloads the portrait code.
 * `refresh` leads through an offline check to a reload of the whole account.
 */
import { Component, computed, inject, Injector, output, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AREA_SLOTS, type MenuEntry } from '@app/area-slots';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { MemberPageService } from '@app/home/data/member-page.service';
import { wideTabs } from '@app/home/data/tabs';
import { membershipCards } from '@app/payments/invoices/invoices.screens';
import { AppNameService } from '@app/platform/data/app-name.service';
import { injectLater } from '@app/platform/data/inject-later';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { RightsService } from '@app/session/data/rights.service';
import { StoreCollection } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { BadgesService } from '@app/shared/data/badges.service';
import { clubWebsiteUrl } from '@app/shared/data/club-website-url';
import { lazyStream } from '@app/shared/data/lazy-stream';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { OnboardingSlidesService } from '@app/sign-up/data/onboarding-slides.service';
import { strivo } from '@app/team/team.screens';
import { Environment } from '@common/environment';
import { clubMembershipOf, isLive } from '@common/members';
import { administrationRights } from '@common/rights';
import { wait } from '@common/wait';
import type { ContactLabel } from '@common/wire/contacts';
import { MenuController } from '@ionic/angular/menu-controller';
import { ModalController } from '@ionic/angular/modal-controller';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { combineLatest, map, type Observable, of, startWith } from 'rxjs';
import { AppVersionService } from '../data/app-version.service';
import { OnboardingCardComponent } from './onboarding-card.component';

/**
 * Shared by `onWillOpen` and `getImage`. A module that was imported once is kept by the browser,
 * so the second call gets it without loading it again.
 */
const loadPortraitModule = () => import('@app/contacts/data/portrait.service');

/**
 * The menu for signed-in people. Some features, such as fundraising, add their own entries. These are under `menu` in
 * the routes file of the feature.
 */
@Component({
  selector: 'app-side-menu',
  imports: [ionic, ContactLabelIconComponent, OnboardingCardComponent, TranslatePipe, UserImageComponent],
  templateUrl: './side-menu.component.html',
  styleUrl: './side-menu.component.css',
})
export class SideMenuComponent {
  private readonly userActions = inject(UserActionService);
  private readonly injector = inject(Injector);
  private readonly language = inject(LanguageService);
  private readonly menu = inject(MenuController);
  private readonly modals = inject(ModalService);
  private readonly members = inject(MemberPageService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly modalController = inject(ModalController);
  private readonly navigation = inject(NavController);
  /**
   * Returns a promise for the service, so each caller has to await it before using the instance.
   * The import keeps the push code out of the menu's own bundle.
   */
  private readonly loadPushService = injectLater(async () => {
    const { PushNotificationService } = await import('@app/newsfeed/data/push-notification.service');
    return PushNotificationService;
  });
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly tour = inject(OnboardingSlidesService);
  private readonly account = inject(UserAccountService);
  private readonly version = inject(AppVersionService);
  private readonly resolution = inject(ResolutionService);

  readonly logoutClicked = output();

  /** False in the separate app for creating posts, which has no links to the club's pages. */
  protected readonly isClubApp = inject(AppNameService).isBrivel();

  protected readonly appVersion = Environment.appVersion.ios;

  /**
   * With `requireSync`, `toSignal` throws if the stream doesn't emit during subscription. The user
   * and the club must therefore exist before this component is created, and in return neither
   * signal starts as undefined.
   */
  protected readonly user = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly club = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly rights = inject(RightsService).rights;
  /**
   * There is no initial value, so this is undefined until the first labels arrive. `strivoTeams`
   * treats that as an empty list.
   */
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  /**
   * Stays true until the push code has loaded and its stream has emitted, so a permission that is
   * merely unknown doesn't look like a refused one.
   */
  protected readonly gotPushPermission = toSignal(
    lazyStream(async () => (await this.loadPushService()).notificationPermission, this.injector),
    { initialValue: true },
  );
  protected readonly hasUpdate = toSignal(this.version.hasUpdate, { initialValue: false });

  protected readonly strivoOptionsOpen = signal(false);
  protected readonly refreshing = signal(false);
  /** True for a moment after the photo was changed. */
  protected readonly newImage = signal(false);
  /**
   * The language that a tap switches to: 'es' while 'en' is in use, and 'en' in every other case.
   */
  protected readonly otherLanguage = computed(() => (this.language.current() === 'en' ? 'es' : 'en'));

  private readonly loadProductsService = injectLater(async () => {
    const { ClubProductsService } = await import('@app/payments/products/data/club-products.service');
    return ClubProductsService;
  });
  /**
   * A resource doesn't run its loader while its params are undefined. That is so without an
   * address, without a positive `addressBookId`, and also when the club has no `dravoVoucherId`. A
   * change of the id starts the loader again.
   */
  private readonly sellsMemberships = resource({
    // Don't ask the server while somebody is signing up, because they aren't a member yet.
    params: shallowEqualComputed(() =>
      this.user().address && this.club().addressBookId > 0 ? this.club().dravoVoucherId : undefined,
    ),
    loader: async ({ params: dravoVoucherId }) => {
      const products = await this.loadProductsService();
      return products.hasMembership({ dravoVoucherId });
    },
  });
  /** The membership cards on the device. They also work without a connection, when the club's products are unknown. */
  private readonly storedCards = resource({
    params: shallowEqualComputed(() => this.club().club || undefined),
    // A failed read counts as an empty list. Otherwise the resource would go into its error state
    // instead of having a value.
    loader: () => this.store.getCollectionData(StoreCollection.MEMBERSHIP_CARDS).catch(() => []),
  });
  /**
   * `hasValue()` has to come before `value()`, because reading the value of a resource in its
   * error state throws. One card with a membership is enough.
   */
  private readonly hasStoredCard = computed(
    () =>
      this.storedCards.hasValue() &&
      this.storedCards.value().some(({ membership }) => membership.hasMembership),
  );
  /**
   * Whether to show the membership card. If the club sells memberships, everybody sees it. Otherwise, only people with
   * a membership or a membership number do.
   */
  protected readonly showMembershipCard = computed(() => {
    // This is false while the products are loading or when loading failed. Someone without a
    // number or a stored card therefore sees the card appear once the answer is there.
    const clubSellsMemberships = this.sellsMemberships.hasValue() && this.sellsMemberships.value();
    return !!this.cardNumber() || this.hasStoredCard() || clubSellsMemberships;
  });
  /**
   * Empty when the address has no membership number, which `showMembershipCard` then counts as
   * having none.
   */
  protected readonly cardNumber = computed(() => clubMembershipOf(this.user().address).number ?? '');

  /** The member's teams in the fitness league. */
  protected readonly strivoTeams = computed(() => {
    // Labels that are no longer live don't count. For a user without `addressLabels` the whole
    // chain gives undefined, and the set is simply empty.
    const userLabelIds = new Set(
      this.user()
        .addressLabels?.filter(isLive)
        .map(({ contactLabelId }) => contactLabelId),
    );
    // A label must be in the league and also belong to the member. If the user has labels 7 and 8,
    // and just label 7 has a `fitnessLeague` above 0, the result is label 7 alone.
    return (this.labels() ?? []).filter(
      (label) => (label.fitnessLeague ?? 0) > 0 && userLabelIds.has(label.contactLabelId),
    );
  });
  protected readonly isInFitnessLeague = computed(() => {
    // Missing values count as 0, so somebody without an address isn't in the league. An opt-in of
    // 1 with an opt-out of 0 or 1 gives true, while an opt-in of 1 with an opt-out of 2 gives
    // false.
    const { fitnessLeagueOptIn = 0, fitnessLeagueOptOut = 0 } = this.user().address ?? {};
    return fitnessLeagueOptIn >= 1 && fitnessLeagueOptOut <= 1;
  });

  protected readonly showManage = computed(() => {
    const rights = this.rights();
    // A single right from the list is enough.
    return administrationRights.some((right) => rights[right]);
  });
  protected readonly showTeamPayments = computed(() => {
    const { isManager, noPayments, isTeamManager, canManagePayments } = this.rights();
    // `noPayments` only cancels the first condition. A manager with `noPayments` still gets true
    // as a team manager or with `canManagePayments`.
    return (isManager && !noPayments) || isTeamManager || canManagePayments;
  });
  protected readonly website = computed(() => clubWebsiteUrl(this.club()));

  /** The links to edit the website. Phones have no tab for them. */
  protected readonly websiteEditors = computed(() =>
    wideTabs(this.rights(), this.club()).filter(({ name }) => name.includes('website')),
  );

  /**
   * `combineLatest` emits nothing until each of its streams has emitted, which is why `watchEntry`
   * gives every entry an immediate first value. Without it, one slow visibility check would hold
   * back the whole list. If no entries are left after the filter, it completes without emitting,
   * and the empty initial value remains.
   */
  protected readonly menuEntries = toSignal(
    combineLatest(
      inject(AREA_SLOTS)
        .flatMap(({ menu }) => menu ?? [])
        .filter(({ isInVimblyApp }) => this.isClubApp || isInVimblyApp)
        .map((entry) => this.watchEntry(entry)),
    ).pipe(map((entries) => entries.filter((entry) => entry !== undefined))),
    { initialValue: [] },
  );
  protected readonly pendingPaymentCount = toSignal(inject(BadgesService).newItemCount('profile'), {
    initialValue: 0,
  });

  constructor() {
    // Not awaited, because the result arrives through `hasUpdate`. The first check that gets a
    // timestamp also settles the running version if that was still unknown.
    void this.version.checkForUpdate();
  }

  /** Called when the menu is about to open. */
  onWillOpen(): void {
    // The club may have started to sell memberships in the meantime.
    this.sellsMemberships.reload();
    void this.version.checkForUpdate();
    // Without a connection, the last known permission counts.
    this.checkPushPermission().catch(() => undefined);
    // Load this code now, because browsers only open the file picker immediately after a tap.
    loadPortraitModule().catch(() => undefined);
  }

  /**
   * Errors from the import or from the check are passed on, and `onWillOpen` catches them.
   */
  private async checkPushPermission(): Promise<void> {
    const push = await this.loadPushService();
    await push.permissionChecker();
  }

  protected async allowNotifications(): Promise<void> {
    await this.menu.close();
    const push = await this.loadPushService();
    await push.openNativeMenu();
  }

  /** Emits the entry while it is visible, and undefined otherwise. */
  private watchEntry(entry: MenuEntry): Observable<MenuEntry | undefined> {
    const [iconName, iconSvg] = entry.icon;
    // Ionicons finds an icon by its registered name, so the entry's SVG must be registered before
    // the template draws it.
    addIcons({ [iconName]: iconSvg });
    // An entry without a condition is always visible. `of` emits it at once, as `combineLatest`
    // needs.
    if (!entry.isVisible) return of(entry);

    // The leading false hides the entry until its condition is known, and lets the other entries
    // appear in the meantime.
    return lazyStream(entry.isVisible, this.injector).pipe(
      startWith(false),
      map((isVisible) => (isVisible ? entry : undefined)),
    );
  }

  /**
   * A string is a route, which becomes the new root of the navigation. Otherwise `open` is a
   * function that gets the injector, because `inject()` no longer works after an await.
   */
  protected async open({ open }: Pick<MenuEntry, 'open'>): Promise<void> {
    await this.menu.close();
    if (typeof open === 'string') {
      await this.navigation.navigateRoot(open);
    } else {
      await open(this.injector);
    }
  }

  protected async openTour(): Promise<void> {
    await this.menu.close();
    await this.tour.open();
  }

  protected async myProfile(): Promise<void> {
    await this.menu.close();
    await this.members.open(this.user().userAccountId);
  }

  protected async getImage(file: HTMLInputElement): Promise<void> {
    // `onWillOpen` has normally loaded this module already, so little time passes between the tap
    // and the file picker.
    const { PortraitService } = await loadPortraitModule();
    const isPhotoChanged = await this.injector.get(PortraitService).getImage(file);
    // The result is also false after a photo was removed, so `newImage` is set for a new photo
    // only.
    if (!isPhotoChanged) return;

    this.newImage.set(true);
    // The flag has to go back to false, or the next photo would cause no change in the signal.
    setTimeout(() => this.newImage.set(false), 500);
  }

  protected async seeMoreStrivo(contactLabel?: ContactLabel): Promise<void> {
    // Read once before the wait, so that `contact` and `currentUser` are the same object even if
    // the account changes while the menu closes.
    const user = this.user();
    await this.menu.close();
    await this.modals.open(
      strivo,
      { contact: user, currentUser: user, contactLabel },
      this.cardModalOptions(),
    );
  }

  protected async membershipCards(): Promise<void> {
    await this.menu.close();
    // The modal gets the club and user as they are now, not the signals. Small screens show it as
    // a card, others as a side panel.
    const inputs = { currentClub: this.club(), currentUser: this.user() };
    const modalOptions = this.resolution.isMobileResolution ? this.cardModalOptions() : sidePanel;
    await this.modals.open(membershipCards, inputs, modalOptions);
  }

  protected async changeLanguage(): Promise<void> {
    await this.language.choose(this.otherLanguage());
  }

  protected async refresh(): Promise<void> {
    // A second tap during a refresh does nothing. The `finally` below ends this state after
    // success, failure or a missing connection, so that another refresh is possible.
    if (this.refreshing()) return;

    this.refreshing.set(true);
    try {
      await this.menu.close();
      const { offline } = await this.offlineCheck.checkNow();
      if (!offline) {
        await this.reloadAllData();
      }
    } finally {
      this.refreshing.set(false);
    }
  }

  /** Loads everything from the server again. All pages are closed first, so that none of them shows old data. */
  private async reloadAllData(): Promise<void> {
    // Recorded before the steps that can stop the refresh, so attempts that a page prevents are
    // counted too.
    this.userActions.record('BrivelRefreshed');
    // Load this component first. If this fails, the page stays open.
    const { ResumeSplashComponent } = await import('@app/session/components/resume-splash.component');
    // A page with unsaved changes can prevent the refresh.
    const hasLeftPage = await this.navigation.navigateRoot('/resume');
    // Compared with false on purpose: Angular's router can also resolve with null when the target
    // is already the current address, and that is no refusal.
    if (hasLeftPage === false) return;

    const splash = await this.modalController.create({
      component: ResumeSplashComponent,
      cssClass: 'modal-fullscreen',
    });
    await splash.present();
    // The wait starts once the splash is visible and runs alongside the reload. A quick reload
    // therefore doesn't make the splash flicker, and a slow one takes no extra time.
    const minimumTime = wait(1500);
    await Promise.all([this.account.reinit(), minimumTime]);
    // The dashboard opens behind the splash, which is dismissed last so that the empty stopover
    // page doesn't show.
    await this.navigation.navigateRoot('/app/dashboard');
    await splash.dismiss();
  }

  protected getUpdate(): void {
    location.reload();
  }

  protected async logout(): Promise<void> {
    await this.menu.close();
    // The menu doesn't end the session itself. It leaves that to whoever listens to this output.
    this.logoutClicked.emit();
  }

  /** Returns the options for a modal that looks like a card on top of the page. People can swipe it away. */
  private cardModalOptions() {
    // Ionic needs the presenting element for its card style on iOS. Without a tabs outlet it is
    // undefined, and the modal opens in the normal style.
    return { presentingElement: this.account.tabsRouterOutlet?.nativeEl, canDismiss: true };
  }
}
