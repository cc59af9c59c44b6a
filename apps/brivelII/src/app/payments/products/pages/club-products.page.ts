/*
 * Shows the products of one season in sections that can be filtered, and opens the editors, menus
 * and explanations that go with them. `loadPageData` gathers everything into one object for
 * `productsResource`, and the sections, filters and counts are computed from that object, so one
 * reload refreshes them together. The season that the user picks is held twice: in
 * `selectedSeason`, which makes the resource load, and in `ClubProductsService`. `selectSeason`
 * sets both, and the service's copy is reset when the user leaves the pages for products. Menus
 * and side panels report whether something has changed, and only then is the resource reloaded.
 */
import {
  Component,
  computed,
  DestroyRef,
  effect,
  inject,
  resource,
  signal,
  viewChild,
  type ElementRef,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ManageService } from '@app/home/data/manage.service';
import { AutoPayService } from '@app/payments/accounts/data/auto-pay.service';
import { XeroApiService } from '@app/payments/accounts/data/xero-api.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { ChangeSeasonComponent } from '@app/shared/components/change-season.component';
import { MobileHeaderSearchComponent } from '@app/shared/components/mobile-header-search.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { firstDefinedValue } from '@common/loadable';
import { isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubSeason, Product, ProductGroup, RequiredProduct } from '@common/wire/payments/products';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter } from 'rxjs';
import { DeferredDrawingComponent } from '../components/deferred-drawing.component';
import { ExplainComponent } from '../components/explain.component';
import { ProductRowComponent } from '../components/product-row.component';
import { ClubProductsService } from '../data/club-products.service';
import { ProductGroupService } from '../data/product-group.service';
import { getProductPictureUrl } from '../data/product-picture';
import {
  addProductTypes,
  createSections,
  findMissingTeams,
  type ProductSection,
  type SectionKey,
} from '../data/product-sections';
import { SeasonMenuService } from '../data/season-menu.service';
import { deferredExplainer, productEditor, productGroupEditor } from '../products.screens';

/** The sections whose products can be put into groups. */
const groupableSections: SectionKey[] = ['memberships', 'passes', 'merchandise'];
/**
 * `explainDeferred` records this attribute and `hasSeenDeferred` reads it. With another key, users
 * who have already seen the explanation would get the suggestion again.
 */
const SEEN_DEFERRED_PAYMENTS = 'SEEN_DEFERRED_PAYMENTS';

