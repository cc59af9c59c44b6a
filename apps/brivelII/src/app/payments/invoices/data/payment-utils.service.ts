import { inject, Injectable } from '@angular/core';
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
import { BehaviorSubject, type Observable } from 'rxjs';
import { GoCardlessService } from '../../accounts/data/go-cardless.service';
import { StripeAccountService } from '../../accounts/data/stripe-account.service';
import { ClubProductsService } from '../../products/data/club-products.service';
import {
  buyingLabelIds,
  hasCards,
  isFor,
  isForChild,
  liveLabelIds,
  offeredBeside,
  offeredTo,
} from '../../products/data/offered-products';
import { ClubInvoicesService } from './club-invoices.service';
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

/** Loads the payments of members and the products that they can buy, and starts payments. */
@Injectable({ providedIn: 'root' })
export class PaymentUtilsService {
  private readonly alerts = inject(AlertsService);
  private readonly cps = inject(ClubProductsService);
  private readonly invoices = inject(ClubInvoicesService);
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
   * it returns the result of that payment.
   */
  payNow(invoice: Invoice, needsReload = false): Promise<PaymentResult> {
    const { stripeInvoiceId } = invoice;
    const running = this.runningPayments.get(stripeInvoiceId);
    if (running) return running;

    const payment = this.pay(invoice, needsReload).finally(() =>
      this.runningPayments.delete(stripeInvoiceId),
    );
    this.runningPayments.set(stripeInvoiceId, payment);
    return payment;
  }

  /**
   * Pays several invoices at once, and publishes the result. With `needsReload`, the page always has to load its data
   * again.
   */
  async payInvoices(
    way: PaymentMethod | undefined,
    invoices: Invoice[],
    needsReload: boolean,
    userTeams?: Invoice['userTeams'],
  ): Promise<PaymentResult> {
    this.setPaymentSuccess();
    let result: PaymentResult = false;
    try {
      // An order may be free, and then needs no payment.
      const owed = invoices.filter((invoice) => !isPaid(invoice));
      const { userAccountId } = this.account.getCurrentUser();
      const outcome = !owed.length
        ? { needsReload }
        : way === 'card'
          ? await this.cardAccounts.checkCardsAndPay(owed, userAccountId, userTeams, needsReload)
          : way === 'debit' &&
            (await this.debits.checkMandateAndPay(owed, userAccountId, userTeams, needsReload));
      if (outcome) {
        result = outcome.needsReload ? 'reload' : true;
      }
    } finally {
      // The result is published even after an error, because other parts of the app wait for it.
      this.setPaymentSuccess(result);
    }
    return result;
  }

  /** Whether this can be paid in the app. */
  canBePaidInApp(of: ReceivingAccounts): boolean {
    return isPayableInApp(of, this.clubs.getCurrentClub());
  }

  /** Asks for confirmation if the member will have to pay the club directly. */
  async confirmOrder(of: ReceivingAccounts & Pick<Price, 'cost'>): Promise<boolean> {
    return (
      !of.cost ||
      this.canBePaidInApp(of) ||
      this.alerts.confirm('payNow.direct', 'payNow.directText', 'payNow.order')
    );
  }

  /**
   * Returns the payments due of one member, several members, or by default the user. Returns false if the request
   * fails. Use `force` after a payment.
   */
  async getPaymentsDue(
    target: number | number[] = 0,
    { settled = 'shown' as SettledFilter, force = false } = {},
  ): Promise<PaymentsDueSummary | false> {
    const club = this.clubs.getCurrentClub();
    const [invoices, seasons] = await Promise.all([
      this.invoices.getPaymentsDue(target, force),
      this.cps.getAllClubSeasons({ remembered: true }),
    ]);
    if (!invoices) return false;

    await this.settlement.loadAutoPayData(club, invoices);
    const marked = this.sortDependents(await this.sortGuests(invoices), target);
    const rules = {
      isSettled: (invoice: Invoice) => this.settlement.isSettledOnline(invoice, club),
      isDeferred: (invoice: Invoice) => this.settlement.isDeferred(invoice, club),
      isAutoPayable: (invoice: Invoice) => this.settlement.isAutoPayable(invoice, club),
    };
    return createPaymentsDueSummary(marked, seasons || [], rules, settled);
  }

