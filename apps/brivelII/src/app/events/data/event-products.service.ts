import { inject, Service, signal } from '@angular/core';
import { PaymentUtilsService } from '@app/payments/invoices/data/payment-utils.service';
import { QuickLinksService } from '@app/payments/invoices/data/quick-links.service';
import { chooseProduct } from '@app/payments/invoices/invoices.screens';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { productEditor, type ProductInput, seasonEditor } from '@app/payments/products/products.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { MoneyService } from '@app/platform/data/money.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { ProductType } from '@common/product-type';
import type { EventFixture, EventType } from '@common/wire/events';
import type { ClubSeason, Product } from '@common/wire/payments/products';
import { productSentence } from './product-sentence';

/** The ids of the products that a person has ticked in an alert. Ionic returns undefined if nothing was ticked. */
type SelectedIds = number | number[] | undefined;

const withoutDuplicates = (products: Product[]) => [
  ...new Map(products.map((product) => [product.stripeProductId, product])).values(),
];

/** What events sell: match fees, tickets and passes. */
@Service()
export class EventProductsService {
  private readonly clubProducts = inject(ClubProductsService);
  private readonly money = inject(MoneyService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly loader = inject(LoaderService);
  private readonly quickLinks = inject(QuickLinksService);
  private readonly rights = inject(RightsService).rights;
  private readonly alerts = inject(AlertsService);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly clubs = inject(ClubService);

  /** All products that were loaded so far, for any event. Undefined until then. */
  readonly products = signal<Product[] | undefined>(undefined);
  readonly currentSeason = signal<ClubSeason | undefined>(undefined);
  readonly allClubSeasons = signal<ClubSeason[]>([]);

  constructor() {
    this.clubs.beforeClubChange.subscribe(() => {
      this.products.set(undefined);
      this.currentSeason.set(undefined);
      this.allClubSeasons.set([]);
    });
  }

  /**
   * Loads the products with the given ids. Without `productIds` it loads the products of this season, and with an empty
   * list the products of every season. Returns false if there are none.
   */
  async initProducts(includeDeleted = false, productIds?: number[]): Promise<Product[] | false> {
    const loadedProducts = productIds?.length
      ? await this.loadProducts(productIds)
      : await this.loadSeasonProducts({ includeDeleted, ofEverySeason: !!productIds });
    if (!loadedProducts || !loadedProducts.length) return false;

    this.addToProducts(loadedProducts);
    return loadedProducts;
  }

  private async loadProducts(ids: number[]): Promise<Product[] | false> {
    const [products] = await Promise.all([this.clubProducts.getStripeProduct(ids), this.loadSeasons()]);
    return products;
  }

  /** Loads the products of this season or of every season, with their types. */
  private async loadSeasonProducts({
    includeDeleted,
    ofEverySeason,
  }: {
    includeDeleted: boolean;
    ofEverySeason: boolean;
  }): Promise<Product[] | undefined> {
    const [season, types] = await Promise.all([
      this.clubProducts.getCurrentClubSeason(),
      this.clubProducts.getProductTypes(),
    ]);
    if (!season) return undefined;

    this.currentSeason.set(season);
    const seasonId = ofEverySeason ? -1 : season.clubSeasonId;
    const products = (await this.clubProducts.getProducts(seasonId, includeDeleted)) || [];
    const productTypes = types || [];
    return products.map((product) => ({
      ...product,
      productType: productTypes.find((type) => type.stripeProductTypeId === product.stripeProductTypeId),
    }));
  }

  private async loadSeasons(): Promise<void> {
    const [allSeasons, currentSeason] = await Promise.all([
      this.clubProducts.getAllClubSeasons(),
      this.clubProducts.getCurrentClubSeason(),
    ]);
    this.allClubSeasons.set(allSeasons || []);
    this.currentSeason.set(currentSeason || undefined);
  }

  private addToProducts(newProducts: Product[]): void {
    this.products.update((products = []) => withoutDuplicates([...products, ...newProducts]));
  }

  /** Describes what an event sells, such as "Adult Ticket - £5.00, £3.00". The products have to be loaded before. */
  calcProductSentence(event: EventFixture, withPrices = false): string {
    const products = this.products();
    if (!products) return '';
    return productSentence(event, products, {
      seasons: this.allClubSeasons(),
      currentSeason: this.currentSeason(),
      formatPrice: withPrices ? (amount, currency) => this.money.format(amount, currency) : undefined,
      notFound: this.language.text('events.products.notFound'),
    });
  }

  /**
   * Lets a manager choose what an event sells: its match fee, or its tickets and passes. Returns undefined if they
   * cancel, or if there is nothing to choose. If the club's first product was just created, it is chosen at once.
   */
  async openChooseProduct(
    productTypeId: number,
    event: EventFixture,
    wasJustCreated = false,
  ): Promise<{ stripeProductIds: number[] } | undefined> {
    const products = await this.loadProductsFor(event);
    // The products couldn't be loaded, and the person was told. So don't say that there are none.
    if (!products) return undefined;

    if (!products.length) {
      const isCreated = await this.offerFirstProduct(event);
      return isCreated ? this.openChooseProduct(productTypeId, event, true) : undefined;
    }

    let stripeProductIds = products.map(({ stripeProductId }) => stripeProductId);
    const needsNoChoice = wasJustCreated && products.length === 1;
    if (!needsNoChoice) {
      const chosen = await this.modals.open(chooseProduct, { products, productTypeId, event }, sidePanel);
      if (!chosen) return undefined;
      stripeProductIds = chosen.selectedProductIds;
    }
    const allProducts = await this.withNewProducts(products, stripeProductIds);
    this.addToProducts(allProducts);
    if (event.eventType !== 'Fixture') {
      await this.warnOfLatePayment(allProducts, stripeProductIds);
    }
    return { stripeProductIds };
  }

  /** The products that an event can sell: those of this season, and those that it already sells. */
  private async loadProductsFor(event: EventFixture): Promise<Product[] | false> {
    const eventProductIds = event.stripeProductIds ?? [];
    const [eventProducts, seasonProducts] = await this.loader.withLoader(() =>
      Promise.all([
        eventProductIds.length ? this.clubProducts.getStripeProduct(eventProductIds) : [],
        this.clubProducts.getCurrentClubSeasonProducts(),
        this.loadSeasons(),
      ]),
    );
    if (!eventProducts || !seasonProducts) return false;

    const productTypes: number[] =
      event.eventType === 'Fixture' ? [ProductType.MatchFee] : [ProductType.Ticket, ProductType.Pass];
    return withoutDuplicates([...eventProducts, ...seasonProducts]).filter(({ stripeProductTypeId }) =>
      productTypes.includes(stripeProductTypeId),
    );
  }

  /** Says that the club has no match fee or ticket yet. Returns true if the person has created one. */
  private offerFirstProduct({ eventType }: EventFixture) {
    const isMatch = eventType === 'Fixture';
    const title = isMatch ? 'events.products.matchFee' : 'events.products.ticket';
    const administratorLink = isMatch ? 'match-fee-admin' : 'ticket-admin';
    return this.quickLinks.noAccess(this.rights().clubAdmin ? administratorLink : 'product-manager', title);
  }

  /** Adds the chosen products that were created only while the person was choosing. */
  private async withNewProducts(products: Product[], chosenIds: number[]): Promise<Product[]> {
    const knownIds = new Set(products.map(({ stripeProductId }) => stripeProductId));
    const newIds = chosenIds.filter((id) => !knownIds.has(id));
    if (!newIds.length) return products;

    const newProducts = await this.clubProducts.getStripeProduct(newIds);
    return [...products, ...(newProducts || [])];
  }

  /** Warns the manager if a ticket can be paid later, because that doesn't work with limited places. */
  private async warnOfLatePayment(products: Product[], chosenIds: number[]): Promise<void> {
    const canAnyTicketBePaidLater = products.some(
      ({ stripeProductId, stripeProductTypeId, canDefer }) =>
        canDefer && stripeProductTypeId === ProductType.Ticket && chosenIds.includes(stripeProductId),
    );
    if (canAnyTicketBePaidLater) {
      await this.alerts.showMessage('events.products.deferred', 'events.products.deferredExplain');
    }
  }

  /** Shows an alert in which a manager chooses among the products that are already loaded. */
  async selectProduct(
    selectedIds: number[],
    eventType: EventType,
  ): Promise<{ stripeProductIds: number[] } | undefined> {
    const isMatch = eventType === 'Fixture';
    const productTypeKey = isMatch ? 'matchfee' : 'ticket';
    const offeredProducts = (this.products() ?? []).filter(
      ({ productType }) => productType?.key === productTypeKey,
    );
    if (!offeredProducts.length) return this.explainMissingProducts(eventType);

    const alert = await this.createProductAlert(offeredProducts, selectedIds, isMatch);
    await alert.present();
    const { role, data } = await alert.onDidDismiss<{ values?: SelectedIds }>();
    if (role === 'create') {
      await this.newProduct(eventType);
    }
    if (role !== 'save') return undefined;

    const stripeProductIds = [data?.values ?? []].flat();
    if (!isMatch) {
      await this.warnOfLatePayment(offeredProducts, stripeProductIds);
    }
    return { stripeProductIds };
  }

  private createProductAlert(products: Product[], selectedIds: number[], isMatch: boolean) {
    const createButton = { text: 'events.editEvent.createNewProduct', role: 'create' };
    return this.alerts.create({
      backdropDismiss: false,
      header: 'events.editEvent.chooseProduct',
      message: `events.editEvent.choose${isMatch ? 'MatchFee' : 'Product'}Message`,
      inputs: products.map(({ stripeProductId, title }, index) => ({
        type: isMatch ? 'radio' : 'checkbox',
        name: `prodTicket${index}`,
        label: title,
        value: stripeProductId,
        checked: selectedIds.includes(stripeProductId),
      })),
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        ...(this.rights().clubAdmin ? [createButton] : []),
        { text: 'events.detail.eventRole.save', role: 'save' },
      ],
    });
  }

