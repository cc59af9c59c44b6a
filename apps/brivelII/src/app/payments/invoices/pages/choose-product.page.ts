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

/** With fewer products than this, the page shows no search. */
const FEW = 8;

const titles: Record<number, ProductInput> = {
  [ProductType.MatchFee]: 'matchFee',
  [ProductType.Ticket]: 'ticket',
};

/** Chooses the products that an event sells. */
@Component({
  selector: 'app-choose-product',
  imports: [ionic, ModalHeadComponent, MoneyPipe, TranslatePipe],
  templateUrl: './choose-product.page.html',
})
export class ChooseProductComponent extends ModalScreen<{ selectedProductIds: number[] }> {
  private readonly rights = inject(RightsService).rights;
  private readonly modals = inject(ModalService);
  private readonly cps = inject(ClubProductsService);
  private readonly labels = inject(ContactLabelService);
  private readonly links = inject(QuickLinksService);

  readonly products = input.required<Product[]>();
  readonly productTypeId = input.required<number>();
  /** The event that sells the products. It is empty if there is none. */
  readonly event = input.required<Partial<EventFixture>>();

  protected readonly few = FEW;
  protected readonly term = signal('');
  protected readonly kind = computed(() => titles[this.productTypeId()] ?? 'ticket');
  protected readonly selectMultiple = computed(() => this.productTypeId() === ProductType.Ticket);
  private readonly created = signal<Product[]>([]);
  protected readonly offered = computed(() =>
    productsForEvent(
      [...this.created(), ...this.products()],
      this.productTypeId(),
      this.event(),
      this.labels.getSeasonContactLabelsById(0),
    ),
  );
  protected readonly showMultipleHeaders = computed(() =>
    this.offered().some(({ stripeProductTypeId }) => stripeProductTypeId !== this.productTypeId()),
  );
  protected readonly shown = computed(() => {
    const term = normaliseForSearch(this.term().trim());
    return this.offered().filter(({ title }) => normaliseForSearch(title).includes(term));
  });
  protected readonly chosen = linkedSignal(() => {
    const linked = this.event().stripeProductIds ?? [];
    return this.offered()
      .map(({ stripeProductId }) => stripeProductId)
      .filter((id) => linked.includes(id));
  });
  private readonly seasons = resource({ loader: () => this.cps.getAllClubSeasons() });
  protected readonly archived = computed(() => {
    const seasons = (this.seasons.hasValue() && this.seasons.value()) || [];
    return new Map(
      seasons.filter(({ archived }) => archived > 0).map((season) => [season.clubSeasonId, season.title]),
    );
  });

  protected choose(id: number, isChosen: boolean): void {
    const others = this.selectMultiple() ? this.chosen().filter((other) => other !== id) : [];
    this.chosen.set(isChosen ? [...others, id] : this.chosen().filter((other) => other !== id));
  }

  protected async createProduct(): Promise<void> {
    if (!this.rights().canManagePayments) return void (await this.links.noAccess('manager-create'));

    const inputs = { productInput: this.kind(), event: this.event() };
    const product = await this.modals.open(productEditor, inputs, sidePanel);
    if (!product) return;

    const chosen = this.chosen();
    this.created.update((others) => [product, ...others]);
    this.chosen.set(this.selectMultiple() ? [...chosen, product.stripeProductId] : [product.stripeProductId]);
  }

  protected async save(): Promise<void> {
    await this.close({ selectedProductIds: this.chosen() });
  }
}
