import { isCancelled, isExistingEvent, isUpcoming } from './events';
import { fromMinorUnits, sumOf, toMinorUnits } from './money';
import { ProductType } from './product-type';
import type { Invoice, InvoiceProduct, ShownSum } from './wire/payments/invoices';
import type { ClubSeason, Product } from './wire/payments/products';

/** Each is an invoice of its own. */
export const MAX_INSTALMENTS = 60;

/** What is paid in the end for something that is paid in instalments. */
export const planTotal = ({
  cost,
  instalmentCost = cost,
  instalmentCount = 1,
}: Pick<Product, 'cost'> & Partial<Pick<Product, 'instalmentCost' | 'instalmentCount'>>): number =>
  instalmentCount > 1
    ? fromMinorUnits(toMinorUnits(cost) + toMinorUnits(instalmentCost) * (instalmentCount - 1))
    : cost;

/** 1 for the first and for a single payment. */
export const instalmentNumber = ({
  stripeInvoiceId,
  firstInstalmentInvoiceId: first = 0,
}: Pick<Invoice, 'stripeInvoiceId' | 'firstInstalmentInvoiceId'>): number =>
  first > 0 ? stripeInvoiceId - first + 1 : 1;

/**
 * Of what is paid in instalments only the first one, which stands for all of them. Once the club has deleted that, it is the
 * next one.
 */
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

/** What all instalments of the same thing have in common: the id of the first one, also when that is gone. */
export const planId = ({
  stripeInvoiceId,
  firstInstalmentInvoiceId: first = 0,
}: Pick<Invoice, 'stripeInvoiceId'> & { firstInstalmentInvoiceId?: number }): number =>
  first > 0 ? first : stripeInvoiceId;

/** What it asks for, each as often as it was ordered. */
export const invoiceLines = ({
  stripeInvoiceItems: items,
  invoiceProducts,
}: Pick<Invoice, 'stripeInvoiceItems' | 'invoiceProducts'>): InvoiceProduct[] =>
  items.length ? items.map(({ stripeInvoiceProduct }) => stripeInvoiceProduct) : invoiceProducts;

/** What it is for, in words. Who pays less buys the same. */
export const invoiceTitle = ({ invoiceProducts }: Pick<Invoice, 'invoiceProducts'>): string =>
  [...new Set(invoiceProducts.map(({ title }) => title))].join(', ');

/** Of a family that comes together some may pay less. */
export const hasSinglePrice = (invoice: Parameters<typeof invoiceLines>[0]): boolean =>
  new Set(invoiceLines(invoice).map((line) => `${line.stripeInvoiceProductId} ${line.cost}`)).size < 2;

/** What was taken, or is to be: in cash it may be another price, and some things have only that one. */
export const chargedAmount = ({
  amount,
  amountCash = amount,
  paymentType,
}: Pick<Invoice, 'amount' | 'amountCash' | 'paymentType'>): number =>
  paymentType === 'CASH' || isCashOnly({ amount, amountCash }) ? amountCash : amount;

/** What a screen shows of it. Who writes says so, and is refused when somebody else has changed that since. */
export const displayedAmounts = ({
  amount,
  amountCash = amount,
}: Pick<Invoice, 'amount' | 'amountCash'>): ShownSum => ({
  amount,
  amountCash,
});

/** It costs nothing online, and something in cash: then the club takes it in cash only. */
export const isCashOnly = ({ amount, amountCash = 0 }: Partial<Pick<Invoice, 'amount' | 'amountCash'>>) =>
  amount === 0 && amountCash > 0;

/** What is left to pay, online where that is possible. */
export const amountDue = (invoice: Pick<Invoice, 'amount' | 'amountCash'>): number =>
  isCashOnly(invoice) ? (invoice.amountCash ?? 0) : invoice.amount;

export const isPaid = ({
  paidTimestamp,
  refundedTimestamp,
}: Pick<Invoice, 'paidTimestamp' | 'refundedTimestamp'>): boolean =>
  paidTimestamp > -1 && refundedTimestamp === -1;

/** Money has come for it. What a credit settled is paid as well, but nobody paid it. */
export const isPaymentReceived = (
  invoice: Pick<Invoice, 'paidTimestamp' | 'refundedTimestamp' | 'paymentType'>,
): boolean => isPaid(invoice) && invoice.paymentType !== 'CREDIT';

/** Neither owed nor received: a credit took its place. */
export const isSettledByCredit = (
  invoice: Pick<Invoice, 'paidTimestamp' | 'refundedTimestamp' | 'paymentType'>,
): boolean => isPaid(invoice) && invoice.paymentType === 'CREDIT';

/** What the club owes a member. It makes less what they have to pay, and nobody can pay it. */
export const isCredit = ({ invoiceProducts: [line] }: Pick<Invoice, 'invoiceProducts'>): boolean =>
  line?.stripeProductTypeId === ProductType.Credit;

/**
 * Who wanted to give or buy something may think again, until it is paid or in their hands. Of what is paid in parts the
 * first one stands for all. What the club asked for stays.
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

/** A bank has taken it, or is about to. It has several words for that. */
export const hasBankPayment = ({ goCardlessStatus }: Pick<Invoice, 'goCardlessStatus'>): boolean =>
  /PENDING|PAID/.test(goCardlessStatus ?? '');

