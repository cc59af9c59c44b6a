/*
 * Shows one product group, found by the id in its input, with its products in sections by type and
 * buttons to edit and preview it. A single resource loads the season that holds the group, and the
 * group, title, linked products and sections are all computed from that result. Saving in the
 * editor patches the loaded value in place, while returning to the page loads it again. The
 * template tells three outcomes apart: data with the group, empty data if no season has it, and
 * undefined if a request failed.
 */
import { Component, computed, inject, input, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ManageService } from '@app/home/data/manage.service';
import { AutoPayService } from '@app/payments/accounts/data/auto-pay.service';
import { LanguageService } from '@app/platform/data/language.service';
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
import {
  addProductTypes,
  createSections,
  findMissingTeams,
  sectionKeys,
  typeBySection,
} from '../data/product-sections';
import { SeasonMenuService } from '../data/season-menu.service';
import { productGroupEditor, productGroupView } from '../products.screens';

/** The types of products that can be in a group. */
const groupableTypes: number[] = [ProductType.Membership, ProductType.Pass, ProductType.Merchandise];

/**
 * The answer when every season was loaded and none has the group. It is a real value, so
 * hasValue() is true and the template says that the group isn't there instead of offering a retry.
 * Before the first load ends, pageData uses it too, which spares the computed values below any
 * check for undefined.
 */
