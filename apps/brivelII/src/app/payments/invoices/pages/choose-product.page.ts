/*
 * Offers the products that can be sold for an event and closes with the ids of the chosen ones.
 * The list combines the products from the input with those created while the page is open, and
 * both the search and the selection are derived from it. The selection starts with the products
 * already linked to the event and stays local until save hands it to the opener.
 */
import { Component, computed, inject, input, linkedSignal, resource, signal } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { RightsService } from '@app/session/data/rights.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, sidePanel } from '@app/shared/modal.service';
import { ProductType } from '@common/product-type';
import type { EventFixture } from '@common/wire/events';
import type { Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../../products/data/club-products.service';
import { productEditor, type ProductInput } from '../../products/products.screens';
import { productsForEvent } from '../data/product-choice';
import { QuickLinksService } from '../data/quick-links.service';

/** If there are more products than this, the page has a search. */
const MAX_PRODUCTS_WITHOUT_SEARCH = 8;

/**
 * Product types without an entry here fall back to 'ticket' in productInput.
 */
const productInputs: Record<number, ProductInput> = {
  [ProductType.MatchFee]: 'matchFee',
  [ProductType.Ticket]: 'ticket',
};

/** Lets the user choose the products that are sold for an event. */
@Component({
  selector: 'app-choose-product',
  imports: [ionic, ModalHeadComponent, MoneyPipe, TranslatePipe],
  templateUrl: './choose-product.page.html',
})
export class ChooseProductComponent extends ModalScreen<{ selectedProductIds: number[] }> {
  private readonly rights = inject(RightsService).rights;
  private readonly modals = inject(ModalService);
  private readonly clubProducts = inject(ClubProductsService);
  private readonly labels = inject(ContactLabelService);
  private readonly links = inject(QuickLinksService);

  readonly products = input.required<Product[]>();
  readonly productTypeId = input.required<number>();
  /** The event for which the products are sold. It is empty if they aren't for a certain event. */
  readonly event = input.required<Partial<EventFixture>>();

  protected readonly maxProductsWithoutSearch = MAX_PRODUCTS_WITHOUT_SEARCH;
  protected readonly searchTerm = signal('');
  protected readonly productInput = computed(() => productInputs[this.productTypeId()] ?? 'ticket');
  protected readonly selectMultiple = computed(() => this.productTypeId() === ProductType.Ticket);
  /**
   * Kept apart from the products input, which the page can't write to. Both are merged in
   * availableProducts, with the new ones in front.
   */
  private readonly newProducts = signal<Product[]>([]);
  protected readonly availableProducts = computed(() =>
    productsForEvent(
      [...this.newProducts(), ...this.products()],
      this.productTypeId(),
      this.event(),
      this.labels.getSeasonContactLabelsById(0),
    ),
  );
  /**
   * True as soon as one available product has a different type from the requested one.
   */
  protected readonly showMultipleHeaders = computed(() =>
    this.availableProducts().some(({ stripeProductTypeId }) => stripeProductTypeId !== this.productTypeId()),
  );
  /**
   * The search only narrows what is displayed. The selection is built from availableProducts, so a
   * chosen product stays chosen while the search hides it.
   */
  protected readonly shownProducts = computed(() => {
    const term = normaliseForSearch(this.searchTerm().trim());
    return this.availableProducts().filter(({ title }) => normaliseForSearch(title).includes(term));
  });
  /**
   * Linked ids that aren't available are dropped, and the order is that of the available products:
   * with 4, 7, 9 available and 9, 4, 12 linked, the result is 4, 9. Choices by the user overwrite
   * this value, but it is computed afresh when the event or the available products change.
   */
  protected readonly selectedProductIds = linkedSignal(() => {
    const linked = this.event().stripeProductIds ?? [];
    return this.availableProducts()
      .map(({ stripeProductId }) => stripeProductId)
      .filter((id) => linked.includes(id));
  });
  private readonly seasons = resource({ loader: () => this.clubProducts.getAllClubSeasons() });
  protected readonly archived = computed(() => {
    // Reading the value of a failed resource can throw, hence the check first. Until the seasons
    // have loaded, the map is empty.
    const seasons = (this.seasons.hasValue() && this.seasons.value()) || [];
    return new Map(
      seasons.filter(({ archived }) => archived > 0).map((season) => [season.clubSeasonId, season.title]),
    );
  });

  protected choose(productId: number, isSelected: boolean): void {
    // Taking the id out first prevents a duplicate if a product is chosen twice.
    const otherIds = this.selectedProductIds().filter((id) => id !== productId);
    if (!isSelected) {
      this.selectedProductIds.set(otherIds);
    } else {
      // With 3 and 5 selected, choosing 8 gives 3, 5, 8 for tickets and just 8 for other types.
      this.selectedProductIds.set(this.selectMultiple() ? [...otherIds, productId] : [productId]);
    }
  }

  protected async createProduct(): Promise<void> {
    if (!this.rights().canManagePayments) {
      await this.links.noAccess('manager-create');
      return;
    }
    const inputs = { productInput: this.productInput(), event: this.event() };
    const product = await this.modals.open(productEditor, inputs, sidePanel);
    if (!product) return;

    // Must be read before newProducts changes, as that recomputes the selection. For a single
    // choice it starts empty, so the new product replaces the old one.
    const previousIds = this.selectMultiple() ? this.selectedProductIds() : [];
    // A new product resets the selection, so select the previous products again.
    this.newProducts.update((products) => [product, ...products]);
    // Has to follow the update above, otherwise the recomputation would discard this value.
    this.selectedProductIds.set([...previousIds, product.stripeProductId]);
  }

  protected async save(): Promise<void> {
    await this.close({ selectedProductIds: this.selectedProductIds() });
  }
}
