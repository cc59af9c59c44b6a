import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import {
  hasBankPayment,
  isOnSale,
  isPaid,
  isPayableInApp,
  receivingAccounts,
  type ReceivingAccounts,
} from '@common/invoices';
import { dependantIdsOf } from '@common/members';
import { ProductType } from '@common/product-type';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import type { Invoice, InvoiceProduct } from '@common/wire/payments/invoices';
import type { Price, Product, ProductPlace } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { BehaviorSubject, type Observable } from 'rxjs';
import { GoCardlessService } from '../../accounts/data/go-cardless.service';
import { StripeAccountService } from '../../accounts/data/stripe-account.service';
import { ClubProductsService } from '../../products/data/club-products.service';
import {
  findOfferedProducts,
  findProductsForBasket,
  getBuyerTeamIds,
  getTeamIds,
  hasProductCards,
  isInTeamAsParent,
  isProductForTeams,
} from '../../products/data/offered-products';
import { PayerInvoicesService } from './payer-invoices.service';
import {
  createPaymentsDueSummary,
  guestsOf,
  isEventInvoiceForOthers,
  type PaymentsDueSummary,
  type SettledFilter,
  shouldShowPayer,
} from './payments-due';
import { SettlementService } from './settlement.service';

export type PaymentMethod = 'card' | 'debit';
/** Whether the payment succeeded. With 'reload', the page also has to load its data again. */
export type PaymentResult = boolean | 'reload';

/** The person who buys something: either their teams, or their id and all labels of the club. */
type Buyer = { contactLabelIds: number[] } | { userAccountId: number; contactLabels: ContactLabel[] };

/** Loads the payments of members and the products that they can buy, and starts payments. */
@Service()
export class PaymentUtilsService {
  private readonly alerts = inject(AlertsService);
  private readonly products = inject(ClubProductsService);
  private readonly payerInvoices = inject(PayerInvoicesService);
  private readonly clubs = inject(ClubService);
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly labels = inject(ContactLabelService);
  private readonly settlement = inject(SettlementService);
  private readonly cardAccounts = inject(StripeAccountService);
  private readonly debits = inject(GoCardlessService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);
  /** The payments in progress, by the id of their invoice. */
  private readonly runningPayments = new Map<number, Promise<PaymentResult>>();
  private readonly paymentSuccess = new BehaviorSubject<PaymentResult | undefined>(undefined);

  /** Emits the result of the last payment, or undefined while one is in progress. */
  getPaymentSuccess(): Observable<PaymentResult | undefined> {
    return this.paymentSuccess;
  }

  setPaymentSuccess(result?: PaymentResult): void {
    this.paymentSuccess.next(result);
  }

  /**
   * Pays an invoice, and asks for the type of payment if there is a choice. If the same invoice is already being paid,
   * it returns the result of that payment. With `needsReload`, the page always has to load its data again.
   */
  payNow(invoice: Invoice, { needsReload = false } = {}): Promise<PaymentResult> {
    const { stripeInvoiceId } = invoice;
    const runningPayment = this.runningPayments.get(stripeInvoiceId);
    if (runningPayment) return runningPayment;

    const payment = this.pay(invoice, needsReload).finally(() =>
      this.runningPayments.delete(stripeInvoiceId),
    );
    this.runningPayments.set(stripeInvoiceId, payment);
    return payment;
  }

  private async pay(invoice: Invoice, needsReload: boolean): Promise<PaymentResult> {
    const method = isPaid(invoice) ? undefined : await this.choosePaymentMethod(invoice);
    return this.payInvoices(method, [invoice], { needsReload, userTeams: invoice.userTeams });
  }

  private async choosePaymentMethod(invoice: Invoice): Promise<PaymentMethod | undefined> {
    const accounts = receivingAccounts(invoice, this.clubs.getCurrentClub());
    const takesCards = !!accounts.stripeConnectedAccountId;
    const takesDebits = !!accounts.goCardlessAccountId;
    if (!takesCards && !takesDebits) {
      void this.toasts.presentToastWithOptions('payNow.noAccount');
    }
    return this.askForPaymentMethod({ card: takesCards, debit: takesDebits });
  }