/** Lists the products of a season, for treasurers and administrators. */
@Component({
  selector: 'app-products',
  imports: [
    ionic,
    ChangeSeasonComponent,
    DeferredDrawingComponent,
    ExplainComponent,
    MobileHeaderSearchComponent,
    NotLoadedComponent,
    ProductRowComponent,
    StandardHeaderComponent,
    TranslatePipe,
  ],
  templateUrl: './club-products.page.html',
  styleUrl: './club-products.page.css',
})
export class ClubProductsPage {
  private readonly alerts = inject(AlertsService);
  private readonly attributes = inject(UserAttributesService);
  private readonly autoPay = inject(AutoPayService);
  private readonly products = inject(ClubProductsService);
  private readonly labels = inject(ContactLabelService);
  private readonly manage = inject(ManageService);
  private readonly menu = inject(SeasonMenuService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly productGroups = inject(ProductGroupService);
  private readonly resolution = inject(ResolutionService);
  protected readonly rights = inject(RightsService).rights;
  private readonly toasts = inject(ToastService);
  private readonly tutorials = inject(TutorialOpenerService);
  private readonly xeroApiService = inject(XeroApiService);

  /**
   * `requireSync` demands that the observable emits as soon as it is subscribed to, or `toSignal`
   * throws. In return, the signal is never undefined.
   */
  protected readonly isMobile = toSignal(this.resolution.isMobileResolutionObs, { requireSync: true });
  protected readonly getPictureUrl = getProductPictureUrl;
  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly selectedFilter = signal<SectionKey | 'productGroups' | ''>('');
  /**
   * Undefined means that the user has not picked a season. `loadPageData` then takes the current
   * season of the service.
   */
  private readonly selectedSeason = signal<ClubSeason | undefined>(undefined);
  /**
   * Stays undefined until the attribute is known. `suggestsDeferredPayments` therefore compares it
   * with false, so that the suggestion doesn't appear briefly for users who have already seen the
   * explanation.
   */
  private readonly hasSeenDeferred = toSignal(this.attributes.hasAttribute(SEEN_DEFERRED_PAYMENTS));
  private readonly isSuggestionHidden = signal(false);
  private readonly filterBar = viewChild<ElementRef<HTMLElement>>('filterBar');

  /**
   * Loads again when the club or the selected season changes. The params are an object even if no
   * season is selected, so the first load doesn't wait for a choice. Signals that the loader
   * itself reads don't cause a new load.
   */
  protected readonly productsResource = resource({
    params: shallowEqualComputed(() => ({ club: this.currentClub().club, season: this.selectedSeason() })),
    loader: ({ params: { season } }) => this.loadPageData(season),
  });
  /**
   * A resource whose params are undefined stays idle, so an empty `club` must become undefined
   * here. Otherwise the account would be requested before there is a club.
   */
  protected readonly xeroConnectedAccount = resource({
    params: shallowEqualComputed(() => this.currentClub().club || undefined),
    loader: () => this.xeroApiService.getXeroConnectedAccount(true, false),
  });
  /**
   * Reading `value()` can throw after a failed load, so `hasValue()` is asked first. The signals
   * below then see undefined, both before the first load and after a failure.
   */
  protected readonly pageData = computed(() =>
    this.productsResource.hasValue() ? this.productsResource.value() : undefined,
  );
  protected readonly currentSeason = computed(() => this.pageData()?.season);
  protected readonly sections = computed(() => this.pageData()?.sections ?? []);
  /**
   * False until the data is there, so that a page that is still loading doesn't claim to be empty.
   * A season that has a group but no products doesn't count as empty either.
   */
  protected readonly noProducts = computed(
    () =>
      !!this.pageData() &&
      this.sections().every(({ allProducts, groups }) => !allProducts.length && !groups.length),
  );
  /** The filters in alphabetical order. */
  protected readonly filters = computed(() =>
    this.sections()
      .filter(({ allProducts }) => allProducts.length)
      .map(({ key }) => key)
      .sort(),
  );
  protected readonly hasGroups = computed(() => this.sections().some(({ groups }) => groups.length));
  /** The selected filter, or an empty text if this season has no products for it. */
  protected readonly setFilter = computed(() => {
    const selectedFilter = this.selectedFilter();
    // The choice itself stays in `selectedFilter`. If the user has chosen "passes" and goes to a
    // season without passes, the result is an empty text and the whole list is shown. Back in a
    // season with passes, the filter applies again.
    const hasProducts =
      selectedFilter === 'productGroups'
        ? this.hasGroups()
        : this.filters().some((key) => key === selectedFilter);
    return hasProducts ? selectedFilter : '';
  });
  protected readonly visibleSections = computed<ProductSection[]>(() => {
    const filter = this.setFilter();
    if (filter === 'productGroups') {
      // This filter shows groups only, so the ungrouped products are emptied in a copy of each
      // section. `allProducts` keeps its content, which is why `productsVisible` must count groups
      // in this case.
      const sectionsWithGroups = this.sections().filter(({ groups }) => groups.length);
      return sectionsWithGroups.map((section) => ({ ...section, ungroupedProducts: [] }));
    }

    // An empty filter lets every section through. A section that has groups but no products stays
    // visible then, although `filters` doesn't offer it.
    const selectedSections = this.sections().filter(({ key }) => !filter || key === filter);
    return selectedSections.filter(({ allProducts, groups }) => allProducts.length || groups.length);
  });
  protected readonly productsVisible = computed(() => {
    const sections = this.visibleSections();
    if (this.setFilter() === 'productGroups') {
      // The set counts a group once if several sections hold the same object: with the groups A
      // and B in one section and B in another, the result is 2, not 3.
      const visibleGroups = new Set(sections.flatMap(({ groups }) => groups));
      return visibleGroups.size;
    }
    return sections.reduce((count, { allProducts }) => count + allProducts.length, 0);
  });
  /** Whether to suggest deferred payments. Users who have seen the explanation don't get the suggestion again. */
  protected readonly suggestsDeferredPayments = computed(
    () =>
      !this.noProducts() &&
      this.rights().canEditProducts &&
      this.hasSeenDeferred() === false &&
      !this.isSuggestionHidden(),
  );

  constructor() {
    const router = inject(Router);
    // The selected season only applies to the pages below /products.
    const forgetSeasonOnOtherPages = () => {
      // Matches "/products" only as a whole part of the path: "/app/manage/md/products/memreq" and
      // "/app/manage/products?x=1" match, but "/app/manage/products-x" does not.
      const isOnProductsPage = /\/products(\/|$|\?)/.test(router.url);
      if (!isOnProductsPage) {
        this.products.returnToLatestSeason();
      }
    };
    // `takeUntilDestroyed` without an argument needs an injection context, so this subscription
    // has to be made in the constructor.
    router.events
      .pipe(
        filter((event) => event instanceof NavigationEnd),
        takeUntilDestroyed(),
      )
      .subscribe(forgetSeasonOnOtherPages);
    // The subscription ends with the page, so the address is checked once more at that moment. The
    // season is kept if the user is still below /products.
    inject(DestroyRef).onDestroy(forgetSeasonOnOtherPages);
    effect(() => {
      const account = this.xeroConnectedAccount.value();
      // The account counts as linked if `linked` is above 0 and `unlinked` is not. The negated
      // comparison also accepts a missing `unlinked`, which `unlinked <= 0` would not.
      const isLinked = !!account && account.linked > 0 && !(account.unlinked > 0);
      // The effect runs again when a reload brings a new account. If that one has no bank accounts
      // either, the alert is shown again.
      if (isLinked && !account.bankAccounts.length) {
        void this.noXeroBankAccountAlert();
      }
    });
  }

  /** Explains that no account in the club's accounting software can receive payments yet. */
  protected async noXeroBankAccountAlert(): Promise<void> {
    const textKey = 'clubProducts.noBankAccount';
    const choice = await this.alerts.ask(`${textKey}.header`, `${textKey}.message`, {
      open: `${textKey}.open`,
      refresh: `${textKey}.refresh`,
    });
    if (choice === 'open') {
      this.xeroApiService.openXeroChartOfAccountsTab();
    }
    // Both answers load the account again, because a bank account may have been added in the
    // meantime. Without an answer nothing is loaded, so the alert doesn't return by itself.
    if (choice) {
      this.xeroConnectedAccount.reload();
    }
  }

  /**
   * Ionic calls this each time the page comes into view, also when the user returns from a page
   * that was opened on top of it.
   */
  ionViewWillEnter(): void {
    this.manage.setChildOpen('products');
    // The page can stay alive while the user is elsewhere, and the service has then gone back to
    // the latest season. Setting the season again keeps the service in step with what this page
    // shows.
    const selectedSeason = this.selectedSeason();
    if (selectedSeason) {
      this.products.setCurrentSeason(selectedSeason);
    }
    const isAlreadyLoaded = !!this.pageData();
    // On the first visit the resource starts by itself, and a reload would be redundant. On a
    // later visit, the reload brings in what was changed in the editors.
    if (isAlreadyLoaded) {
      this.productsResource.reload();
    }
  }

  ionViewWillLeave(): void {
    this.manage.setChildOpen('');
  }

  protected selectSeason(season: ClubSeason): void {
    // The service has to know the season too, because `selectedSeason` is private to this page.
    // The signal in the next step is what starts the load.
    this.products.setCurrentSeason(season);
    this.selectedSeason.set(season);
  }

  protected canGroup({ key, ungroupedProducts }: ProductSection): boolean {
    // If the groups could not be loaded, products that are already in a group could look
    // ungrouped, so no new group is offered. At least two ungrouped products are needed: with one,
    // the result is false.
    const areGroupsLoaded = !this.pageData()?.lacksGroups;
    return groupableSections.includes(key) && ungroupedProducts.length > 1 && areGroupsLoaded;
  }

  protected getMissingTeams(product: Product): string[] {
    return findMissingTeams(product, this.pageData()?.labels ?? []);
  }

  /**
   * Takes the id of a product or the word "newProduct", which `createProduct` passes. Either
   * becomes the last part of the address.
   */
  protected async openProduct(idOrType: number | string): Promise<void> {
    if (this.rights().canEditProducts) {
      await this.navigation.navigateForward(`${this.getProductsUrl()}/manage-product/${idOrType}`);
    } else {
      await this.toasts.presentToast('clubProducts.onlyAdmins');
    }
  }

  protected async createProduct(): Promise<void> {
    if (this.rights().canEditProducts) {
      await this.openProduct('newProduct');
      return;
    }

    // Treasurers can create products, but the editor's own page is only for people who can also change them.
    const newProduct = await this.modals.open(productEditor, { productInput: 'newProduct' }, sidePanel);
    if (newProduct) {
      this.productsResource.reload();
    }
  }

  protected async openGroup({ productGroupId }: ProductGroup): Promise<void> {
    await this.navigation.navigateForward(`${this.getProductsUrl()}/manage-product-group/${productGroupId}`);
  }

  protected async openRequirements(): Promise<void> {
    await this.navigation.navigateForward(`${this.getProductsUrl()}/memreq`);
  }

  protected async createAGroup({ ungroupedProducts }: ProductSection): Promise<void> {
    // The editor gets the products that are already on this page, so it offers only those of the
    // chosen section. The season's id falls back to -1 because the editor expects a number.
    const inputs = {
      products: ungroupedProducts,
      currentSeasonId: this.currentSeason()?.clubSeasonId ?? -1,
    };
    const newGroup = await this.modals.open(productGroupEditor, inputs, sidePanel);
    if (newGroup) {
      this.productsResource.reload();
    }
  }

  protected async openTutorial(): Promise<void> {
    await this.tutorials.openTutorial('products', '');
  }

  protected async explainDeferred(): Promise<void> {
    // Not awaited, so the explanation opens without waiting for the attribute to be stored.
    void this.attributes.recordAttribute(SEEN_DEFERRED_PAYMENTS, 'true');
    await this.modals.open(deferredExplainer, {}, sidePanel);
    // The button that had the focus disappears, so the focus moves to the filters below it.
    this.filterBar()?.nativeElement.querySelector('button')?.focus({ preventScroll: true });
    // Hides the suggestion on this page even if `hasSeenDeferred` has not changed yet.
    this.isSuggestionHidden.set(true);
  }

  protected async seasonOptions(event: Event): Promise<void> {
    // The menu answers with "archived", with "products", with a season to go to, or with nothing
    // if there is nothing to do.
    const result = await this.menu.open(event, this.currentSeason(), this.sections());
    // The archived season must not stay selected. Without a selection, the next load uses the
    // current season of the service.
    if (result === 'archived') {
      this.selectedSeason.set(undefined);
    }
    // Clearing the selection doesn't start a load if no season was selected before, because the
    // params then stay the same. The explicit reload covers that case.
    if (result === 'archived' || result === 'products') {
      this.productsResource.reload();
    } else if (result) {
      this.selectSeason(result);
    }
  }

  protected async copyProducts(): Promise<void> {
    const season = this.currentSeason();
    const seasons = this.pageData()?.seasons ?? [];
    if (!season) return;

    // The season on the page is the one that receives the products, so the page is out of date
    // once something has been copied.
    const haveProductsChanged = await this.menu.copyProductsInto(season, seasons);
    if (haveProductsChanged) {
      this.productsResource.reload();
    }
  }

  protected async back(): Promise<void> {
    await this.navigation.navigateBack('/app/manage');
  }

  /**
   * Reads the screen size at the moment of the call, so the address fits the present layout. Both
   * addresses contain "/products" as a whole part, which the check in the constructor relies on to
   * keep the season.
   */
  private getProductsUrl(): string {
    const isMobile = this.resolution.isMobileResolution;
    return isMobile ? '/app/manage/products' : '/app/manage/md/products';
  }

  private async loadPageData(selectedSeason: ClubSeason | undefined) {
    // These requests don't depend on each other, so they run at the same time. If one of them
    // rejects, the whole load fails. A request that answers with false doesn't reject, and is
    // dealt with below.
    const [currentSeason, seasons, types, labels, hasAutoPay] = await Promise.all([
      this.products.getCurrentClubSeason(),
      this.products.getAllClubSeasons(),
      this.products.getProductTypes(true),
      firstDefinedValue(this.labels.allContactLabels),
      this.autoPay.checkClubAutoPay(this.currentClub()),
    ]);
    // A season that the user has picked wins. False and a missing season both become undefined
    // here, so the difference between them has to be read from `currentSeason` itself.
    const season = selectedSeason ?? (currentSeason || undefined);
    // Without a season the products are an empty list and not false, so a club that has no season
    // yet gets an empty page instead of an error.
    const { products, groups, requirements } = season
      ? await this.loadSeasonProducts(season)
      : { products: [], groups: false as const, requirements: false as const };
    // False means that the season could not be loaded. That only matters if the user has not
    // picked a season, since the picked one is used without asking the service.
    const isSeasonUnknown = !season && currentSeason === false;
    // Show an error, because an empty list would look as if the club had no products.
    if (!products || !types || isSeasonUnknown) throw new Error('The products are not there');

    // Missing groups or requirements don't stop the page. `lacksGroups` tells it that the groups
    // are unknown, and `membershipsRequired` is false if the requirements are unknown, as opposed
    // to 0 if no team has one.
    return {
      season,
      seasons: seasons || [],
      labels,
      hasAutoPay,
      sections: createSections(addProductTypes(products, types), groups ? groups.productGroups : []),
      lacksGroups: !!season && !groups,
      membershipsRequired: requirements
        ? countTeamsWithRequirement(requirements.stripeProductLabels, labels)
        : false,
    };
  }

  private async loadSeasonProducts({ clubSeasonId }: ClubSeason) {
    const [products, groups, requirements] = await Promise.all([
      this.products.getProducts(clubSeasonId),
      this.productGroups.getClubProductGroups(clubSeasonId),
      this.products.getSeasonRequiredProducts(clubSeasonId),
    ]);
    return { products, groups, requirements };
  }
}

/** Counts the teams that require a membership, without those that no longer exist. */
function countTeamsWithRequirement(
  requirements: readonly RequiredProduct[],
  labels: readonly ContactLabel[],
): number {
  // The set counts a team with several requirements once: with requirements for the teams 4, 4 and
  // 7, and live labels 4 and 9, the result is 1.
  const teamIds = new Set(requirements.map(({ contactLabelId }) => contactLabelId));
  return labels.filter((label) => isLive(label) && teamIds.has(label.contactLabelId)).length;
}
