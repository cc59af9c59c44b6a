import { inject, Service, signal } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import type { ParamTarget } from '@app/home/data/open-chat.service';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { InvoiceOptionsService } from '@app/payments/invoices/data/invoice-options.service';
import { invoicedMemberIds } from '@app/payments/invoices/data/membership-rows';
import { PayerInvoicesService } from '@app/payments/invoices/data/payer-invoices.service';
import { PaymentUtilsService } from '@app/payments/invoices/data/payment-utils.service';
import { productsForEvent } from '@app/payments/invoices/data/product-choice';
import { QuickLinksService } from '@app/payments/invoices/data/quick-links.service';
import { chooseProduct, donationFine } from '@app/payments/invoices/invoices.screens';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { type MatchFees, MatchFeesService } from '@app/payments/products/data/match-fees.service';
import { addParentSections, isProductForTeams } from '@app/payments/products/data/offered-products';
import { productEditor, type ProductInput, seasonEditor } from '@app/payments/products/products.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { MoneyService } from '@app/platform/data/money.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { chargedAmount, isOwed, isPaymentReceived, withoutPreviousPasses } from '@common/invoices';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture, EventType, EventUser } from '@common/wire/events';
import type { EventInvoiceSummary } from '@common/wire/payments/invoices';
import type { ClubSeason, Product } from '@common/wire/payments/products';
import { NavController } from '@ionic/angular/nav-controller';
import { BehaviorSubject, type Observable, skip } from 'rxjs';
import { assignMatchFees } from '../events.screens';
import { EventFixtureService } from './event-fixture.service';
import { EventRightsService } from './event-rights.service';
import { productSentence } from './product-sentence';

/** Tells the tickets of an event to load again, to go back to the choice, or to book the given product. */
export type TicketSignal = number | { home: true } | { setProduct: Product };

/** The ids of the products that a person has ticked in an alert. Ionic returns undefined if nothing was ticked. */
type SelectedIds = number | number[] | undefined;

/** The height of a list of tickets until it has been measured. */
const DEFAULT_TICKETS_HEIGHT = 130;

/** What events cost: match fees, tickets, passes and fines. Also charges people for them. */
@Service()
export class EventFeesService {
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly clubProducts = inject(ClubProductsService);
  private readonly matchFees = inject(MatchFeesService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly payerInvoices = inject(PayerInvoicesService);
  private readonly events = inject(EventFixtureService);
  private readonly eventRights = inject(EventRightsService);
  private readonly invoiceOptions = inject(InvoiceOptionsService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);
  private readonly toasts = inject(ToastService);
  private readonly account = inject(UserAccountService);
  private readonly money = inject(MoneyService);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly quickLinks = inject(QuickLinksService);
  private readonly rights = inject(RightsService).rights;

  /** All products that were loaded so far, for any event. Undefined until then. */
  readonly products = signal<Product[] | undefined>(undefined);
  readonly currentSeason = signal<ClubSeason | undefined>(undefined);
  readonly allClubSeasons = signal<ClubSeason[]>([]);
  private hasExplainedCharging = false;

  private readonly ticketHeights = new Map<number, BehaviorSubject<number>>();
  private readonly ticketSignals = new Map<number, BehaviorSubject<TicketSignal>>();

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
    const ofEverySeason = !!productIds;
    const loadedProducts = productIds?.length
      ? await this.loadProducts(productIds)
      : await this.loadSeasonProducts(includeDeleted, ofEverySeason);
    if (!loadedProducts || !loadedProducts.length) return false;

    this.addToProducts(loadedProducts);
    return loadedProducts;
  }

  private async loadProducts(ids: number[]): Promise<Product[] | false> {
    const [products] = await Promise.all([this.clubProducts.getStripeProduct(ids), this.loadSeasons()]);
    return products;
  }

  /** Loads the products of this season or of every season, with their types. */
  private async loadSeasonProducts(
    includeDeleted: boolean,
    ofEverySeason: boolean,
  ): Promise<Product[] | undefined> {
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
    return this.quickLinks.noAccess(this.isAdministrator ? administratorLink : 'product-manager', title);
  }