  /**
   * Pays several invoices at once, and publishes the result. With `needsReload`, the page always has to load its data
   * again.
   */
  async payInvoices(
    method: PaymentMethod | undefined,
    invoices: Invoice[],
    options: { needsReload: boolean; userTeams?: Invoice['userTeams'] },
  ): Promise<PaymentResult> {
    this.setPaymentSuccess();
    let result: PaymentResult = false;
    try {
      result = await this.payUnpaidInvoices(method, invoices, options);
    } finally {
      // The result is published even after an error, because other parts of the app wait for it.
      this.setPaymentSuccess(result);
    }
    return result;
  }

  private async payUnpaidInvoices(
    method: PaymentMethod | undefined,
    invoices: Invoice[],
    { needsReload, userTeams }: { needsReload: boolean; userTeams?: Invoice['userTeams'] },
  ): Promise<PaymentResult> {
    const unpaidInvoices = invoices.filter((invoice) => !isPaid(invoice));
    // An order may be free, and then needs no payment.
    if (!unpaidInvoices.length) return needsReload ? 'reload' : true;
    if (!method) return false;

    const { userAccountId } = this.account.getCurrentUser();
    const outcome =
      method === 'card'
        ? await this.cardAccounts.checkCardsAndPay(unpaidInvoices, userAccountId, userTeams, needsReload)
        : await this.debits.checkMandateAndPay(unpaidInvoices, userAccountId, userTeams, needsReload);
    if (!outcome) return false;
    return outcome.needsReload ? 'reload' : true;
  }

  canBePaidInApp(item: ReceivingAccounts): boolean {
    return isPayableInApp(item, this.clubs.getCurrentClub());
  }

  /** Asks for confirmation if the member will have to pay the club directly. */
  async confirmOrder(product: ReceivingAccounts & Pick<Price, 'cost'>): Promise<boolean> {
    const isFree = !product.cost;
    if (isFree || this.canBePaidInApp(product)) return true;
    return this.alerts.confirm('payNow.direct', 'payNow.directText', 'payNow.order');
  }

  /**
   * Returns the payments due of one member, several members, or by default the user. Returns false if the request
   * fails. Use `force` after a payment.
   */
  async getPaymentsDue(
    payerIds: number | number[] = 0,
    { settled = 'shown' as SettledFilter, force = false } = {},
  ): Promise<PaymentsDueSummary | false> {
    const club = this.clubs.getCurrentClub();
    const [invoices, seasons] = await Promise.all([
      this.payerInvoices.getPaymentsDue(payerIds, force),
      this.products.getAllClubSeasons({ remembered: true }),
    ]);
    if (!invoices) return false;

    await this.settlement.loadAutoPayData(club, invoices);
    const invoicesWithGuests = await this.sortGuests(invoices);
    const invoicesWithPayers = this.sortDependents(invoicesWithGuests, payerIds);
    const rules = {
      isSettled: (invoice: Invoice) => this.settlement.isSettledOnline(invoice, club),
      isDeferred: (invoice: Invoice) => this.settlement.isDeferred(invoice, club),
      isAutoPayable: (invoice: Invoice) => this.settlement.isAutoPayable(invoice, club),
    };
    return createPaymentsDueSummary(invoicesWithPayers, seasons || [], rules, settled);
  }

  /** Adds the names of the people that an event's invoice is for, if it isn't only for the payer. */
  async sortGuests(invoices: Invoice[]): Promise<Invoice[]> {
    const items = invoices.filter(isEventInvoiceForOthers).flatMap((invoice) => invoice.stripeInvoiceItems);
    const memberIds = new Set(items.map((item) => item.userAccountId).filter((id) => id > 0));
    const members = await Promise.all([...memberIds].map((id) => this.findContact(id)));
    const findMember = (id: number) => members.find((member) => member?.userAccountId === id);
    return invoices.map((invoice) =>
      isEventInvoiceForOthers(invoice)
        ? { ...invoice, guestsPaidFor: guestsOf(invoice, findMember) }
        : invoice,
    );
  }

  /** Adds the payer to each invoice if the list may be for a whole family. */
  sortDependents(invoices: Invoice[], payerIds: number | number[]): Invoice[] {
    const { addressBookId } = this.clubs.getCurrentClub();
    return invoices.map((invoice) => {
      const payer = this.addressBook.getContactSync(invoice.userAccountId);
      if (!payer || invoice.guestsPaidFor) return invoice;

      const isPayerShown = shouldShowPayer(payer, payerIds, addressBookId);
      return isPayerShown ? { ...invoice, showRelative: { contact: payer } } : invoice;
    });
  }

