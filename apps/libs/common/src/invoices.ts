import { isCancelled, isExistingEvent, isUpcoming } from './events';
import { fromMinorUnits, sumAmounts, toMinorUnits } from './money';
import { ProductType } from './product-type';
import { DAY_MS } from './time';
import type { Invoice, InvoiceProduct, ShownSum } from './wire/payments/invoices';
import type { ClubSeason, Product } from './wire/payments/products';

/** The most instalments that a plan can have. Each of them is a separate invoice. */
export const MAX_INSTALMENTS = 60;

/** The total price of something that is paid in instalments. */
export const planTotal = ({
  cost,
  instalmentCost = cost,
  instalmentCount = 1,
}: Pick<Product, 'cost'> & Partial<Pick<Product, 'instalmentCost' | 'instalmentCount'>>): number =>
  instalmentCount > 1
    ? fromMinorUnits(toMinorUnits(cost) + toMinorUnits(instalmentCost) * (instalmentCount - 1))
    : cost;

/** 1 for the first instalment, and for something that is paid at once. */
export const instalmentNumber = ({
  stripeInvoiceId,
  firstInstalmentInvoiceId: first = 0,
}: Pick<Invoice, 'stripeInvoiceId' | 'firstInstalmentInvoiceId'>): number =>
  first > 0 ? stripeInvoiceId - first + 1 : 1;

/** Keeps only the first instalment of each plan. If the club has deleted that one, the next one takes its place. */
export function firstInstalments<
  Row extends Pick<Invoice, 'stripeInvoiceId'> & { firstInstalmentInvoiceId?: number },
>(invoices: readonly Row[]): Row[] {
  const first = new Map<number, Row>();
  for (const invoice of invoices) {
    const known = first.get(planId(invoice));
    if (!known || invoice.stripeInvoiceId < known.stripeInvoiceId) {
      first.set(planId(invoice), invoice);
    }
  }
  return invoices.filter((invoice) => first.get(planId(invoice)) === invoice);
}

/** The id that all instalments of a plan share. This is the id of the first one, even if that has been deleted. */
export const planId = ({
  stripeInvoiceId,
  firstInstalmentInvoiceId: first = 0,
}: Pick<Invoice, 'stripeInvoiceId'> & { firstInstalmentInvoiceId?: number }): number =>
  first > 0 ? first : stripeInvoiceId;

/** The products on an invoice, each as often as it was ordered. */
export const invoiceLines = ({
  stripeInvoiceItems: items,
  invoiceProducts,
}: Pick<Invoice, 'stripeInvoiceItems' | 'invoiceProducts'>): InvoiceProduct[] =>
  items.length ? items.map(({ stripeInvoiceProduct }) => stripeInvoiceProduct) : invoiceProducts;

/** The names of the products on an invoice. A name is mentioned only once, even if some people pay a lower price. */
export const invoiceTitle = ({ invoiceProducts }: Pick<Invoice, 'invoiceProducts'>): string =>
  [...new Set(invoiceProducts.map(({ title }) => title))].join(', ');

/** Whether everybody on an invoice pays the same. In a family, some may pay less. */
export const hasSinglePrice = (invoice: Parameters<typeof invoiceLines>[0]): boolean =>
  new Set(invoiceLines(invoice).map((line) => `${line.stripeInvoiceProductId} ${line.cost}`)).size < 2;

/** The amount that was or will be paid. The price in cash may be different, and some things can only be paid in cash. */
export const chargedAmount = ({
  amount,
  amountCash = amount,
  paymentType,
}: Pick<Invoice, 'amount' | 'amountCash' | 'paymentType'>): number =>
  paymentType === 'CASH' || isCashOnly({ amount, amountCash }) ? amountCash : amount;

/**
 * The amounts that a screen shows. They are sent along with a change, so that the server can refuse it if somebody else has
 * changed the amounts meanwhile.
 */
export const displayedAmounts = ({
  amount,
  amountCash = amount,
}: Pick<Invoice, 'amount' | 'amountCash'>): ShownSum => ({
  amount,
  amountCash,
});

/** Whether something can only be paid in cash: it has a price in cash, and its price online is 0. */
export const isCashOnly = ({ amount, amountCash = 0 }: Partial<Pick<Invoice, 'amount' | 'amountCash'>>) =>
  amount === 0 && amountCash > 0;

/** What has to be paid: the price online, or the price in cash if it can only be paid in cash. */
export const amountDue = (invoice: Pick<Invoice, 'amount' | 'amountCash'>): number =>
  isCashOnly(invoice) ? (invoice.amountCash ?? 0) : invoice.amount;

export const isPaid = ({
  paidTimestamp,
  refundedTimestamp,
}: Pick<Invoice, 'paidTimestamp' | 'refundedTimestamp'>): boolean =>
  paidTimestamp > -1 && refundedTimestamp === -1;

/** Whether money was received for an invoice. If a credit settled it, it counts as paid, but no money was received. */
export const isPaymentReceived = (
  invoice: Pick<Invoice, 'paidTimestamp' | 'refundedTimestamp' | 'paymentType'>,
): boolean => isPaid(invoice) && invoice.paymentType !== 'CREDIT';