/** Somebody is charged at the moment, or already was. */
export const isPaymentInProgress = (invoice: Pick<Invoice, 'goCardlessStatus' | 'inProgress'>): boolean =>
  !!invoice.inProgress || hasBankPayment(invoice);

/** It stands and can still be changed, also what the club owes. */
export const isOpenInvoice = (
  invoice: Pick<Invoice, 'paidTimestamp' | 'goCardlessStatus' | 'inProgress'>,
): boolean => invoice.paidTimestamp === -1 && !isPaymentInProgress(invoice);

/**
 * Somebody has still to pay it. Who asks adds what else counts there: whether its day has come, whether it was put off, and
 * whether the monthly payment takes it.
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

/** Somebody pays it later, as the club lets them. A bank that was asked about it in between changes nothing about that. */
export const isDeferredInvoice = ({
  goCardlessStatus,
  deferredById = 0,
}: Pick<Invoice, 'goCardlessStatus' | 'deferredById'>): boolean =>
  goCardlessStatus === 'DEFERRED' || (goCardlessStatus === 'requires_action' && deferredById > 0);

/** Of products: who buys it is there. It is worth nothing without its event. */
export const isTicketOrFee = (kind?: number): boolean =>
  kind === ProductType.Ticket || kind === ProductType.MatchFee;

/**
 * Its money is on its way, or is taken later. What couldn't be taken once the club's time for that was over is due like all
 * else.
 */
export const isPaymentExpected = (
  invoice: Parameters<typeof isPaymentInProgress>[0] & Pick<Invoice, 'deferredById' | 'handlerChargeError'>,
): boolean => isPaymentInProgress(invoice) || (isDeferredInvoice(invoice) && !invoice.handlerChargeError);

/** A place at what doesn't take place: nobody pays for it now. When the event takes place after all, it is due again. */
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
 * What was sold to somebody for nothing whom the club doesn't let in. What they had already stays as it is, such as an evening
 * as a guest, or a season that is over.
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

/** Of these, what somebody may want back. A gift stays one. */
export const isRefundable = (invoice: Omit<Invoice, 'unseen'>): boolean =>
  invoice.invoiceProducts[0]?.stripeProductTypeId !== ProductType.Donation &&
  invoice.refundedTimestamp === -1 &&
  (isPaymentReceived(invoice) || hasBankPayment(invoice));

/** Parents pay for their children, and some things are for several people. Guests come with who pays. */
export const isOnlyFor = (
  { userAccountId: payer, stripeInvoiceItems }: Pick<Invoice, 'userAccountId' | 'stripeInvoiceItems'>,
  userAccountId: number,
): boolean => {
  const people = stripeInvoiceItems.map((item) => (item.userAccountId > 0 ? item.userAccountId : payer));
  return (people.length ? people : [payer]).every((id) => id === userAccountId);
};

/** Who took cash, a transfer or a card at a terminal; 0 for what was paid online. */
export const cashCollectorId = ({
  paymentType,
  collectedById = 0,
  amendById = 0,
}: Pick<Invoice, 'paymentType' | 'collectedById' | 'amendById'>): number =>
  paymentType === 'CASH' || paymentType === 'BACS' || paymentType === 'POS' ? collectedById || amendById : 0;

/** The accounts to which money goes by card and by direct debit; 0 stands for none. */
export type ReceivingAccounts = Partial<Record<'stripeConnectedAccountId' | 'goCardlessAccountId', number>>;

/**
 * Where the money for something goes in each way, 0 where the club doesn't take it so. What says nothing of a way goes to
 * the club's own account, and what says 0 isn't paid in that way.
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

/** Whether there is a way to pay for it in the app. */
export const isPayableInApp = (
  of: Parameters<typeof receivingAccounts>[0],
  club: ReceivingAccounts,
): boolean => Object.values(receivingAccounts(of, club)).some((account) => account > 0);

const DAY = 86_400_000;

/** On the day itself nobody is late yet. */
export const isPastDue = ({ paymentDueTimestamp }: Pick<Invoice, 'paymentDueTimestamp'>, now = Date.now()) =>
  paymentDueTimestamp > 0 && paymentDueTimestamp < now - DAY;

/** The tax in an amount that includes it; `vat` is 0.2 for 20 per cent. */
export const includedTax = (amount: number, vat = 0): number =>
  sumOf([amount, -fromMinorUnits(toMinorUnits(amount / (1 + vat)))]);

/** Without the passes of earlier seasons beside which the club sells a newer one under the same name. */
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

/** Whether it can be bought now. Either end may be open. */
export const isOnSale = (
  {
    availableFromTimestamp: from,
    availableUntilTimestamp: until,
    deletedTimestamp,
  }: Pick<Product, 'availableFromTimestamp' | 'availableUntilTimestamp' | 'deletedTimestamp'>,
  now = Date.now(),
): boolean => deletedTimestamp === -1 && (from === -1 || from <= now) && (until === -1 || until >= now);
