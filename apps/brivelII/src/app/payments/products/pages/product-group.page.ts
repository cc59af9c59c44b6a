import { Component, computed, inject, input, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ManageService } from '@app/manage-club/data/manage.service';
import { AutoPayService } from '@app/payments/accounts/data/auto-pay.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { MobileHeaderSearchComponent } from '@app/shared/components/mobile-header-search.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { ProductType } from '@common/product-type';
import type { ClubSeason, Product, ProductGroup } from '@common/wire/payments/products';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ProductGalleryComponent } from '../components/product-gallery.component';
import { ProductRowComponent } from '../components/product-row.component';
import { ClubProductsService } from '../data/club-products.service';
import { ProductGroupService } from '../data/product-group.service';
import { lostTeams, sectionKeys, sectionsOf, typeOfSection } from '../data/product-sections';
import { SeasonMenuService } from '../data/season-menu.service';
import { productGroupEditor, productGroupView } from '../products.screens';

/** The types of products that can be in a group. */
const groupable: number[] = [ProductType.Membership, ProductType.Pass, ProductType.Merchandise];

const nothing = {
  season: undefined as ClubSeason | undefined,
  groups: [] as ProductGroup[],
  products: [] as Product[],
  hasAutoPay: false,
};

/** Shows a group of products to treasurers and administrators. */
@Component({
  selector: 'app-product-group-page',
  imports: [
    ionic,
    MobileHeaderSearchComponent,
    NotLoadedComponent,
    ProductGalleryComponent,
    ProductRowComponent,
    StandardHeaderComponent,
    TranslatePipe,
  ],
  template: `
    @if (isMobile()) {
      <app-mobile-header-search
        usesCondense
        showBack
        currentTab="manage"
        [heading]="title()"
        optionsIcon="ellipsis-horizontal"
        optionsLabel="clubProducts.more"
        (showOptions)="seasonOptions($event)"
        (backClicked)="back()"
      />
    } @else {
      <ion-header>
        <app-standard-header [backButton]="true" [title]="title() | translate" [defaultHref]="base()">
          <ion-button
            fill="clear"
            [attr.aria-label]="'clubProducts.more' | translate"
            (click)="seasonOptions($event)"
          >
            <ion-icon slot="icon-only" name="ellipsis-horizontal" />
          </ion-button>
        </app-standard-header>
      </ion-header>
    }
    <ion-content>
      @if (productGroup(); as group) {
        @if (group.clubMedia; as media) {
          <app-product-gallery [clubMedias]="[media]" [name]="group.heading" />
        }
        @if (group.description) {
          <p>{{ group.description }}</p>
        }
        <p class="soft">{{ 'clubProducts.inGroup' | translate: { count: linked().length } }}</p>
        @for (section of sections(); track section.key) {
          <section>
            <h2>{{ 'clubProducts.sections.' + section.key | translate }}</h2>
            <ion-list>
              @for (row of section.rows; track row.product.stripeProductId) {
                <app-product-row
                  [product]="row.product"
                  [name]="row.name"
                  [autoPayEnabled]="known().hasAutoPay"
                  [lost]="lost(row.product)"
                  [canOpen]="rights().canEditProducts"
                  (open)="handleNav(row.product.stripeProductId)"
                />
              }
            </ion-list>
          </section>
        }
        <div class="buttons">
          <ion-button fill="outline" (click)="editGroup(group)">{{
            'productGroup.edit' | translate
          }}</ion-button>
          <ion-button fill="outline" [disabled]="linked().length < 2" (click)="preview(group)">{{
            'productGroup.preview' | translate
          }}</ion-button>
        </div>
      } @else if (list.isLoading()) {
        <ion-skeleton-text />
      } @else if (!list.hasValue()) {
        <app-not-loaded (retry)="list.reload()" />
      } @else {
        <p class="card">{{ 'productGroup.notThere' | translate }}</p>
      }
    </ion-content>
  `,
  styleUrl: './product-steps.css',
})
export class ProductGroupPageComponent {
  private readonly autoPay = inject(AutoPayService);
  private readonly clubs = inject(ClubService);
  private readonly cps = inject(ClubProductsService);
  private readonly labels = toSignal(inject(ContactLabelService).allContactLabels);
  private readonly manage = inject(ManageService);
  private readonly menu = inject(SeasonMenuService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly pgs = inject(ProductGroupService);
  private readonly resolution = inject(ResolutionService);
  protected readonly rights = inject(RightsService).rights;

  protected readonly isMobile = toSignal(this.resolution.isMobileResolutionObs, { requireSync: true });
  readonly productGroupId = input.required<string>();

  protected readonly list = resource({
    loader: async () => {
      const [seasons, types, hasAutoPay] = await Promise.all([
        this.cps.getAllClubSeasons({ remembered: true }),
        this.cps.getProductTypes(true),
        this.autoPay.checkClubAutoPay(this.clubs.getCurrentClub()),
      ]);
      const current = await this.cps.getCurrentClubSeason();
      let isWhole = !!seasons;
      const all = [current, ...(seasons || [])].flatMap((season) => season || []);
      for (const id of new Set(all.map(({ clubSeasonId }) => clubSeasonId))) {
        const answer = await this.pgs.getClubProductGroups(id);
        isWhole &&= !!answer;
        const groups = answer ? answer.productGroups : [];
        if (!groups.some(({ productGroupId }) => String(productGroupId) === this.productGroupId())) continue;
        const read = await this.cps.getProducts(id);
        if (!read) return undefined;
        const products = read.map((product) => ({
          ...product,
          productType: (types || []).find((type) => type.stripeProductTypeId === product.stripeProductTypeId),
        }));
        const season = all.find(({ clubSeasonId }) => clubSeasonId === id);
        return { season, groups, products, hasAutoPay };
      }
      // If a season couldn't be loaded, the group may be in that one.
      return isWhole ? nothing : undefined;
    },
  });
  protected readonly known = computed(() => (this.list.hasValue() ? this.list.value() : nothing));
  protected readonly productGroup = computed(() =>
    this.known().groups.find(({ productGroupId }) => String(productGroupId) === this.productGroupId()),
  );
  protected readonly title = computed(() => this.productGroup()?.heading ?? 'productGroup.title');
  protected readonly linked = computed(() =>
    (this.productGroup()?.linkedProducts ?? []).flatMap(({ stripeProductId, groupDisplayName }) => {
      const product = this.known().products.find((one) => one.stripeProductId === stripeProductId);
      return product ? [{ product, name: groupDisplayName || product.title }] : [];
    }),
  );

  /** The products by type, in alphabetical order. */
  protected readonly sections = computed(() =>
    [...sectionKeys].sort().flatMap((key) => {
      const rows = this.linked().filter(({ product }) => product.productType?.key === typeOfSection[key]);
      return rows.length ? [{ key, rows }] : [];
    }),
  );

  ionViewWillEnter(): void {
    this.manage.setChildOpen('products');
    if (this.list.hasValue()) {
      this.list.reload();
    }
  }

  protected async back(): Promise<void> {
    await this.navigation.navigateBack(this.base());
  }

  /**
   * Opens the menu of the season. If the user changes the season, the page closes, because groups belong to one season.
   */
  protected async seasonOptions(event: Event): Promise<void> {
    const { season, products, groups } = this.known();
    const outcome = await this.menu.open(event, season, sectionsOf(products, groups));
    if (outcome === 'products') {
      this.list.reload();
    } else if (outcome && outcome !== 'archived' && outcome.clubSeasonId === season?.clubSeasonId) {
      this.list.reload();
    } else if (outcome) {
      await this.back();
    }
  }

  protected base(): string {
    return `/app/manage/${this.resolution.isMobileResolution ? '' : 'md/'}products`;
  }

  protected lost(product: Product): string[] {
    return lostTeams(product, this.labels() ?? []);
  }

  protected async handleNav(stripeProductId: number): Promise<void> {
    await this.navigation.navigateForward(`${this.base()}/manage-product/${stripeProductId}`);
  }

  protected async editGroup(productGroup: ProductGroup): Promise<void> {
    const { groups, products } = this.known();
    const taken = new Set(
      groups
        .filter(({ productGroupId }) => productGroupId !== productGroup.productGroupId)
        .flatMap(({ linkedProducts }) => linkedProducts.map(({ stripeProductId }) => stripeProductId)),
    );
    const offered = products.filter(
      ({ stripeProductId, stripeProductTypeId }) =>
        groupable.includes(stripeProductTypeId) && !taken.has(stripeProductId),
    );
    const inputs = { products: offered, currentSeasonId: productGroup.clubSeasonId, productGroup };
    const saved = await this.modals.open(productGroupEditor, inputs, sidePanel);
    if (!saved) return;

    const isOther = (group: ProductGroup) => group.productGroupId !== saved.productGroupId;
    this.list.update((known) => known && { ...known, groups: [...known.groups.filter(isOther), saved] });
  }

  protected async preview(productGroup: ProductGroup): Promise<void> {
    const products = this.linked().map(({ product }) => product);
    await this.modals.open(productGroupView, { productGroup, products, isPreview: true }, sidePanel);
  }
}
