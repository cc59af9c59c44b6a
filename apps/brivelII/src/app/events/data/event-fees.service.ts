import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import type { ParamTarget } from '@app/home/data/open-chat.service';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { InvoiceOptionsService } from '@app/payments/invoices/data/invoice-options.service';
import { invoicedMemberIds } from '@app/payments/invoices/data/membership-rows';
import { PayerInvoicesService } from '@app/payments/invoices/data/payer-invoices.service';
import { productsForEvent } from '@app/payments/invoices/data/product-choice';
import { donationFine } from '@app/payments/invoices/invoices.screens';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { type MatchFees, MatchFeesService } from '@app/payments/products/data/match-fees.service';
import { addParentSections, isProductForTeams } from '@app/payments/products/data/offered-products';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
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
import type { EventFixture, EventUser } from '@common/wire/events';
import type { EventInvoiceSummary } from '@common/wire/payments/invoices';
import type { Product } from '@common/wire/payments/products';
import { NavController } from '@ionic/angular/nav-controller';
import { assignMatchFees } from '../events.screens';
import { EventFixtureService } from './event-fixture.service';
import { EventProductsService } from './event-products.service';
import { EventRightsService } from './event-rights.service';

/** Charges people for events, and shows who has paid. */
@Service()
export class EventFeesService {
  private readonly eventProducts = inject(EventProductsService);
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
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);
  private readonly toasts = inject(ToastService);
  private readonly account = inject(UserAccountService);
  private readonly money = inject(MoneyService);
  private readonly rights = inject(RightsService).rights;

  private hasExplainedCharging = false;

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
      eventsWithFees.map(({ eventFixtureId }) => this.invoices.getLatestEventInvoiceSummary(eventFixtureId)),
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

    const chosen = await this.eventProducts.openChooseProduct(ProductType.MatchFee, event);
    if (!chosen) return false;
    // The chosen product may have been created only now, so load it.
    const { stripeProductIds } = chosen;
    return stripeProductIds.length ? this.clubProducts.getStripeProduct(stripeProductIds) : undefined;
  }

  private async chooseTickets(event: EventFixture): Promise<Product[] | false | undefined> {
    const chosen = await this.eventProducts.openChooseProduct(ProductType.Ticket, event);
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
    const products = (await this.eventProducts.initProducts()) || [];
    return products.filter(
      (product) => product.productType?.key === 'fine' && (!teams || isProductForTeams(product, teams)),
    );
  }

  /** Says that the club has no fines. Administrators can create one, and others can write to an administrator. */
  private async explainMissingFines(): Promise<void> {
    const [message, button] = this.rights().clubAdmin
      ? ['events.fines.create', 'events.fines.createNow']
      : ['events.fines.contact', 'events.fines.contactNow'];
    const isConfirmed = await this.alerts.confirm('events.fines.none', message, button);
    if (!isConfirmed) return;

    if (this.rights().clubAdmin) {
      await this.eventProducts.createProduct('fine');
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
}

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