  /** Whether the invoice was paid or deferred, or is being paid. */
  isGoCardlessPaid(invoice: Invoice): boolean {
    return this.settlement.isSettledOnline(invoice, this.clubs.getCurrentClub());
  }

  /**
   * Returns the products and donations to offer at the checkout. They depend on the given teams, or on the member's
   * own.
   */
  async checkForCheckoutProducts(
    invoiceProduct: InvoiceProduct,
    clubSeasonId: number,
    buyer: Buyer,
  ): Promise<Product[]> {
    const products = await this.products.getProducts(clubSeasonId);
    const club = this.clubs.getCurrentClub();
    return findProductsForBasket(products || [], invoiceProduct, this.buyerLabelIds(buyer), club);
  }

  private buyerLabelIds(buyer: Buyer): Set<number> {
    if ('contactLabelIds' in buyer) return new Set(buyer.contactLabelIds);

    const contact = this.addressBook.getContactSync(buyer.userAccountId) ?? this.account.getCurrentUser();
    return getBuyerTeamIds(this.contactUtils.getUserContactLabels(contact, buyer.contactLabels));
  }

  /** Returns the donations that are offered on the page of payments. */
  async getDonationProducts({ addressLabels }: Pick<Contact, 'addressLabels'>): Promise<Product[]> {
    const labelIds = this.currentLabelIds(addressLabels);
    const products = await this.getLatestProducts();
    return products.filter((product) => {
      const isDonation = product.stripeProductTypeId === ProductType.Donation;
      const isForPaymentPage = !!product.displayOptions?.paymentPage;
      return isDonation && isForPaymentPage && isOnSale(product) && isProductForTeams(product, labelIds);
    });
  }

  /** Whether there are any product cards to show the member in this place. */
  async checkForProductCards(
    { addressLabels }: Pick<Contact, 'addressLabels'>,
    place: ProductPlace,
  ): Promise<boolean> {
    const products = await this.getLatestProducts();
    return hasProductCards(products, this.currentLabelIds(addressLabels), place);
  }

  /**
   * Returns the member's invoice for one of these products, or false if there is none. Returns undefined if the request
   * fails.
   */
  async userHasProduct(
    userAccountId: number,
    stripeProductIds: number[],
  ): Promise<Invoice | false | undefined> {
    const invoices = await this.getProductInvoices(userAccountId, stripeProductIds);
    if (!invoices) return undefined;

    const paidInvoice = invoices.find((invoice) => isPaid(invoice));
    return paidInvoice ?? invoices[0] ?? false;
  }

  /** Returns the ids of the members who have one of the products, or undefined if the request fails. */
  async findMembersWithProduct(
    userAccountIds: number[],
    stripeProductIds: number[],
  ): Promise<ReadonlySet<number> | undefined> {
    const invoicesById = await this.getProductInvoicesByMember(userAccountIds, stripeProductIds);
    return invoicesById ? new Set(invoicesById.keys()) : undefined;
  }

  /** Returns the products to offer a member and their children in this place, without passes that they already have. */
  async getProductsToDisplay(contact: Contact, place: ProductPlace): Promise<Product[]> {
    const products = await this.getLatestProducts();
    const dependantIds = dependantIdsOf(contact, contact.addressBookId);
    const dependants = await Promise.all(dependantIds.map((id) => this.findContact(id)));
    const family = [contact, ...dependants.filter((dependant) => !!dependant)];
    const productsById = new Map<number, Product>();
    for (const member of family) {
      const memberProducts = await this.getProductsForMember(member, products, place);
      for (const product of memberProducts) {
        if (!productsById.has(product.stripeProductId)) {
          productsById.set(product.stripeProductId, product);
        }
      }
    }
    return [...productsById.values()];
  }