  /** Says that there is no product to choose. Administrators can create one. */
  private async explainMissingProducts(eventType: EventType): Promise<undefined> {
    const suffix = eventType === 'Fixture' ? 'MatchFee' : '';
    const header = `events.editEvent.noProducts${suffix}`;
    if (!this.rights().clubAdmin) {
      await this.alerts.showMessage(header, `events.editEvent.noProductsSetup${suffix}`);
      return;
    }
    const question = `events.editEvent.noProductsSetupCreateOne${suffix}`;
    const createsProduct = await this.alerts.confirm(header, question, 'events.editEvent.createNow');
    if (createsProduct) {
      await this.newProduct(eventType);
    }
  }

  /** The tickets that an event sells, among the products that are already loaded. */
  eventTicketProducts({ stripeProductIds = [] }: Pick<EventFixture, 'stripeProductIds'>): Product[] {
    return (this.products() ?? []).filter(
      ({ stripeProductId, stripeProductTypeId, deletedTimestamp }) =>
        stripeProductIds.includes(stripeProductId) &&
        stripeProductTypeId === ProductType.Ticket &&
        deletedTimestamp === -1,
    );
  }

  /** Lets an administrator create a product, then loads all products again. */
  async createProduct(productInput?: ProductInput): Promise<void> {
    await this.modals.open(productEditor, { productInput }, sidePanel);
    await this.initProducts();
  }