const emptyPageData = {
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
        <app-standard-header [backButton]="true" [title]="title()" [defaultHref]="getProductsUrl()">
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
        <p class="soft">{{ 'clubProducts.inGroup' | translate: { count: linkedProducts().length } }}</p>
        @for (section of sections(); track section.key) {
          <section>
            <h2>{{ 'clubProducts.sections.' + section.key | translate }}</h2>
            <ion-list>
              @for (row of section.rows; track row.product.stripeProductId) {
                <app-product-row
                  [product]="row.product"
                  [name]="row.name"
                  [autoPayEnabled]="pageData().hasAutoPay"
                  [missingTeams]="getMissingTeams(row.product)"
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
          <ion-button fill="outline" [disabled]="linkedProducts().length < 2" (click)="preview(group)">{{
            'productGroup.preview' | translate
          }}</ion-button>
        </div>
      } @else if (pageResource.isLoading()) {
        <ion-skeleton-text />
      } @else if (!pageResource.hasValue()) {
        <app-not-loaded (retry)="pageResource.reload()" />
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
  private readonly products = inject(ClubProductsService);
  /**
   * Undefined until the first labels arrive, so getMissingTeams falls back to an empty list.
   */
  private readonly labels = toSignal(inject(ContactLabelService).allContactLabels);
  private readonly language = inject(LanguageService);
  private readonly manage = inject(ManageService);
  private readonly menu = inject(SeasonMenuService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly productGroups = inject(ProductGroupService);
  private readonly resolution = inject(ResolutionService);
  protected readonly rights = inject(RightsService).rights;

  /**
   * With requireSync the signal has a value from the start. It throws if the observable doesn't
   * emit as soon as it is subscribed to.
   */
  protected readonly isMobile = toSignal(this.resolution.isMobileResolutionObs, { requireSync: true });
  readonly productGroupId = input.required<string>();

  /**
   * There are no params, so signals read inside the loader don't trigger it again. It runs once at
   * the start and then on each reload().
   */
  protected readonly pageResource = resource({ loader: () => this.loadPageData() });
  protected readonly pageData = computed(() =>
    this.pageResource.hasValue() ? this.pageResource.value() : emptyPageData,
  );
  protected readonly productGroup = computed(() =>
    this.pageData().groups.find((group) => this.isOpenGroup(group)),
  );
  /**
   * The general title is shown until the group is loaded, and also if it isn't found.
   */
  protected readonly title = computed(
    () => this.productGroup()?.heading ?? this.language.text('productGroup.title'),
  );
  protected readonly linkedProducts = computed(() => {
    const links = this.productGroup()?.linkedProducts ?? [];
    // Keeps the order of the links and leaves out those whose product isn't in the season's list.
    // With three links and two products found, the page counts 2, and that is just enough for the
    // preview button.
    return links.flatMap(({ stripeProductId, groupDisplayName }) => {
      const product = this.pageData().products.find((one) => one.stripeProductId === stripeProductId);
      return product ? [{ product, name: groupDisplayName || product.title }] : [];
    });
  });

  /** The products by type, in alphabetical order. */
  protected readonly sections = computed(() =>
    [...sectionKeys].sort().flatMap((key) => {
      // The keys are copied before they are sorted because sort() reorders an array in place, and
      // sectionKeys belongs to another module. Within a section the rows keep the order of the
      // links.
      const rows = this.linkedProducts().filter(
        ({ product }) => product.productType?.key === typeBySection[key],
      );
      // A type without products gives no section, so no heading stands above an empty list.
      return rows.length ? [{ key, rows }] : [];
    }),
  );

  /** Searches all seasons for the group. Returns undefined if a request fails. */
  private async loadPageData(): Promise<typeof emptyPageData | undefined> {
    // None of these requests needs the answer of another, so they run at the same time.
    const [allSeasons, types, hasAutoPay] = await Promise.all([
      this.products.getAllClubSeasons({ remembered: true }),
      this.products.getProductTypes(true),
      this.autoPay.checkClubAutoPay(this.clubs.getCurrentClub()),
    ]);
    const currentSeason = await this.products.getCurrentClubSeason();
    // The current season goes first and the Set keeps that order while it drops repeated ids. If
    // the current season is 7 and all seasons are 5, 6 and 7, they are tried as 7, 5, 6. A missing
    // answer becomes an empty array, which disappears in flat().
    const seasons = [currentSeason || [], allSeasons || []].flat();
    const seasonIds = new Set(seasons.map(({ clubSeasonId }) => clubSeasonId));
    // A missing list of seasons counts as a failed load too, although the current season is still
    // searched.
    let areAllLoaded = !!allSeasons;
    for (const seasonId of seasonIds) {
      // The seasons are asked one after another, so the search ends at the first one with the
      // group and the rest cost no request.
      const answer = await this.productGroups.getClubProductGroups(seasonId);
      if (!answer) {
        areAllLoaded = false;
        // One failed season doesn't end the search, because a later one may still have the group.
        continue;
      }

      const groups = answer.productGroups;
      const isGroupInSeason = groups.some((group) => this.isOpenGroup(group));
      if (!isGroupInSeason) continue;

      const products = await this.products.getProducts(seasonId);
      // The group was found but its products are unknown. An empty list here would look like a
      // group without products, so the load counts as failed.
      if (!products) return undefined;

      const season = seasons.find(({ clubSeasonId }) => clubSeasonId === seasonId);
      // The product types are less strict than the products: if they are missing, the page still
      // loads and addProductTypes gets an empty list.
      return { season, groups, products: addProductTypes(products, types || []), hasAutoPay };
    }
    // If a season couldn't be loaded, the group may belong to that season.
    return areAllLoaded ? emptyPageData : undefined;
  }

  private isOpenGroup({ productGroupId }: ProductGroup): boolean {
    // The input holds the id as text, so the group's id is turned into text before the strict
    // comparison.
    return String(productGroupId) === this.productGroupId();
  }

  /**
   * Ionic calls this each time the page comes into view, also when the user returns from a product
   * opened with handleNav. The value check avoids a second load while the first is still running.
   * During a reload the old value stays available, so the page doesn't go blank.
   */
  ionViewWillEnter(): void {
    this.manage.setChildOpen('products');
    if (this.pageResource.hasValue()) {
      this.pageResource.reload();
    }
  }

  protected async back(): Promise<void> {
    await this.navigation.navigateBack(this.getProductsUrl());
  }

  /**
   * Opens the menu of the season. If the user changes the season, the page closes, because groups belong to one season.
   */
  protected async seasonOptions(event: Event): Promise<void> {
    const { season, products, groups } = this.pageData();
    const result = await this.menu.open(event, season, createSections(products, groups));
    if (!result) return;

    // An object as result carries a season id. With season 7 open, clubSeasonId 7 reloads the page
    // and 8 leaves it. A text other than 'products' leaves it too.
    const isSameSeason = typeof result === 'object' && result.clubSeasonId === season?.clubSeasonId;
    if (result === 'products' || isSameSeason) {
      this.pageResource.reload();
    } else {
      await this.back();
    }
  }

  protected getProductsUrl(): string {
    // Mobile and desktop have separate routes. handleNav appends its own path to this one, so it
    // must not end with a slash.
    const isMobile = this.resolution.isMobileResolution;
    return isMobile ? '/app/manage/products' : '/app/manage/md/products';
  }

  protected getMissingTeams(product: Product): string[] {
    return findMissingTeams(product, this.labels() ?? []);
  }

  protected async handleNav(stripeProductId: number): Promise<void> {
    await this.navigation.navigateForward(`${this.getProductsUrl()}/manage-product/${stripeProductId}`);
  }

  protected async editGroup(productGroup: ProductGroup): Promise<void> {
    const inputs = {
      products: this.getProductsForGroup(productGroup),
      currentSeasonId: productGroup.clubSeasonId,
      productGroup,
    };
    const savedGroup = await this.modals.open(productGroupEditor, inputs, sidePanel);
    if (!savedGroup) return;

    this.pageResource.update((pageData) => {
      // With no data to patch, undefined is kept and the page goes on offering a retry.
      if (!pageData) return undefined;
      // The old entry has to go before the saved group is added at the end, because productGroup
      // takes the first match and would otherwise keep showing the old state. The new array and
      // object also let the signals notice the change.
      const otherGroups = pageData.groups.filter(
        ({ productGroupId }) => productGroupId !== savedGroup.productGroupId,
      );
      return { ...pageData, groups: [...otherGroups, savedGroup] };
    });
  }

  /** The products that can be in this group. A product can only be in one group. */
  private getProductsForGroup(productGroup: ProductGroup): Product[] {
    const { groups, products } = this.pageData();
    // The group's own links don't count as used, otherwise the editor couldn't offer the products
    // that are already in it. If this group links 1 and 2 and another links 3, the used ids are
    // just 3, so 1 and 2 stay available.
    const otherGroups = groups.filter(({ productGroupId }) => productGroupId !== productGroup.productGroupId);
    const otherLinks = otherGroups.flatMap(({ linkedProducts }) => linkedProducts);
    const usedIds = new Set(otherLinks.map(({ stripeProductId }) => stripeProductId));
    return products.filter(
      ({ stripeProductId, stripeProductTypeId }) =>
        groupableTypes.includes(stripeProductTypeId) && !usedIds.has(stripeProductId),
    );
  }

  protected async preview(productGroup: ProductGroup): Promise<void> {
    // The view gets plain products without the display names shown here. It finds those names
    // again by matching the products with the links of the group.
    const products = this.linkedProducts().map(({ product }) => product);
    await this.modals.open(productGroupView, { productGroup, products, isPreview: true }, sidePanel);
  }
}