  /** Returns the products to offer one person, without passes that they already have. */
  private async getProductsForMember(
    member: Contact,
    products: Product[],
    place: ProductPlace,
  ): Promise<Product[]> {
    const { userAccountId, addressLabels } = member;
    const ownLabelIds = this.currentLabelIds(
      addressLabels?.filter((assignment) => !isInTeamAsParent(assignment)),
    );
    const offeredProducts = findOfferedProducts(products, this.currentLabelIds(addressLabels), place);
    const otherProducts = offeredProducts.filter((product) => !isPass(product));
    // A pass for a team is for its members, and not for their parents.
    const passes = offeredProducts.filter(
      (product) => isPass(product) && isProductForTeams(product, ownLabelIds),
    );
    if (!passes.length) return otherProducts;

    const passIds = passes.map(({ stripeProductId }) => stripeProductId);
    const invoices = await this.getProductInvoices(userAccountId, passIds);
    if (!invoices) return otherProducts;

    const boughtProducts = invoices.flatMap(({ invoiceProducts }) => invoiceProducts);
    const boughtIds = new Set(boughtProducts.map(({ stripeProductId }) => stripeProductId));
    const missingPasses = passes.filter(
      (pass) =>
        !boughtIds.has(pass.stripeProductId) &&
        !pass.concessionaryProducts.some((concession) => boughtIds.has(concession.stripeProductId)),
    );
    return offeredProducts.filter(
      (product) => otherProducts.includes(product) || missingPasses.includes(product),
    );
  }

  /** Returns the type of payment. The user is only asked if both are possible. */
  async askForPaymentMethod(accepts: Record<PaymentMethod, boolean>): Promise<PaymentMethod | undefined> {
    if (accepts.card && accepts.debit) {
      return this.sheets.ask('payNow.header', { card: 'payNow.card', debit: 'payNow.debit' });
    }
    if (accepts.card) return 'card';
    return accepts.debit ? 'debit' : undefined;
  }

  /**
   * Returns the invoices that show that a member has a product, including payments in progress, but no refunded ones.
   */
  private async getProductInvoices(
    userAccountId: number,
    stripeProductIds: number[],
  ): Promise<Invoice[] | undefined> {
    const invoicesById = await this.getProductInvoicesByMember([userAccountId], stripeProductIds);
    return invoicesById ? (invoicesById.get(userAccountId) ?? []) : undefined;
  }

  /**
   * Returns, for each member who has one of the products, the invoices that show this. If the request fails, it shows a
   * message and returns undefined.
   */
  private async getProductInvoicesByMember(
    userAccountIds: number[],
    stripeProductIds: number[],
  ): Promise<Map<number, Invoice[]> | undefined> {
    const club = this.clubs.getCurrentClub();
    const members = userAccountIds.map((userAccountId) => ({ userAccountId }));
    await this.settlement.loadAutoPayData(club, members);
    const anySeason = -1;
    const answer = await this.products.getUsersHaveProduct(stripeProductIds, anySeason, userAccountIds);
    if (!answer) return undefined;

    const invoicesById = new Map<number, Invoice[]>();
    for (const userAccountId of userAccountIds) {
      const invoices = answer.userInvoiceMap[userAccountId] ?? [];
      const validInvoices = invoices.filter((invoice) => this.isPaidOrArranged(invoice, club));
      if (validInvoices.length) {
        invoicesById.set(userAccountId, validInvoices);
      }
    }
    return invoicesById;
  }

  /** Whether an invoice was paid, or somebody has arranged to pay it, for example monthly. */
  private isPaidOrArranged(invoice: Invoice, club: ClubRecord): boolean {
    if (isPaid(invoice)) return true;

    const { refundedTimestamp, paymentType, paidById = 0, goCardlessMandateId = 0 } = invoice;
    const isRefunded = refundedTimestamp !== -1;
    const hasPayer = paidById > 1 || goCardlessMandateId > 1;
    if (isRefunded || !hasPayer || !paymentType) return false;

    return (
      hasBankPayment(invoice) ||
      this.settlement.isDeferred(invoice, club) ||
      this.settlement.isAutoPayable(invoice, club)
    );
  }

  private async getLatestProducts(): Promise<Product[]> {
    const season = await this.products.getLatestClubSeason();
    if (!season) return [];

    const products = await this.products.getProducts(season.clubSeasonId);
    return products || [];
  }

  /** The ids of a member's teams and sections in the current season. */
  private currentLabelIds(addressLabels: readonly AddressLabel[] | undefined): Set<number> {
    return getTeamIds(addressLabels, this.labels.getSeasonContactLabelsById(0));
  }

  private async findContact(userAccountId: number): Promise<Contact | undefined> {
    const knownContact = this.addressBook.getContactSync(userAccountId);
    if (knownContact) return knownContact;

    const [contact] = await this.addressBook.getMissingContact(userAccountId);
    return contact;
  }
}

const isPass = (product: Product) => product.stripeProductTypeId === ProductType.Pass;