  /** Adds the names of the people that an event's invoice is for, if it isn't only for the payer. */
  async sortGuests(invoices: Invoice[]): Promise<Invoice[]> {
    const shared = invoices.filter(isEventInvoiceForOthers);
    const ids = shared
      .flatMap(({ stripeInvoiceItems }) => stripeInvoiceItems)
      .map((item) => item.userAccountId);
    const members = await Promise.all(
      [...new Set(ids)].filter((id) => id > 0).map((id) => this.findContact(id)),
    );
    const find = (id: number) => members.find((member) => member?.userAccountId === id);
    return invoices.map((invoice) =>
      isEventInvoiceForOthers(invoice) ? { ...invoice, guestsPaidFor: guestsOf(invoice, find) } : invoice,
    );
  }

  /** Adds the payer to each invoice if the list may be for a whole family. */
  sortDependents(invoices: Invoice[], target: number | number[]): Invoice[] {
    const { addressBookId } = this.clubs.getCurrentClub();
    return invoices.map((invoice) => {
      const contact = this.addressBook.getContactSync(invoice.userAccountId);
      const isShown = !invoice.guestsPaidFor && !!contact && shouldShowPayer(contact, target, addressBookId);
      return isShown ? { ...invoice, showRelative: { contact } } : invoice;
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
    buyer: { contactLabelIds: number[] } | { userAccountId: number; contactLabels: ContactLabel[] },
  ): Promise<Product[]> {
    const products = await this.cps.getProducts(clubSeasonId);
    const club = this.clubs.getCurrentClub();
    return offeredBeside(products || [], invoiceProduct, this.buyerLabelIds(buyer), club);
  }

  /** Returns the donations that are offered on the page of payments. */
  async getDonationProducts({ addressLabels }: Pick<Contact, 'addressLabels'>): Promise<Product[]> {
    const labelIds = this.currentLabelIds(addressLabels);
    return (await this.getLatestProducts()).filter(
      (product) =>
        isOnSale(product) &&
        product.stripeProductTypeId === ProductType.Donation &&
        !!product.displayOptions?.paymentPage &&
        isFor(product, labelIds),
    );
  }

  async checkForProductCards(
    { addressLabels }: Pick<Contact, 'addressLabels'>,
    place: ProductPlace,
  ): Promise<boolean> {
    return hasCards(await this.getLatestProducts(), this.currentLabelIds(addressLabels), place);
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
    return invoices && (invoices.find(isPaid) ?? invoices[0] ?? false);
  }

  /** Returns which of these members have one of the products, or undefined if the request fails. */
  async findMembersWithProduct(
    people: number[],
    stripeProductIds: number[],
  ): Promise<ReadonlySet<number> | undefined> {
    const held = await this.getProductInvoicesByMember(people, stripeProductIds);
    return held && new Set(held.keys());
  }

  /** Returns the products to offer a member and their children in this place, without passes that they already have. */
  async getProductsToDisplay(contact: Contact, place: ProductPlace): Promise<Product[]> {
    const products = await this.getLatestProducts();
    const children = await Promise.all(
      dependantIdsOf(contact, contact.addressBookId).map((id) => this.findContact(id)),
    );
    const offered = new Map<number, Product>();
    for (const { userAccountId, addressLabels } of [contact, ...children.flatMap((child) => child ?? [])]) {
      // A pass for a team is for its members, and not for their parents.
      const admitted = this.currentLabelIds(addressLabels?.filter((label) => !isForChild(label)));
      const own = offeredTo(products, this.currentLabelIds(addressLabels), place).filter(
        (product) => product.stripeProductTypeId !== ProductType.Pass || isFor(product, admitted),
      );
      const passes = own.filter(({ stripeProductTypeId }) => stripeProductTypeId === ProductType.Pass);
      const ids = passes.map(({ stripeProductId }) => stripeProductId);
      const held = passes.length ? await this.getProductInvoices(userAccountId, ids) : [];
      const lines = held?.flatMap(({ invoiceProducts }) => invoiceProducts) ?? [];
      const isHeld = ({ stripeProductId, concessionaryProducts }: Product) =>
        lines.some((line) =>
          [stripeProductId, ...concessionaryProducts.map((row) => row.stripeProductId)].includes(
            line.stripeProductId,
          ),
        );
      for (const product of own) {
        const isOffered = !passes.includes(product) || (!!held && !isHeld(product));
        if (isOffered && !offered.has(product.stripeProductId)) {
          offered.set(product.stripeProductId, product);
        }
      }
    }
    return [...offered.values()];
  }

  private async pay(invoice: Invoice, needsReload: boolean): Promise<PaymentResult> {
    const way = isPaid(invoice) ? undefined : await this.choosePaymentMethod(invoice);
    return this.payInvoices(way, [invoice], needsReload, invoice.userTeams);
  }

  private async choosePaymentMethod(invoice: Invoice): Promise<PaymentMethod | undefined> {
    const ways = this.paymentMethodsFor(invoice);
    if (!ways.length) {
      void this.toasts.presentToastWithOptions('payNow.noAccount');
    }
    return this.askForPaymentMethod(ways.includes('card'), ways.includes('debit'));
  }

  private paymentMethodsFor(of: ReceivingAccounts): PaymentMethod[] {
    const accounts = receivingAccounts(of, this.clubs.getCurrentClub());
    return [
      ...(accounts.stripeConnectedAccountId ? (['card'] as const) : []),
      ...(accounts.goCardlessAccountId ? (['debit'] as const) : []),
    ];
  }

  /** Returns the type of payment. The user is only asked if both are possible. */
  async askForPaymentMethod(takesCards: boolean, takesDebits: boolean): Promise<PaymentMethod | undefined> {
    if (!takesCards || !takesDebits) return takesCards ? 'card' : takesDebits ? 'debit' : undefined;
    return this.sheets.ask('payNow.header', { card: 'payNow.card', debit: 'payNow.debit' });
  }

  /**
   * Returns the invoices that show that a member has a product, including payments in progress, but no refunded ones.
   */
  private async getProductInvoices(
    userAccountId: number,
    stripeProductIds: number[],
  ): Promise<Invoice[] | undefined> {
    const held = await this.getProductInvoicesByMember([userAccountId], stripeProductIds);
    return held && (held.get(userAccountId) ?? []);
  }

  /**
   * Returns these invoices by member. Members without any are missing. After a failed request, it returns undefined and
   * shows a message.
   */
  private async getProductInvoicesByMember(
    people: number[],
    stripeProductIds: number[],
  ): Promise<Map<number, Invoice[]> | undefined> {
    const club = this.clubs.getCurrentClub();
    await this.settlement.loadAutoPayData(
      club,
      people.map((userAccountId) => ({ userAccountId })),
    );
    const answer = await this.cps.getUsersHaveProduct(stripeProductIds, -1, people);
    if (!answer) return undefined;

    const isHeld = (invoice: Invoice) => {
      if (isPaid(invoice)) return true;
      const { refundedTimestamp, paymentType, paidById = 0, goCardlessMandateId = 0 } = invoice;
      const hasPayer = paidById > 1 || goCardlessMandateId > 1;
      return (
        refundedTimestamp === -1 &&
        hasPayer &&
        !!paymentType &&
        (hasBankPayment(invoice) ||
          this.settlement.isDeferred(invoice, club) ||
          this.settlement.isAutoPayable(invoice, club))
      );
    };
    const held = people.map((id) => {
      const invoices = answer.userInvoiceMap[id] ?? [];
      return [id, invoices.filter(isHeld)] as const;
    });
    return new Map(held.filter(([, invoices]) => invoices.length));
  }

  private async getLatestProducts(): Promise<Product[]> {
    const season = await this.cps.getLatestClubSeason();
    return (season && (await this.cps.getProducts(season.clubSeasonId))) || [];
  }

  private currentLabelIds(addressLabels: readonly AddressLabel[] | undefined): Set<number> {
    return liveLabelIds(addressLabels, this.labels.getSeasonContactLabelsById(0));
  }

  private buyerLabelIds(
    buyer: { contactLabelIds: number[] } | { userAccountId: number; contactLabels: ContactLabel[] },
  ): Set<number> {
    if ('contactLabelIds' in buyer) return new Set(buyer.contactLabelIds);
    const contact = this.addressBook.getContactSync(buyer.userAccountId) ?? this.account.getCurrentUser();
    return buyingLabelIds(this.contactUtils.getUserContactLabels(contact, buyer.contactLabels));
  }

  private async findContact(userAccountId: number): Promise<Contact | undefined> {
    return (
      this.addressBook.getContactSync(userAccountId) ??
      (await this.addressBook.getMissingContact(userAccountId))[0]
    );
  }
}