  /**
   * Lets an administrator create a product for this type of event. A club without a season has to create that first.
   */
  async newProduct(eventType?: EventType): Promise<void> {
    const currentSeason = this.currentSeason() ?? (await this.clubProducts.getCurrentClubSeason());
    const hasNoSeason = currentSeason === null;
    const season = hasNoSeason ? await this.createFirstSeason() : currentSeason;
    if (!season) return;

    this.currentSeason.set(season);
    if (eventType) {
      await this.createProduct(eventType === 'Fixture' ? 'matchFee' : 'ticket');
    } else {
      await this.createProduct();
    }
  }

  private async createFirstSeason(): Promise<ClubSeason | undefined> {
    const isConfirmed = await this.alerts.confirm(
      'manageClub.products.defineClubSeason',
      'manageClub.products.defineClubSeasonExplain',
      'Continue',
    );
    return isConfirmed ? this.modals.open(seasonEditor, {}, sidePanel) : undefined;
  }

  /**
   * The people who need no ticket for an event, because they have a pass for it. Undefined if the passes couldn't be
   * loaded.
   */
  async findPassHolders(
    { stripeProductIds = [] }: EventFixture,
    people: number[],
  ): Promise<ReadonlySet<number> | undefined> {
    if (!people.length || !stripeProductIds?.length) return new Set();

    const products = await this.initProducts(false, stripeProductIds);
    if (!products) return undefined;

    const passIds = products
      .filter(({ stripeProductTypeId }) => stripeProductTypeId === ProductType.Pass)
      .map(({ stripeProductId }) => stripeProductId)
      .filter((id) => stripeProductIds.includes(id));
    return passIds.length ? this.paymentUtils.findMembersWithProduct(people, passIds) : new Set();
  }
}
