import { inject, Injectable, signal } from '@angular/core';
import type { ParamTarget } from '@app/chats/data/open-chat.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { InvoiceOptionsService } from '@app/payments/invoices/data/invoice-options.service';
import { invoicedMemberIds } from '@app/payments/invoices/data/membership-rows';
import { PaymentUtilsService } from '@app/payments/invoices/data/payment-utils.service';
import { productsForEvent } from '@app/payments/invoices/data/product-choice';
import { QuickLinksService } from '@app/payments/invoices/data/quick-links.service';
import { chooseProduct, donationFine } from '@app/payments/invoices/invoices.screens';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { type MatchFees, MatchFeesService } from '@app/payments/products/data/match-fees.service';
import { isFor, withLabelsAbove } from '@app/payments/products/data/offered-products';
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
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason, Product } from '@common/wire/payments/products';
import { NavController } from '@ionic/angular/nav-controller';
import { BehaviorSubject, type Observable, skip } from 'rxjs';
import { assignMatchFees } from '../events.screens';
import { EventFixtureService } from './event-fixture.service';
import { EventRightsService } from './event-rights.service';
import { productSentence } from './product-sentence';

/** Tells the tickets of an event to load again, to go back to the choice, or to book the given product. */
export type TicketSignal = number | { home: true } | { setProduct: Product };

/** Ionic returns undefined for an alert in which nothing was ticked. */
type SelectedIds = number | number[] | undefined;

/** The height of a list of tickets until it has been measured. */
const DEFAULT_TICKETS_HEIGHT = 130;

/** What events cost: match fees, tickets, passes and fines. Also charges people for them. */
@Injectable({ providedIn: 'root' })
export class EventFeesService {
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly cps = inject(ClubProductsService);
  private readonly matchFees = inject(MatchFeesService);
  private readonly invoices = inject(ClubInvoicesService);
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
   * Loads the given products. Without `productIds` it loads those of this season, and with an empty list those of every
   * season. Returns false if there are none.
   */
  async initProducts(includeDeleted = false, productIds?: number[]): Promise<Product[] | false> {
    const found = productIds?.length
      ? await this.loadProducts(productIds)
      : await this.loadSeasonProducts(includeDeleted, !!productIds);
    if (!found || !found.length) return false;
    this.products.update((known = []) => withoutDuplicates([...known, ...found]));
    return found;
  }