  /** Adds the chosen products that were created only while the person was choosing. */
  private async withNewProducts(products: Product[], chosenIds: number[]): Promise<Product[]> {
    const knownIds = new Set(products.map(({ stripeProductId }) => stripeProductId));
    const newIds = chosenIds.filter((id) => !knownIds.has(id));
    if (!newIds.length) return products;

    const newProducts = await this.clubProducts.getStripeProduct(newIds);
    return [...products, ...(newProducts || [])];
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
        ...(this.isAdministrator ? [createButton] : []),
        { text: 'events.detail.eventRole.save', role: 'save' },
      ],
    });
  }

  /** Says that there is no product to choose. Administrators can create one. */
  private async explainMissingProducts(eventType: EventType): Promise<undefined> {
    const suffix = eventType === 'Fixture' ? 'MatchFee' : '';
    const header = `events.editEvent.noProducts${suffix}`;
    if (!this.isAdministrator) {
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
   * Shows the match fees of an event. If they weren't charged yet, or not to the given member, opens the page to charge
   * them.
   */
  async setUpMatchFees(eventFixtureId: number, memberId?: number, event?: EventFixture): Promise<void> {
    const fees = await this.matchFees.checkHasMatchFees();
    if (!fees) return;

    const summaries = await this.invoices.getEventInvoiceSummary(eventFixtureId);
    // Without the invoices, people who were already charged might be charged again.
    if (!summaries) return;

    const [summary] = summaries;
    const isCharged = !!summary && hasFees(summary) && (!memberId || hasMatchFeeOf(summary, memberId));
    if (isCharged) {
      await this.reviewFees(eventFixtureId, event?.contactLabelIds[0]);
      return;
    }
    const people = memberId ? [memberId] : undefined;
    const productId = event?.stripeProductIds?.[0];
    await this.openChargePage(eventFixtureId, { people, productId, fees });
  }

  /** Follows a link in a text, such as to an event or its match fees. */
  async navToParam(target: ParamTarget): Promise<void> {
    if (target.event) {
      await this.navigation.navigateForward(`/app/events/open${this.routeSuffix}/${target.event}`);
      return;
    }
    if (target.reviewFees) {
      await this.reviewFees(target.reviewFees, target.cLId);
      return;
    }
    const eventToCharge = target.matchFee ?? target.tickets;
    if (eventToCharge) {
      const people = target.uaId ? [target.uaId] : undefined;
      await this.openChargePage(eventToCharge, { people, productId: target.spId });
    }
  }

  /** After a cancellation, reminds the manager of the money that was paid for the event. */
  async showPaymentsAfterCancellation(event: EventFixture): Promise<void> {
    const message = await this.paymentsSentence([event]);
    if (!message) return;

    const showsPayments = await this.alerts.confirm(
      'events.editEvent.paid',
      message,
      'events.editEvent.showPaid',
    );
    if (showsPayments) {
      await this.reviewFees(event.eventFixtureId, event.contactLabelIds[0]);
    }
  }

  /**
   * A sentence that says how much was paid for these events, for somebody who cancels or deletes them. Empty if nothing
   * was paid, and false if the invoices couldn't be loaded.
   */
  async paymentsSentence(events: readonly EventFixture[]): Promise<string | false> {
    const eventsWithFees = events.filter(
      ({ stripeProductIds, feesConfirmed = -1 }) => stripeProductIds?.length || feesConfirmed > 0,
    );
    const answers = await Promise.all(
      eventsWithFees.map(({ eventFixtureId }) => this.invoices.getEventInvoiceSummary(eventFixtureId, true)),
    );
    if (answers.includes(false)) return false;

    const summaries = answers.flatMap((answer) => answer || []);
    const payments = summaries.flatMap(({ paidInvoices }) => paidInvoices).filter(isPaymentReceived);
    if (!payments.length) return '';

    const total = sumAmounts(payments.map(chargedAmount));
    const amount = this.money.format(total, this.clubs.getCurrentClub().currency);
    return this.language.text('events.editEvent.paidText', { count: payments.length, amount });
  }

  /** Opens the page that shows who was charged for an event, and who has paid. */
  async reviewFees(eventFixtureId: number, contactLabelId = -1): Promise<void> {
    const event =
      this.events.findEvent(eventFixtureId) ?? (await this.events.getEventFixture(eventFixtureId));
    const pathNames = { Fixture: 'matchFee', Training: 'training', Social: 'social' } as const;
    const pathName = pathNames[event ? event.eventType : 'Fixture'];
    // On a wide screen, a list of all events of this type is shown beside the page.
    const wideScreenPath = this.resolution.isMobileResolution ? '' : 'md/';
    await this.navigation.navigateForward(
      `/app/teamPayments/${wideScreenPath}${pathName}/${contactLabelId}/review/${eventFixtureId}`,
    );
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

  /**
   * Opens the page on which people are charged for an event, with the price that most of them pay. If the club's prices
   * are already loaded, pass them as `fees`.
   */
  async openChargePage(
    eventFixtureId: number,
    {
      people = [],
      productId,
      fees,
    }: { people?: number[]; productId?: number; fees?: Pick<MatchFees, 'season' | 'products'> } = {},
  ): Promise<void> {
    const event =
      this.events.findEvent(eventFixtureId) ?? (await this.events.getEventFixture(eventFixtureId));
    const season = fees?.season ?? (await this.clubProducts.getCurrentClubSeason());
    const seasonProducts = fees?.products ?? (await this.clubProducts.getCurrentClubSeasonProducts());
    if (!event || !season || !seasonProducts) return;

    const possibleProducts = await this.chooseProductsToCharge(event, seasonProducts, productId);
    if (possibleProducts === false) return;
    if (!possibleProducts) return this.toasts.presentToast('events.assignMatchFees.noneChosen');
    if (!possibleProducts.length) return this.explainMissingPrice(event);

    const { clubSeasonId } = season;
    const inputs = { eventFixtureId, clubSeasonId, possibleProducts, targetUserAccountIds: people };
    await this.modals.open(assignMatchFees, inputs, sidePanel);
  }

  /**
   * The products for which people can be charged, with the usual one first. If the event sells nothing yet, the manager
   * chooses. Returns undefined if no ticket was chosen, and false if the manager cancelled or the products couldn't be
   * loaded.
   */
  private async chooseProductsToCharge(
    event: EventFixture,
    seasonProducts: Product[],
    productId: number | undefined,
  ): Promise<Product[] | false | undefined> {
    const productIds = productId ? [productId] : (event.stripeProductIds ?? []);
    const loadedProducts = productIds.length ? await this.clubProducts.getStripeProduct(productIds) : [];
    // The event's own price couldn't be loaded, so don't offer another one in its place.
    if (!loadedProducts) return false;

    const eventProducts = withoutPreviousPasses(loadedProducts);
    if (event.eventType === 'Fixture') {
      return eventProducts.length ? eventProducts.slice(0, 1) : this.chooseMatchFee(event, seasonProducts);
    }
    if (!productIds.length) return this.chooseTickets(event);
    return eventProducts.length > 1 ? this.askForUsualProduct(eventProducts) : eventProducts;
  }

  /** The match fee for the event's team. If there are several, the manager chooses. */
  private async chooseMatchFee(
    event: EventFixture,
    seasonProducts: Product[],
  ): Promise<Product[] | false | undefined> {
    const labels = this.labels.getSeasonContactLabelsById(0);
    const matchFees = productsForEvent(seasonProducts, ProductType.MatchFee, event, labels);
    if (matchFees.length < 2) return matchFees;

    const chosen = await this.openChooseProduct(ProductType.MatchFee, event);
    if (!chosen) return false;
    // The chosen product may have been created only now, so load it.
    const { stripeProductIds } = chosen;
    return stripeProductIds.length ? this.clubProducts.getStripeProduct(stripeProductIds) : undefined;
  }

  private async chooseTickets(event: EventFixture): Promise<Product[] | false | undefined> {
    const chosen = await this.openChooseProduct(ProductType.Ticket, event);
    const productIds = chosen?.stripeProductIds ?? [];
    if (!productIds.length) return undefined;

    const tickets = await this.clubProducts.getStripeProduct(productIds);
    const hasSeveral = tickets && tickets.length > 1;
    return hasSeveral ? this.askForUsualProduct(tickets) : tickets;
  }

  private async explainMissingPrice({ stripeProductIds }: EventFixture): Promise<void> {
    const isPriceUnavailable = !!stripeProductIds?.length;
    if (isPriceUnavailable) {
      void this.alerts.showMessage(
        'events.assignMatchFees.productsError',
        'events.assignMatchFees.productsErrorMessage',
      );
    } else {
      await this.toasts.presentToast('events.assignMatchFees.noProduct');
    }
  }

  /** Explains how to charge people, once while the app runs. */
  async explainCharging({ eventType }: EventFixture): Promise<void> {
    if (this.hasExplainedCharging) return;
    this.hasExplainedCharging = true;
    void this.alerts.showMessage(
      `events.assignMatchFees.heading.${eventType}`,
      `events.assignMatchFees.howToMessage.${eventType}`,
      'events.assignMatchFees.ok',
    );
  }

  /** Fines a member, or one of `memberList`. Only the fines for the event's teams are offered. */
  async assignFine(eventUser?: Contact, event?: EventFixture, memberList?: Contact[]): Promise<void> {
    const seasonProducts = await this.clubProducts.getCurrentClubSeasonProducts();
    // The products couldn't be loaded, and the person was told. So don't say that there are none.
    if (!seasonProducts) return;

    const products = await this.loadFines(event);
    if (!products.length) {
      await this.explainMissingFines();
      return;
    }
    const singleMember = eventUser ? [eventUser] : [];
    const people = event ? (memberList ?? singleMember) : [];
    // People from other teams can only be charged the club's price.
    const guests = new Set(
      people
        .filter((member) => !this.eventRights.canChargeAnyAmount(member))
        .map(({ userAccountId }) => userAccountId),
    );
    await this.modals.open(donationFine, { products, eventUser, memberList, event, guests }, sidePanel);
  }

  private async loadFines(event: EventFixture | undefined): Promise<Product[]> {
    const teams =
      event && addParentSections(event.contactLabelIds, this.labels.getSeasonContactLabelsById(0));
    const products = (await this.initProducts()) || [];
    return products.filter(
      (product) => product.productType?.key === 'fine' && (!teams || isProductForTeams(product, teams)),
    );
  }

  /** Says that the club has no fines. Administrators can create one, and others can write to an administrator. */
  private async explainMissingFines(): Promise<void> {
    const [message, button] = this.isAdministrator
      ? ['events.fines.create', 'events.fines.createNow']
      : ['events.fines.contact', 'events.fines.contactNow'];
    const isConfirmed = await this.alerts.confirm('events.fines.none', message, button);
    if (!isConfirmed) return;

    if (this.isAdministrator) {
      await this.createProduct('fine');
    } else {
      await this.navigation.navigateForward('/app/contacts/contactAdmins');
    }
  }

  /** Reduces what a member owes for this event, or else another of their unpaid invoices. */
  async assignCreditNote(member: Contact, { eventFixtureId }: EventFixture): Promise<void> {
    const invoices = await this.payerInvoices.getPaymentsDue(member.userAccountId);
    if (!invoices) return;

    const owedInvoices = invoices.filter(
      (invoice) => isOwed(invoice) && invoicedMemberIds(invoice).has(member.userAccountId),
    );
    const invoiceOfEvent = owedInvoices.find((invoice) => invoice.eventFixtureId === eventFixtureId);
    const invoiceToReduce = invoiceOfEvent ?? owedInvoices[0];
    if (invoiceToReduce) {
      await this.invoiceOptions.applyCreditNote(invoiceToReduce, this.account.getCurrentUser());
    } else {
      const message = this.language.text('events.detail.owesNothing', { name: member.firstName });
      void this.toasts.presentToast(message);
    }
  }

  hasMatchFees(): Promise<boolean> {
    return this.matchFees.hasMatchFees();
  }

  /** Updates what is known about an invited person, for example that they have paid. */
  setEventStatus(eventFixtureId: number, eventUser: EventUser): Promise<void> {
    return this.events.updateEventUser(eventFixtureId, eventUser);
  }

  /** The height of an event's tickets, in pixels. */
  getTicketHeight(eventFixtureId: number): Observable<number> {
    return subjectForEvent(this.ticketHeights, eventFixtureId, DEFAULT_TICKETS_HEIGHT);
  }

  setTicketHeight(eventFixtureId: number, height: number): void {
    subjectForEvent(this.ticketHeights, eventFixtureId, DEFAULT_TICKETS_HEIGHT).next(height);
  }

  /** Emits what the event's tickets should do next. Signals from before the subscription are left out. */
  getTicketReloader(eventFixtureId: number): Observable<TicketSignal> {
    return subjectForEvent<TicketSignal>(this.ticketSignals, eventFixtureId, 0).pipe(skip(1));
  }

  setTicketReload(eventFixtureId: number, signal: TicketSignal): void {
    subjectForEvent<TicketSignal>(this.ticketSignals, eventFixtureId, 0).next(signal);
  }

  private get isAdministrator(): boolean {
    return this.rights().clubAdmin;
  }

  private get routeSuffix(): string {
    return this.resolution.isMobileResolution ? '' : '-md';
  }

  /** Asks which product most people pay, and puts it first. */
  private async askForUsualProduct(products: Product[]): Promise<Product[] | undefined> {
    const usualProduct = await this.alerts.choose(
      'events.assignMatchFees.usual',
      'events.assignMatchFees.usualExplain',
      products.map((product) => ({ label: product.title, value: product })),
    );
    if (!usualProduct) return undefined;
    return [usualProduct, ...products.filter((product) => product !== usualProduct)];
  }

  private async loadSeasons(): Promise<void> {
    const [allSeasons, currentSeason] = await Promise.all([
      this.clubProducts.getAllClubSeasons(),
      this.clubProducts.getCurrentClubSeason(),
    ]);
    this.allClubSeasons.set(allSeasons || []);
    this.currentSeason.set(currentSeason || undefined);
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
}

const withoutDuplicates = (products: Product[]) => [
  ...new Map(products.map((product) => [product.stripeProductId, product])).values(),
];

/** Whether people were charged for an event. Fines don't count. */
function hasFees(summary: EventInvoiceSummary): boolean {
  const { owingUserAccountIds, paidUserAccountIds, totalFinesInvoiced, totalInvoiced } = summary;
  const hasInvoices = owingUserAccountIds.length + paidUserAccountIds.length > 0;
  return hasInvoices && totalFinesInvoiced !== totalInvoiced;
}

const hasMatchFeeOf = ({ owingInvoices, paidInvoices }: EventInvoiceSummary, memberId: number): boolean =>
  [...owingInvoices, ...paidInvoices].some(
    ({ userAccountId, invoiceProducts }) =>
      userAccountId === memberId && invoiceProducts[0]?.stripeProductTypeId === ProductType.MatchFee,
  );

/** The event's subject in the map. If there is none yet, it is created with the initial value. */
function subjectForEvent<Value>(
  subjects: Map<number, BehaviorSubject<Value>>,
  eventFixtureId: number,
  initialValue: Value,
): BehaviorSubject<Value> {
  const subject = subjects.get(eventFixtureId) ?? new BehaviorSubject(initialValue);
  subjects.set(eventFixtureId, subject);
  return subject;
}