export const isSettledByCredit = (
  invoice: Pick<Invoice, 'paidTimestamp' | 'refundedTimestamp' | 'paymentType'>,
): boolean => isPaid(invoice) && invoice.paymentType === 'CREDIT';

/** Whether an invoice is a credit: money that the club owes a member. It reduces what the member has to pay. */
export const isCredit = ({ invoiceProducts: [line] }: Pick<Invoice, 'invoiceProducts'>): boolean =>
  line?.stripeProductTypeId === ProductType.Credit;

/**
 * Whether somebody can cancel an unpaid invoice themselves: a donation, or something that they ordered and haven't received
 * yet. They can't cancel what the club asked for. In a plan, only the first instalment can be cancelled, for all of them.
 */
export const canWithdrawOrder = (
  {
    creatorId,
    firstInstalmentInvoiceId = 0,
    invoiceProducts: [line],
    orderFulfilled = -1,
  }: Pick<Invoice, 'creatorId' | 'firstInstalmentInvoiceId' | 'invoiceProducts' | 'orderFulfilled'>,
  userAccountId: number,
): boolean =>
  line?.stripeProductTypeId === ProductType.Donation ||
  (creatorId === userAccountId &&
    !firstInstalmentInvoiceId &&
    orderFulfilled < 1 &&
    ownWishes.includes(line?.stripeProductTypeId ?? 0));

const ownWishes: number[] = [ProductType.Merchandise, ProductType.Pass, ProductType.Ticket];

/** Whether a bank has collected the money, or is about to. Several statuses mean this. */
export const hasBankPayment = ({ goCardlessStatus }: Pick<Invoice, 'goCardlessStatus'>): boolean =>
  /PENDING|PAID/.test(goCardlessStatus ?? '');

export const isPaymentInProgress = (invoice: Pick<Invoice, 'goCardlessStatus' | 'inProgress'>): boolean =>
  !!invoice.inProgress || hasBankPayment(invoice);

/** Whether an invoice is unpaid and can still be changed. This can also be a credit. */
export const isOpenInvoice = (
  invoice: Pick<Invoice, 'paidTimestamp' | 'goCardlessStatus' | 'inProgress'>,
): boolean => invoice.paidTimestamp === -1 && !isPaymentInProgress(invoice);

/**
 * Whether somebody still has to pay an invoice. This doesn't check whether it is due yet, was deferred, or is part of the
 * monthly payment.
 */
export const isOwed = (
  invoice: Parameters<typeof isOpenInvoice>[0] &
    Parameters<typeof isForCancelledEvent>[0] &
    Pick<Invoice, 'refundedTimestamp'>,
): boolean =>
  isOpenInvoice(invoice) &&
  invoice.refundedTimestamp === -1 &&
  !isCredit(invoice) &&
  !isForCancelledEvent(invoice);

/** Whether the club lets somebody pay an invoice later. This doesn't change if a bank asks for a confirmation meanwhile. */
export const isDeferredInvoice = ({
  goCardlessStatus,
  deferredById = 0,
}: Pick<Invoice, 'goCardlessStatus' | 'deferredById'>): boolean =>
  goCardlessStatus === 'DEFERRED' || (goCardlessStatus === 'requires_action' && deferredById > 0);

/** Whether a product is a place at an event, which is worth nothing if the event is cancelled. */
export const isTicketOrFee = (kind?: number): boolean =>
  kind === ProductType.Ticket || kind === ProductType.MatchFee;

/**
 * Whether the money is on its way, or will be taken later. If a deferred payment has failed, the invoice is due like any
 * other.
 */
export const isPaymentExpected = (
  invoice: Parameters<typeof isPaymentInProgress>[0] & Pick<Invoice, 'deferredById' | 'handlerChargeError'>,
): boolean => isPaymentInProgress(invoice) || (isDeferredInvoice(invoice) && !invoice.handlerChargeError);

/**
 * Whether an unpaid invoice is for a cancelled or deleted event. It only has to be paid if the event takes place after all.
 */
export const isForCancelledEvent = (
  invoice: Pick<Invoice, 'invoiceEvent' | 'invoiceProducts' | 'paidTimestamp' | 'goCardlessStatus'>,
): boolean => {
  const { invoiceEvent: event, invoiceProducts, paidTimestamp } = invoice;
  const isOff = !!event && (isCancelled(event) || !isExistingEvent(event));
  return (
    isTicketOrFee(invoiceProducts[0]?.stripeProductTypeId) &&
    isOff &&
    paidTimestamp === -1 &&
    !hasBankPayment(invoice)
  );
};

/**
 * What somebody bought but can't use, because the club doesn't accept them as a member. This leaves out everything that they
 * already had, such as a past event or season.
 */