  /** Describes what an event sells, such as "Adult Ticket - £5.00, £3.00". The products have to be loaded before. */
  calcProductSentence(event: EventFixture, withPrices = false): string {
    const products = this.products();
    if (!products) return '';
    return productSentence(event, products, {
      seasons: this.allClubSeasons(),
      currentSeason: this.currentSeason(),
      price: withPrices ? (amount, currency) => this.money.format(amount, currency) : undefined,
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
    wasJustMade = false,
  ): Promise<{ stripeProductIds: number[] } | undefined> {
    const isMatch = event.eventType === 'Fixture';
    const kinds: number[] = isMatch ? [ProductType.MatchFee] : [ProductType.Ticket, ProductType.Pass];
    const linked = event.stripeProductIds ?? [];
    const [own, current] = await this.loader.withLoader(() =>
      Promise.all([
        linked.length ? this.cps.getStripeProduct(linked) : [],
        this.cps.getCurrentClubSeasonProducts(),
        this.loadSeasons(),
      ]),
    );
    // The products couldn't be loaded, which the person was told. That doesn't mean that there are none.
    if (!own || !current) return undefined;

    const products = withoutDuplicates([...own, ...current]).filter(({ stripeProductTypeId }) =>
      kinds.includes(stripeProductTypeId),
    );
    if (!products.length) {
      const title = isMatch ? 'events.products.matchFee' : 'events.products.ticket';
      const admin = isMatch ? 'match-fee-admin' : 'ticket-admin';
      const isMade = await this.quickLinks.noAccess(this.isAdministrator ? admin : 'product-manager', title);
      return isMade ? this.openChooseProduct(productTypeId, event, true) : undefined;
    }

    const [only] = wasJustMade && products.length === 1 ? products : [];
    const chosen = only
      ? { selectedProductIds: [only.stripeProductId] }
      : await this.modals.open(chooseProduct, { products, productTypeId, event }, sidePanel);
    if (!chosen) return undefined;

    const stripeProductIds = chosen.selectedProductIds;
    // Some of the chosen products may have been created only now.
    const made = stripeProductIds.filter(
      (id) => !products.some(({ stripeProductId }) => stripeProductId === id),
    );
    if (made.length) {
      products.push(...((await this.cps.getStripeProduct(made)) || []));
    }
    this.products.update((known = []) => withoutDuplicates([...known, ...products]));
    if (!isMatch) {
      await this.warnOfLatePayment(products, stripeProductIds);
    }
    return { stripeProductIds };
  }

  /** Lets a manager choose in an alert, among the products that are already loaded. */
  async selectProduct(
    chosen: number[],
    eventType: EventType,
  ): Promise<{ stripeProductIds: number[] } | undefined> {
    const isMatch = eventType === 'Fixture';
    const kind = isMatch ? 'matchfee' : 'ticket';
    const offered = (this.products() ?? []).filter(({ productType }) => productType?.key === kind);
    if (!offered.length) return this.explainMissingProducts(eventType);

    const alert = await this.alerts.create({
      backdropDismiss: false,
      header: 'events.editEvent.chooseProduct',
      message: `events.editEvent.choose${isMatch ? 'MatchFee' : 'Product'}Message`,
      inputs: offered.map(({ stripeProductId, title }, at) => ({
        type: isMatch ? 'radio' : 'checkbox',
        name: `prodTicket${at}`,
        label: title,
        value: stripeProductId,
        checked: chosen.includes(stripeProductId),
      })),
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        ...(this.isAdministrator ? [{ text: 'events.editEvent.createNewProduct', role: 'create' }] : []),
        { text: 'events.detail.eventRole.save', role: 'save' },
      ],
    });
    await alert.present();
    const { role, data } = await alert.onDidDismiss<{ values?: SelectedIds }>();
    if (role === 'create') {
      await this.newProduct(eventType);
    }
    if (role !== 'save') return undefined;

    const stripeProductIds = [data?.values ?? []].flat();
    if (!isMatch) {
      await this.warnOfLatePayment(offered, stripeProductIds);
    }
    return { stripeProductIds };
  }

  /** Says that there is no product to choose. Administrators can create one. */
  private async explainMissingProducts(eventType: EventType): Promise<undefined> {
    const suffix = eventType === 'Fixture' ? 'MatchFee' : '';
    const header = `events.editEvent.noProducts${suffix}`;
    const message = `events.editEvent.noProductsSetup${this.isAdministrator ? 'CreateOne' : ''}${suffix}`;
    if (!this.isAdministrator) return void (await this.alerts.showMessage(header, message));
    if (await this.alerts.confirm(header, message, 'events.editEvent.createNow')) {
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
    const known = this.currentSeason() ?? (await this.cps.getCurrentClubSeason());
    const season = known === null ? await this.createFirstSeason() : known;
    if (!season) return;
    this.currentSeason.set(season);
    await this.createProduct(eventType && (eventType === 'Fixture' ? 'matchFee' : 'ticket'));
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
    const hasFees =
      !!summary &&
      summary.owingUserAccountIds.length + summary.paidUserAccountIds.length > 0 &&
      summary.totalFinesInvoiced !== summary.totalInvoiced;
    const isAsked = ({ userAccountId, invoiceProducts }: Invoice) =>
      userAccountId === memberId && invoiceProducts[0]?.stripeProductTypeId === ProductType.MatchFee;
    const invoices = summary ? [...summary.owingInvoices, ...summary.paidInvoices] : [];
    if (!hasFees || (memberId && !invoices.some(isAsked))) {
      const [productId] = event?.stripeProductIds ?? [];
      return this.openChargePage(eventFixtureId, {
        people: memberId ? [memberId] : undefined,
        productId,
        fees,
      });
    }
    return this.reviewFees(eventFixtureId, event?.contactLabelIds[0]);
  }

  /** Follows a link in a text, such as to an event or its match fees. */
  async navToParam({ event, matchFee, tickets, reviewFees, cLId, uaId, spId }: ParamTarget): Promise<void> {
    if (event) {
      await this.navigation.navigateForward(`/app/events/open${this.routeSuffix}/${event}`);
    } else if (reviewFees) {
      await this.reviewFees(reviewFees, cLId);
    } else if (matchFee || tickets) {
      const people = uaId ? [uaId] : undefined;
      await this.openChargePage(matchFee ?? tickets ?? 0, { people, productId: spId });
    }
  }

  /** After a cancellation, reminds the manager of the money that was paid for the event. */
  async showPaymentsAfterCancellation(event: EventFixture): Promise<void> {
    const message = await this.paymentsSentence([event]);
    if (!message) return;
    if (await this.alerts.confirm('events.editEvent.paid', message, 'events.editEvent.showPaid')) {
      await this.reviewFees(event.eventFixtureId, event.contactLabelIds[0]);
    }
  }

  /**
   * A sentence that says how much was paid for these events, for somebody who cancels or deletes them. Empty if nothing
   * was paid, and false if the server doesn't say.
   */
  async paymentsSentence(events: readonly EventFixture[]): Promise<string | false> {
    const summaries = await Promise.all(
      events
        .filter(({ stripeProductIds, feesConfirmed = -1 }) => stripeProductIds?.length || feesConfirmed > 0)
        .map(({ eventFixtureId }) => this.invoices.getEventInvoiceSummary(eventFixtureId, true)),
    );
    if (summaries.includes(false)) return false;

    const known = summaries.flatMap((summary) => summary || []);
    const received = known.flatMap(({ paidInvoices }) => paidInvoices).filter(isPaymentReceived);
    if (!received.length) return '';

    const amount = this.money.format(
      sumAmounts(received.map(chargedAmount)),
      this.clubs.getCurrentClub().currency,
    );
    return this.language.text('events.editEvent.paidText', { count: received.length, amount });
  }

  /** Opens the page that shows who was charged for an event, and who has paid. */
  async reviewFees(eventFixtureId: number, contactLabelId = -1): Promise<void> {
    const event =
      this.events.findEvent(eventFixtureId) ?? (await this.events.getEventFixture(eventFixtureId));
    // On a wide screen, a list of all events of this type is shown beside it.
    const kinds = { Fixture: 'matchFee', Training: 'training', Social: 'social' } as const;
    const kind = kinds[(event && event.eventType) || 'Fixture'];
    const pane = this.resolution.isMobileResolution ? '' : 'md/';
    await this.navigation.navigateForward(
      `/app/teamPayments/${pane}${kind}/${contactLabelId}/review/${eventFixtureId}`,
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

    const passes = products.filter(
      ({ stripeProductId, stripeProductTypeId }) =>
        stripeProductTypeId === ProductType.Pass && stripeProductIds.includes(stripeProductId),
    );
    const ids = passes.map(({ stripeProductId }) => stripeProductId);
    return ids.length ? this.paymentUtils.findMembersWithProduct(people, ids) : new Set();
  }

  /**
   * Opens the page on which people are charged for an event, with the price that most of them pay. If the club's prices
   * are already loaded, pass them as `fees`.
   */
  async openChargePage(
    eventFixtureId: number,
    {
      people,
      productId,
      fees,
    }: { people?: number[]; productId?: number; fees?: Pick<MatchFees, 'season' | 'products'> } = {},
  ): Promise<void> {
    const event =
      this.events.findEvent(eventFixtureId) ?? (await this.events.getEventFixture(eventFixtureId));
    const season = fees?.season ?? (await this.cps.getCurrentClubSeason());
    const products = fees?.products ?? (await this.cps.getCurrentClubSeasonProducts());
    if (!event || !season || !products) return;

    const possibleProducts = await this.chooseProductsToCharge(event, products, productId);
    if (possibleProducts === false) return;
    if (!possibleProducts) return this.toasts.presentToast('events.assignMatchFees.noneChosen');
    if (!possibleProducts.length && event.stripeProductIds?.length) {
      const text = 'events.assignMatchFees';
      return void this.alerts.showMessage(`${text}.productsError`, `${text}.productsErrorMessage`);
    }
    if (!possibleProducts.length) return this.toasts.presentToast('events.assignMatchFees.noProduct');
    await this.modals.open(
      assignMatchFees,
      {
        eventFixtureId,
        clubSeasonId: season.clubSeasonId,
        possibleProducts,
        targetUserAccountIds: people ?? [],
      },
      sidePanel,
    );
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
    // The products couldn't be loaded, which the person was told. That doesn't mean that there are none.
    if (!(await this.cps.getCurrentClubSeasonProducts())) return;

    const teams = event && withLabelsAbove(event.contactLabelIds, this.labels.getSeasonContactLabelsById(0));
    const products = ((await this.initProducts()) || []).filter(
      (product) => product.productType?.key === 'fine' && (!teams || isFor(product, teams)),
    );
    if (products.length) {
      const people = event ? (memberList ?? [eventUser ?? []].flat()) : [];
      const guests = new Set(
        people
          .filter((member) => !this.eventRights.canChargeAnyAmount(member))
          .map(({ userAccountId }) => userAccountId),
      );
      await this.modals.open(donationFine, { products, eventUser, memberList, event, guests }, sidePanel);
      return;
    }

    const [message, yes] = this.isAdministrator ? ['create', 'createNow'] : ['contact', 'contactNow'];
    if (!(await this.alerts.confirm('events.fines.none', `events.fines.${message}`, `events.fines.${yes}`)))
      return;
    if (this.isAdministrator) {
      await this.createProduct('fine');
    } else {
      await this.navigation.navigateForward('/app/contacts/contactAdmins');
    }
  }

  /** Reduces what is owed for a member, if possible for this event. Other bills of the family stay as they are. */
  async assignCreditNote(member: Contact, { eventFixtureId }: EventFixture): Promise<void> {
    const invoices = await this.invoices.getPaymentsDue(member.userAccountId);
    if (!invoices) return;
    const owed = invoices.filter(
      (invoice) => isOwed(invoice) && invoicedMemberIds(invoice).has(member.userAccountId),
    );
    const due = owed.find((invoice) => invoice.eventFixtureId === eventFixtureId) ?? owed[0];
    if (due) {
      await this.invoiceOptions.applyCreditNote(due, this.account.getCurrentUser());
    } else {
      void this.toasts.presentToast(
        this.language.text('events.detail.owesNothing', { name: member.firstName }),
      );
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

  /** Emits only the signals that are sent from now on. */
  getTicketReloader(eventFixtureId: number): Observable<TicketSignal> {
    return subjectForEvent<TicketSignal>(this.ticketSignals, eventFixtureId, 0).pipe(skip(1));
  }

  setTicketReload(eventFixtureId: number, to: TicketSignal): void {
    subjectForEvent<TicketSignal>(this.ticketSignals, eventFixtureId, 0).next(to);
  }

  private get isAdministrator(): boolean {
    return this.rights().clubAdmin;
  }

  private get routeSuffix(): string {
    return this.resolution.isMobileResolution ? '' : '-md';
  }

  /**
   * The products for which people can be charged, with the usual one first. If the event sells nothing yet, the manager
   * chooses. Returns undefined if no ticket was chosen, and false if the manager cancelled or the products couldn't be
   * loaded.
   */
  private async chooseProductsToCharge(
    event: EventFixture,
    products: Product[],
    productId: number | undefined,
  ) {
    const ids = productId ? [productId] : (event.stripeProductIds ?? []);
    const isMatch = event.eventType === 'Fixture';
    const found = ids.length ? await this.cps.getStripeProduct(ids) : [];
    // The event's own price couldn't be loaded, so don't offer another one in its place.
    if (!found) return false;

    const linked = withoutPreviousPasses(found);
    if (!isMatch && linked.length > 1) return this.askForUsualProduct(linked);
    if (!isMatch && !ids.length) return this.chooseTickets(event);
    if (linked.length || !isMatch) return linked.slice(0, 1);

    const fees = productsForEvent(
      products,
      ProductType.MatchFee,
      event,
      this.labels.getSeasonContactLabelsById(0),
    );
    if (fees.length < 2) return fees;

    const chosen = await this.openChooseProduct(ProductType.MatchFee, event);
    if (!chosen) return false;

    // The chosen product may have been created only now, so load it.
    const { stripeProductIds } = chosen;
    return stripeProductIds.length ? this.cps.getStripeProduct(stripeProductIds) : undefined;
  }

  private async chooseTickets(event: EventFixture): Promise<Product[] | false | undefined> {
    const { stripeProductIds = [] } = (await this.openChooseProduct(ProductType.Ticket, event)) ?? {};
    if (!stripeProductIds.length) return undefined;
    const chosen = await this.cps.getStripeProduct(stripeProductIds);
    return chosen && chosen.length > 1 ? this.askForUsualProduct(chosen) : chosen;
  }

  /** Asks which product most people pay, and puts it first. */
  private async askForUsualProduct(products: Product[]): Promise<Product[] | undefined> {
    const list = products.map((value) => ({ label: value.title, value }));
    const usual = await this.alerts.choose(
      'events.assignMatchFees.usual',
      'events.assignMatchFees.usualExplain',
      list,
    );
    return usual ? [usual, ...products.filter((product) => product !== usual)] : undefined;
  }

  private async loadProducts(ids: number[]): Promise<Product[] | false> {
    const [products] = await Promise.all([this.cps.getStripeProduct(ids), this.loadSeasons()]);
    return products;
  }

  private async loadSeasonProducts(includeDeleted: boolean, ofAll: boolean): Promise<Product[] | undefined> {
    const [season, types] = await Promise.all([this.cps.getCurrentClubSeason(), this.cps.getProductTypes()]);
    if (!season) return undefined;

    this.currentSeason.set(season);
    const products = await this.cps.getProducts(ofAll ? -1 : season.clubSeasonId, includeDeleted);
    const typeOf = (id: number) =>
      (types || undefined)?.find(({ stripeProductTypeId }) => stripeProductTypeId === id);
    return (products || []).map((product) => ({
      ...product,
      productType: typeOf(product.stripeProductTypeId),
    }));
  }

  private async loadSeasons(): Promise<void> {
    const [all, current] = await Promise.all([this.cps.getAllClubSeasons(), this.cps.getCurrentClubSeason()]);
    this.allClubSeasons.set(all || []);
    this.currentSeason.set(current || undefined);
  }

  private async createFirstSeason(): Promise<ClubSeason | undefined> {
    const explained = await this.alerts.confirm(
      'manageClub.products.defineClubSeason',
      'manageClub.products.defineClubSeasonExplain',
      'Continue',
    );
    return explained ? this.modals.open(seasonEditor, {}, sidePanel) : undefined;
  }

  /** Warns the manager if a ticket can be paid later, because that doesn't work with limited places. */
  private async warnOfLatePayment(products: Product[], chosen: number[]): Promise<void> {
    const isDeferred = products.some(
      ({ stripeProductId, stripeProductTypeId, canDefer }) =>
        canDefer && stripeProductTypeId === ProductType.Ticket && chosen.includes(stripeProductId),
    );
    if (!isDeferred) return;
    await this.alerts.showMessage('events.products.deferred', 'events.products.deferredExplain');
  }
}

const withoutDuplicates = (products: Product[]) => [
  ...new Map(products.map((product) => [product.stripeProductId, product])).values(),
];

function subjectForEvent<Value>(
  subjects: Map<number, BehaviorSubject<Value>>,
  eventFixtureId: number,
  first: Value,
): BehaviorSubject<Value> {
  const subject = subjects.get(eventFixtureId) ?? new BehaviorSubject(first);
  subjects.set(eventFixtureId, subject);
  return subject;
}
