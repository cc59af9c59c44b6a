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
  guestsOf,
  isForOthers,
  type PaymentsDueSummary,
  type Settled,
  showsPayer,
  summaryOf,
} from './payments-due';
import { SettlementService } from './settlement.service';

export type PaymentWay = 'card' | 'debit';
/** Paid, not paid, or paid so that the page has to load again. */
export type PaymentResult = boolean | 'reload';

/** What people see of their payments, and what they can buy where. */
@Injectable({ providedIn: 'root' })
export class PaymentUtilsService {
  private readonly alerts = inject(AlertsService);
  private readonly cps = inject(ClubProductsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly clubs = inject(ClubService);
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly contacts = inject(ContactUtilsService);
  private readonly labels = inject(ContactLabelService);
  private readonly settlement = inject(SettlementService);
  private readonly cards = inject(StripeAccountService);
  private readonly debits = inject(GoCardlessService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);
  private readonly paying = new Map<number, Promise<PaymentResult>>();
  private readonly paymentSuccess = new BehaviorSubject<PaymentResult | undefined>(undefined);

  /** How the last payment ended, and nothing while one is under way. */
  getPaymentSuccess(): Observable<PaymentResult | undefined> {
    return this.paymentSuccess;
  }

  setPaymentSuccess(result?: PaymentResult): void {
    this.paymentSuccess.next(result);
  }

  /** Pays one invoice in the way that the person chooses. Another call while it runs pays nothing more. */
  payNow(invoice: Invoice, needsReload = false): Promise<PaymentResult> {
    const { stripeInvoiceId } = invoice;
    const running = this.paying.get(stripeInvoiceId);
    if (running) return running;

    const payment = this.pay(invoice, needsReload).finally(() => this.paying.delete(stripeInvoiceId));
    this.paying.set(stripeInvoiceId, payment);
    return payment;
  }

  /** Pays invoices together, and publishes how that ended. `needsReload` has the page load again in any case. */
  async payBy(
    way: PaymentWay | undefined,
    invoices: Invoice[],
    needsReload: boolean,
    userTeams?: Invoice['userTeams'],
  ): Promise<PaymentResult> {
    this.setPaymentSuccess();
    let result: PaymentResult = false;
    try {
      // What was ordered may be free.
      const owed = invoices.filter((invoice) => !isPaid(invoice));
      const { userAccountId } = this.account.getCurrentUser();
      const outcome = !owed.length
        ? { needsReload }
        : way === 'card'
          ? await this.cards.checkCardsAndPay(owed, userAccountId, userTeams, needsReload)
          : way === 'debit' &&
            (await this.debits.checkMandateAndPay(owed, userAccountId, userTeams, needsReload));
      if (outcome) {
        result = outcome.needsReload ? 'reload' : true;
      }
    } finally {
      // Also after a fault: somebody waits for it.
      this.setPaymentSuccess(result);
    }
    return result;
  }

  /** Whether money for it can be paid here. */
  takesPayments(of: ReceivingAccounts): boolean {
    return isPayableInApp(of, this.clubs.getCurrentClub());
  }

  /** Who orders where nothing can be paid owes it to the club, and has to know that before. */
  async mayOrder(of: ReceivingAccounts & Pick<Price, 'cost'>): Promise<boolean> {
    return (
      !of.cost ||
      this.takesPayments(of) ||
      this.alerts.confirm('payNow.direct', 'payNow.directText', 'payNow.order')
    );
  }

  /** What a member, several, or oneself has to pay; false when that can't be found out. After a payment use `force`. */
  async getPaymentsDue(
    target: number | number[] = 0,
    { settled = 'shown' as Settled, force = false } = {},
  ): Promise<PaymentsDueSummary | false> {
    const club = this.clubs.getCurrentClub();
    const [invoices, seasons] = await Promise.all([
      this.invoices.getPaymentsDue(target, force),
      this.cps.getAllClubSeasons({ remembered: true }),
    ]);
    if (!invoices) return false;

    await this.settlement.gotAutoPay(club, invoices);
    const marked = this.sortDependents(await this.sortGuests(invoices), target);
    const rules = {
      isSettled: (invoice: Invoice) => this.settlement.isSettledOnline(invoice, club),
      isDeferred: (invoice: Invoice) => this.settlement.isDeferred(invoice, club),
      isAutoPayable: (invoice: Invoice) => this.settlement.isAutoPayable(invoice, club),
    };
    return summaryOf(marked, seasons || [], rules, settled);
  }

  /** The same invoices, with the people whom each event's invoice is for besides who pays it. */
  async sortGuests(invoices: Invoice[]): Promise<Invoice[]> {
    const shared = invoices.filter(isForOthers);
    const ids = shared
      .flatMap(({ stripeInvoiceItems }) => stripeInvoiceItems)
      .map((item) => item.userAccountId);
    const members = await Promise.all(
      [...new Set(ids)].filter((id) => id > 0).map((id) => this.findContact(id)),
    );
    const find = (id: number) => members.find((member) => member?.userAccountId === id);
    return invoices.map((invoice) =>
      isForOthers(invoice) ? { ...invoice, guestsPaidFor: guestsOf(invoice, find) } : invoice,
    );
  }

  /** The same invoices, with who pays where the list is a family's. */
  sortDependents(invoices: Invoice[], target: number | number[]): Invoice[] {
    const { addressBookId } = this.clubs.getCurrentClub();
    return invoices.map((invoice) => {
      const contact = this.addressBook.getContactSync(invoice.userAccountId);
      const isShown = !invoice.guestsPaidFor && !!contact && showsPayer(contact, target, addressBookId);
      return isShown ? { ...invoice, showRelative: { contact } } : invoice;
    });
  }

  /** Paid, on its way, or put off. */
  isGoCardlessPaid(invoice: Invoice): boolean {
    return this.settlement.isSettledOnline(invoice, this.clubs.getCurrentClub());
  }

  /** Donations and goods to offer when somebody pays, for certain teams or for those of the member. */
  async checkForCheckoutProducts(
    invoiceProduct: InvoiceProduct,
    clubSeasonId: number,
    buyer: { contactLabelIds: number[] } | { userAccountId: number; contactLabels: ContactLabel[] },
  ): Promise<Product[]> {
    const products = await this.cps.getProducts(clubSeasonId);
    const club = this.clubs.getCurrentClub();
    return offeredBeside(products || [], invoiceProduct, this.labelIdsOf(buyer), club);
  }

  /** What people can give to on the page of their payments. */
  async getDonationProducts({ addressLabels }: Pick<Contact, 'addressLabels'>): Promise<Product[]> {
    const labelIds = this.placesOf(addressLabels);
    return (await this.latestProducts()).filter(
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
    return hasCards(await this.latestProducts(), this.placesOf(addressLabels), place);
  }

  /** The invoice by which a member has one of these products, or false; undefined when that can't be found out. */
  async userHasProduct(
    userAccountId: number,
    stripeProductIds: number[],
  ): Promise<Invoice | false | undefined> {
    const invoices = await this.heldInvoices(userAccountId, stripeProductIds);
    return invoices && (invoices.find(isPaid) ?? invoices[0] ?? false);
  }

  /** Of several members at once; undefined when that can't be found out. */
  async whoHasProduct(
    people: number[],
    stripeProductIds: number[],
  ): Promise<ReadonlySet<number> | undefined> {
    const held = await this.heldBy(people, stripeProductIds);
    return held && new Set(held.keys());
  }

  /** What to offer somebody and their children in a place. Nobody is offered a pass that they have. */
  async getProductsToDisplay(contact: Contact, place: ProductPlace): Promise<Product[]> {
    const products = await this.latestProducts();
    const children = await Promise.all(
      dependantIdsOf(contact, contact.addressBookId).map((id) => this.findContact(id)),
    );
    const offered = new Map<number, Product>();
    for (const { userAccountId, addressLabels } of [contact, ...children.flatMap((child) => child ?? [])]) {
      // A pass for a team admits those who are on it, and not their parents.
      const admitted = this.placesOf(addressLabels?.filter((label) => !isForChild(label)));
      const own = offeredTo(products, this.placesOf(addressLabels), place).filter(
        (product) => product.stripeProductTypeId !== ProductType.Pass || isFor(product, admitted),
      );
      const passes = own.filter(({ stripeProductTypeId }) => stripeProductTypeId === ProductType.Pass);
      const ids = passes.map(({ stripeProductId }) => stripeProductId);
      const held = passes.length ? await this.heldInvoices(userAccountId, ids) : [];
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
    const way = isPaid(invoice) ? undefined : await this.chooseWay(invoice);
    return this.payBy(way, [invoice], needsReload, invoice.userTeams);
  }

  private async chooseWay(invoice: Invoice): Promise<PaymentWay | undefined> {
    const ways = this.waysOf(invoice);
    if (!ways.length) {
      void this.toasts.presentToastWithOptions('payNow.noAccount');
    }
    return this.askWay(ways.includes('card'), ways.includes('debit'));
  }

  private waysOf(of: ReceivingAccounts): PaymentWay[] {
    const accounts = receivingAccounts(of, this.clubs.getCurrentClub());
    return [
      ...(accounts.stripeConnectedAccountId ? (['card'] as const) : []),
      ...(accounts.goCardlessAccountId ? (['debit'] as const) : []),
    ];
  }

  /** The person is asked only where both are possible. */
  async askWay(takesCards: boolean, takesDebits: boolean): Promise<PaymentWay | undefined> {
    if (!takesCards || !takesDebits) return takesCards ? 'card' : takesDebits ? 'debit' : undefined;
    return this.sheets.ask('payNow.header', { card: 'payNow.card', debit: 'payNow.debit' });
  }

  /** Those that stand for what the member has, also while a payment is on its way. What was refunded doesn't. */
  private async heldInvoices(
    userAccountId: number,
    stripeProductIds: number[],
  ): Promise<Invoice[] | undefined> {
    const held = await this.heldBy([userAccountId], stripeProductIds);
    return held && (held.get(userAccountId) ?? []);
  }

  /** By member; who has none is missing. Undefined when the server can't say, which the person was told. */
  private async heldBy(
    people: number[],
    stripeProductIds: number[],
  ): Promise<Map<number, Invoice[]> | undefined> {
    const club = this.clubs.getCurrentClub();
    await this.settlement.gotAutoPay(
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

  private async latestProducts(): Promise<Product[]> {
    const season = await this.cps.getLatestClubSeason();
    return (season && (await this.cps.getProducts(season.clubSeasonId))) || [];
  }

  private placesOf(addressLabels: readonly AddressLabel[] | undefined): Set<number> {
    return liveLabelIds(addressLabels, this.labels.getSeasonContactLabelsById(0));
  }

  private labelIdsOf(
    buyer: { contactLabelIds: number[] } | { userAccountId: number; contactLabels: ContactLabel[] },
  ): Set<number> {
    if ('contactLabelIds' in buyer) return new Set(buyer.contactLabelIds);
    const contact = this.addressBook.getContactSync(buyer.userAccountId) ?? this.account.getCurrentUser();
    return buyingLabelIds(this.contacts.getUserContactLabels(contact, buyer.contactLabels));
  }

  private async findContact(userAccountId: number): Promise<Contact | undefined> {
    return (
      this.addressBook.getContactSync(userAccountId) ??
      (await this.addressBook.getMissingContact(userAccountId))[0]
    );
  }
}