export function unusablePurchases<Row extends Omit<Invoice, 'unseen'>>(
  invoices: readonly Row[],
  userAccountId: number,
  seasons: readonly Pick<ClubSeason, 'clubSeasonId' | 'endTimestamp'>[],
): Row[] {
  const now = Date.now();
  const isOver = ({ endTimestamp: end }: (typeof seasons)[number]) => end > 0 && end < now;
  const over = new Set(seasons.filter(isOver).map(({ clubSeasonId }) => clubSeasonId));
  return invoices.filter(
    (invoice) =>
      isOnlyFor(invoice, userAccountId) &&
      invoice.invoiceProducts[0]?.stripeProductTypeId !== ProductType.Fine &&
      (invoice.orderFulfilled ?? -1) < 1 &&
      (invoice.invoiceEvent ? isUpcoming(invoice.invoiceEvent, now) : !over.has(invoice.clubSeasonId)),
  );
}

/** Whether somebody can get their money back for an invoice. Donations aren't refunded. */
export const isRefundable = (invoice: Omit<Invoice, 'unseen'>): boolean =>
  invoice.invoiceProducts[0]?.stripeProductTypeId !== ProductType.Donation &&
  invoice.refundedTimestamp === -1 &&
  (isPaymentReceived(invoice) || hasBankPayment(invoice));

/**
 * Whether an invoice is for this person alone, and not for their children, for example. Guests count as the person who pays.
 */
export const isOnlyFor = (
  { userAccountId: payer, stripeInvoiceItems }: Pick<Invoice, 'userAccountId' | 'stripeInvoiceItems'>,
  userAccountId: number,
): boolean => {
  const people = stripeInvoiceItems.map((item) => (item.userAccountId > 0 ? item.userAccountId : payer));
  return (people.length ? people : [payer]).every((id) => id === userAccountId);
};

/** The id of the person who took the cash, the bank transfer or the card at a terminal. 0 if it was paid online. */
export const cashCollectorId = ({
  paymentType,
  collectedById = 0,
  amendById = 0,
}: Pick<Invoice, 'paymentType' | 'collectedById' | 'amendById'>): number =>
  paymentType === 'CASH' || paymentType === 'BACS' || paymentType === 'POS' ? collectedById || amendById : 0;

/** The accounts that receive money by card and by direct debit. 0 means that there is none. */
export type ReceivingAccounts = Partial<Record<'stripeConnectedAccountId' | 'goCardlessAccountId', number>>;

/**
 * The accounts that receive the money for a product or an invoice. If it names no account, the club's own one is used. 0
 * means that it can't be paid in this way.
 */
export function receivingAccounts(
  of: ReceivingAccounts & Partial<Pick<Invoice, 'amount' | 'amountCash'>>,
  club: ReceivingAccounts,
): Required<ReceivingAccounts> {
  const find = (kind: keyof ReceivingAccounts) => {
    const usual = isCashOnly(of) ? 0 : Math.max(0, club[kind] ?? 0);
    return usual && Math.max(0, of[kind] ?? usual);
  };
  return {
    stripeConnectedAccountId: find('stripeConnectedAccountId'),
    goCardlessAccountId: find('goCardlessAccountId'),
  };
}

export const isPayableInApp = (
  of: Parameters<typeof receivingAccounts>[0],
  club: ReceivingAccounts,
): boolean => Object.values(receivingAccounts(of, club)).some((account) => account > 0);

/** An invoice is only overdue once its due date has passed. */
export const isPastDue = ({ paymentDueTimestamp }: Pick<Invoice, 'paymentDueTimestamp'>, now = Date.now()) =>
  paymentDueTimestamp > 0 && paymentDueTimestamp < now - DAY_MS;

/** The tax that an amount includes. `vat` is 0.2 for 20 per cent. */
export const includedTax = (amount: number, vat = 0): number =>
  sumAmounts([amount, -fromMinorUnits(toMinorUnits(amount / (1 + vat)))]);

/** Removes the passes of earlier seasons if the club sells a newer one with the same name. */
export const withoutPreviousPasses = <
  Row extends Pick<
    Product,
    'title' | 'stripeProductTypeId' | 'clubSeasonId' | 'createdTimestamp' | 'deletedTimestamp'
  >,
>(
  products: readonly Row[],
): Row[] =>
  products.filter(
    (former) =>
      former.stripeProductTypeId !== ProductType.Pass ||
      !products.some(
        (pass) =>
          pass.stripeProductTypeId === ProductType.Pass &&
          pass.deletedTimestamp === -1 &&
          pass.clubSeasonId !== former.clubSeasonId &&
          pass.createdTimestamp > former.createdTimestamp &&
          pass.title.trim().toLowerCase() === former.title.trim().toLowerCase(),
      ),
  );

export const isArchivedSeason = ({ archived }: Pick<ClubSeason, 'archived'>): boolean => archived > 0;

/** Whether a product can be bought now. If its start or end is -1, there is no such limit. */
export const isOnSale = (
  {
    availableFromTimestamp: from,
    availableUntilTimestamp: until,
    deletedTimestamp,
  }: Pick<Product, 'availableFromTimestamp' | 'availableUntilTimestamp' | 'deletedTimestamp'>,
  now = Date.now(),
): boolean => deletedTimestamp === -1 && (from === -1 || from <= now) && (until === -1 || until >= now);
