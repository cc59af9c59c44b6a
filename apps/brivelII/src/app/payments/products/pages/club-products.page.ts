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
import { TutorialOpenerService } from '@app/features/data/tutorial-opener.service';
import { ManageService } from '@app/manage-club/data/manage.service';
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
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { firstDefinedValue } from '@common/loadable';
import { isLive } from '@common/members';
import type { ClubSeason, Product, ProductGroup } from '@common/wire/payments/products';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter } from 'rxjs';
import { DeferredDrawingComponent } from '../components/deferred-drawing.component';
import { ExplainComponent } from '../components/explain.component';
import { ProductRowComponent } from '../components/product-row.component';
import { ClubProductsService } from '../data/club-products.service';
import { ProductGroupService } from '../data/product-group.service';
import { productPicture } from '../data/product-picture';
import { lostTeams, sectionsOf, type ProductSection, type SectionKey } from '../data/product-sections';
import { SeasonMenuService } from '../data/season-menu.service';
import { deferredExplainer, productGroupEditor } from '../products.screens';

/** The sections whose products can be put into groups. */
const grouped: SectionKey[] = ['memberships', 'passes', 'merchandise'];
const SEEN = 'SEEN_DEFERRED_PAYMENTS';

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
  private readonly cps = inject(ClubProductsService);
  private readonly labels = inject(ContactLabelService);
  private readonly manage = inject(ManageService);
  private readonly menu = inject(SeasonMenuService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly pgs = inject(ProductGroupService);
  private readonly resolution = inject(ResolutionService);
  protected readonly rights = inject(RightsService).rights;
  private readonly toasts = inject(ToastService);
  private readonly tutorials = inject(TutorialOpenerService);
  private readonly xeroApiService = inject(XeroApiService);

  protected readonly isMobile = toSignal(this.resolution.isMobileResolutionObs, { requireSync: true });
  protected readonly picture = productPicture;
  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly wanted = signal<SectionKey | 'productGroups' | ''>('');
  private readonly chosen = signal<ClubSeason | undefined>(undefined);
  private readonly seen = toSignal(this.attributes.hasAttribute(SEEN));
  private readonly isHidden = signal(false);
  private readonly filterBar = viewChild<ElementRef<HTMLElement>>('filterBar');

  protected readonly list = resource({
    params: shallowEqualComputed(() => ({ club: this.currentClub().club, season: this.chosen() })),
    loader: ({ params: { season } }) => this.load(season),
  });
  protected readonly xeroConnectedAccount = resource({
    params: shallowEqualComputed(() => this.currentClub().club || undefined),
    loader: () => this.xeroApiService.getXeroConnectedAccount(true, false),
  });
  protected readonly loaded = computed(() => (this.list.hasValue() ? this.list.value() : undefined));
  protected readonly currentSeason = computed(() => this.loaded()?.season);
  protected readonly sections = computed(() => this.loaded()?.sections ?? []);
  protected readonly noProducts = computed(
    () => !!this.loaded() && this.sections().every(({ all, groups }) => !all.length && !groups.length),
  );
  /** The filters in alphabetical order. */
  protected readonly filters = computed(() =>
    this.sections()
      .filter(({ all }) => all.length)
      .map(({ key }) => key)
      .sort(),
  );
  protected readonly hasGroups = computed(() => this.sections().some(({ groups }) => groups.length));
  /** The selected filter, as long as there is anything for it in this season. */
  protected readonly setFilter = computed(() => {
    const wanted = this.wanted();
    const isThere =
      wanted === 'productGroups' ? this.hasGroups() : this.filters().some((key) => key === wanted);
    return isThere ? wanted : '';
  });
  protected readonly shown = computed(() =>
    this.sections().flatMap((section): ProductSection[] => {
      const filter = this.setFilter();
      if (filter === 'productGroups') return section.groups.length ? [{ ...section, products: [] }] : [];
      const isShown = (!filter || filter === section.key) && (section.all.length || section.groups.length);
      return isShown ? [section] : [];
    }),
  );
  protected readonly productsVisible = computed(() => {
    const filter = this.setFilter();
    const counted = this.shown();
    if (filter === 'productGroups') return new Set(counted.flatMap(({ groups }) => groups)).size;
    return counted.reduce((sum, { all }) => sum + all.length, 0);
  });
  /** Whether to suggest deferred payments. Users who have seen the explanation don't get the suggestion again. */
  protected readonly showsDeferred = computed(
    () => !this.noProducts() && this.rights().canEditProducts && this.seen() === false && !this.isHidden(),
  );

  constructor() {
    const router = inject(Router);
    // The selected season only applies to the pages below /products.
    const leave = () => {
      if (!/\/products(\/|$|\?)/.test(router.url)) {
        this.cps.leaveSeason();
      }
    };
    router.events
      .pipe(
        filter((event) => event instanceof NavigationEnd),
        takeUntilDestroyed(),
      )
      .subscribe(leave);
    inject(DestroyRef).onDestroy(leave);
    effect(() => {
      const account = this.xeroConnectedAccount.value();
      const isLinked = !!account && account.linked > 0 && !(account.unlinked > 0);
      if (isLinked && !account.bankAccounts.length) {
        void this.noXeroBankAccountAlert();
      }
    });
  }

  /** Explains that no account in the club's accounting software can receive payments yet. */
  protected async noXeroBankAccountAlert(): Promise<void> {
    const text = 'clubProducts.noBankAccount';
    const way = await this.alerts.ask(`${text}.header`, `${text}.message`, {
      open: `${text}.open`,
      refresh: `${text}.refresh`,
    });
    if (way === 'open') {
      this.xeroApiService.openXeroChartOfAccountsTab();
    }
    if (way) {
      this.xeroConnectedAccount.reload();
    }
  }

  ionViewWillEnter(): void {
    this.manage.setChildOpen('products');
    const chosen = this.chosen();
    if (chosen) {
      this.cps.setCurrentSeason(chosen);
    }
    if (this.loaded()) {
      this.list.reload();
    }
  }

  ionViewWillLeave(): void {
    this.manage.setChildOpen('');
  }

  protected change(season: ClubSeason): void {
    this.cps.setCurrentSeason(season);
    this.chosen.set(season);
  }

  protected canGroup({ key, products }: ProductSection): boolean {
    return grouped.includes(key) && products.length > 1 && !this.loaded()?.lacksGroups;
  }

  protected lost(product: Product): string[] {
    return lostTeams(product, this.loaded()?.labels ?? []);
  }

  protected async openProduct(id: number | string): Promise<void> {
    if (!this.rights().canEditProducts) return this.toasts.presentToast('clubProducts.onlyAdmins');
    await this.navigation.navigateForward(`${this.base()}/manage-product/${id}`);
  }

  protected async openGroup({ productGroupId }: ProductGroup): Promise<void> {
    await this.navigation.navigateForward(`${this.base()}/manage-product-group/${productGroupId}`);
  }

  protected async openRequirements(): Promise<void> {
    await this.navigation.navigateForward(`${this.base()}/memreq`);
  }

  protected async createAGroup({ products }: ProductSection): Promise<void> {
    const currentSeasonId = this.currentSeason()?.clubSeasonId ?? -1;
    if (await this.modals.open(productGroupEditor, { products, currentSeasonId }, sidePanel)) {
      this.list.reload();
    }
  }

  protected async openTutorial(): Promise<void> {
    await this.tutorials.openTutorial('products', '');
  }

  protected async explainDeferred(): Promise<void> {
    void this.attributes.recordAttribute(SEEN, 'true');
    await this.modals.open(deferredExplainer, {}, sidePanel);
    // The button that had the focus disappears, so the focus moves to the filters below it.
    this.filterBar()?.nativeElement.querySelector('button')?.focus({ preventScroll: true });
    this.isHidden.set(true);
  }

  protected async seasonOptions(event: Event): Promise<void> {
    const outcome = await this.menu.open(event, this.currentSeason(), this.sections());
    if (outcome === 'archived') {
      this.chosen.set(undefined);
    }
    if (outcome === 'archived' || outcome === 'products') {
      this.list.reload();
    } else if (outcome) {
      this.chosen.set(outcome);
    }
  }

  protected async copyProducts(): Promise<void> {
    const [season, { seasons = [] } = {}] = [this.currentSeason(), this.loaded()];
    if (season && (await this.menu.copyInto(season, seasons))) {
      this.list.reload();
    }
  }

  protected async back(): Promise<void> {
    await this.navigation.navigateBack('/app/manage');
  }

  private base(): string {
    return `/app/manage/${this.resolution.isMobileResolution ? '' : 'md/'}products`;
  }

  private async load(wanted: ClubSeason | undefined) {
    const [current, seasons, types, labels, hasAutoPay] = await Promise.all([
      this.cps.getCurrentClubSeason(),
      this.cps.getAllClubSeasons(),
      this.cps.getProductTypes(true),
      firstDefinedValue(this.labels.allContactLabels),
      this.autoPay.checkClubAutoPay(this.currentClub()),
    ]);
    const season = wanted ?? (current || undefined);
    const id = season?.clubSeasonId;
    const [products, groups, required] = id
      ? await Promise.all([
          this.cps.getProducts(id),
          this.pgs.getClubProductGroups(id),
          this.cps.getSeasonRequiredProducts(id),
        ])
      : [[], false as const, false as const];
    // An error is better than a list that looks empty.
    if (!products || !types || (!season && current === false)) throw new Error('The products are not there');

    const typed = products.map((product) => ({
      ...product,
      productType: types.find((type) => type.stripeProductTypeId === product.stripeProductTypeId),
    }));
    const requiring =
      required && new Set(required.stripeProductLabels.map(({ contactLabelId }) => contactLabelId));
    return {
      season,
      seasons: seasons || [],
      labels,
      hasAutoPay,
      sections: sectionsOf(typed, groups ? groups.productGroups : []),
      lacksGroups: !!id && !groups,
      membershipsRequired:
        requiring && labels.filter((label) => isLive(label) && requiring.has(label.contactLabelId)).length,
    };
  }
}
