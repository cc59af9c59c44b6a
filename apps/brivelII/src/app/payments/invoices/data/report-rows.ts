import type { DateTimeService } from '@app/platform/data/date-time.service';
import { chargedAmount, isPaid, isPaymentReceived } from '@common/invoices';
import { isDeletedMember } from '@common/members';
import { fromMinorUnits, sumAmounts, toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import type { Contact } from '@common/wire/contacts';
import type { EventType } from '@common/wire/events';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Product } from '@common/wire/payments/products';
import { soldIds } from '../../products/data/ordered-options';

/** An invoice in a report, with the members that it concerns. */
export interface ReportInvoice extends Invoice {
  productTitle: string;
  /** The member who collected the payment, for example in cash. */
  collectedByContact?: Contact;
}

/** The total for a day or a weekend, with the date on which the payment provider is expected to pay it out. */
export interface DailySubTotal {
  /** The end of the day, so that this row comes after the day's invoices. */
  paidTimestamp: number;
  totalAmount: number;
  totalClubIncome: number;
  totalBrivelFees: number;
  totalStripeFee: number;
  totalVatAmount: number;
  invoicePaidCount: number;
  expected: number;
  /** The parts that no provider pays out: money collected by hand, credits, and refunds. */
  byHand: number;
  credits: number;
  refunds: number;
}

export type ReportRow = ReportInvoice | DailySubTotal;
export const isSubTotal = (row: ReportRow): row is DailySubTotal => 'invoicePaidCount' in row;

export const paymentFilters = [
  ...(['all', 'cashOnly', 'bacsOnly', 'posOnly', 'stripe', 'goCardless', 'unpaid', 'refunded'] as const),
];
export type PaymentFilter = (typeof paymentFilters)[number];

const matchesPaymentFilter: Record<PaymentFilter, (invoice: Invoice) => boolean> = {
  all: () => true,
  cashOnly: ({ paymentType }) => paymentType === 'CASH',
  bacsOnly: ({ paymentType }) => paymentType === 'BACS',
  posOnly: ({ paymentType }) => paymentType === 'POS',
  stripe: ({ paymentType }) => paymentType === 'STRIPE',
  goCardless: ({ paymentType }) => paymentType === 'GOCARDLESS',
  unpaid: ({ paidTimestamp }) => paidTimestamp < 1,
  refunded: (invoice) => isRefunded(invoice),
};

export interface ReportFilter {
  payment: PaymentFilter;
  /** The account with the payment provider. It only applies together with the filter for that provider. */
  accountId?: number;
  /** Either certain products or types of products, but never both. */
  products: readonly Product[];
  productTypeIds: readonly number[];
}

/** Applies the filter. For refunds, all other filters are ignored. */
export function filteredInvoices<One extends Invoice>(invoices: readonly One[], filter: ReportFilter): One[] {
  const { payment, accountId, products, productTypeIds } = filter;
  if (payment === 'refunded') return invoices.filter(matchesPaymentFilter.refunded);
  const ids = new Set(products.flatMap(soldIds));
  return invoices.filter((invoice) => {
    const kinds = productTypeIdsOf(invoice);
    const account = payment === 'stripe' ? invoice.stripeConnectedAccountId : invoice.goCardlessAccountId;
    const isOfAccount =
      !accountId || (payment !== 'stripe' && payment !== 'goCardless') || account === accountId;
    return (
      matchesPaymentFilter[payment](invoice) &&
      isOfAccount &&
      (!ids.size || productIdsOf(invoice).some((id) => ids.has(id))) &&
      (!productTypeIds.length || kinds.some((kind) => productTypeIds.includes(kind)))
    );
  });
}

export interface ReportTotals {
  totalCount: number;
  invoiceCount: number;
  totalPaidCount: number;
  invoicePaidCount: number;
  refundedTotal: number;
  transFee: number;
  /** The amount that the club receives after all fees. */
  moneyReceived: number;
  totalStripeFee: number;
  totalBrivelFees: number;
  totalVat: number;
  /** The deferred payments. Collecting several from the same person at once saves fees. */
  deferred?: { total: number; invoices: number; saving: number };
}

export function reportTotals(
  invoices: readonly Invoice[],
  isDeferred: (invoice: Invoice) => boolean,
): ReportTotals {
  // If money was moved to another invoice, it is only counted there.
  const asked = invoices.filter((invoice) => invoice.paymentType !== 'CREDIT' && !invoice.isMoved);
  const paid = asked.filter((invoice) => isPaid(invoice) && invoice.paidTimestamp > 0);
  const refunded = asked.filter(isRefunded);
  const back = invoices.filter(isRefundedOrMoved);
  const sum = (some: readonly Invoice[], of: (invoice: Invoice) => number | undefined) =>
    sumAmounts(some.map((invoice) => of(invoice) ?? 0));
  // Fees aren't returned for refunds.
  const stripeFee = sum([...paid, ...back], (invoice) => invoice.stripeFee);
  const brivelFee = sum([...paid, ...back], (invoice) => invoice.brivelFee);
  const late = asked.filter(
    (invoice) => !['CASH', 'BACS', 'POS'].includes(invoice.paymentType ?? '') && isDeferred(invoice),
  );
  const payers = new Set(late.map(({ deferredById }) => deferredById));
  return {
    totalCount: sum(asked, chargedAmount),
    invoiceCount: invoices.length,
    totalPaidCount: sum(paid, chargedAmount),
    invoicePaidCount: paid.length,
    refundedTotal: sum(refunded, chargedAmount),
    transFee: sumAmounts([stripeFee, brivelFee]),
    moneyReceived: sum([...paid, ...back], netAmountOf),
    totalStripeFee: stripeFee,
    totalBrivelFees: brivelFee,
    totalVat: sumAmounts(invoices.map(vatOwedFor)),
    ...(late.length && {
      deferred: {
        total: sum(late, ({ amount }) => amount),
        invoices: late.length,
        saving: fromMinorUnits(20 * (late.length - payers.size)),
      },
    }),
  };
}

/** What the club has sold of one type of product in a season. Tickets are divided by type of event. */
export interface ProductTypeTotals {
  stripeProductTypeId: number;
  clubSeasonId: number;
  eventType?: EventType;
  items: number;
  amount: number;
  fee: number;
  /** The amount that is left after fees. */
  net: number;
}

/**
 * Adds up the paid invoices by type of product, and subtracts the fees for refunds. Invoices with several types are
 * left out.
 */
export function totalsByProductType(invoices: readonly Invoice[]): ProductTypeTotals[] {
  const groups = new Map<string, Invoice[]>();
  for (const invoice of invoices) {
    const kinds = productTypeIdsOf(invoice);
    const isCounted = isPaymentReceived(invoice) || (isRefundedOrMoved(invoice) && netAmountOf(invoice) < 0);
    if (kinds.length !== 1 || !isCounted || invoice.paidTimestamp < 1) continue;
    const key = [kinds[0], invoice.clubSeasonId, ticketEventType(invoice)].join();
    groups.set(key, [...(groups.get(key) ?? []), invoice]);
  }
  const totals = [...groups.values()].map((some): ProductTypeTotals => {
    const [first] = some as [Invoice];
    const eventType = ticketEventType(first);
    const kept = some.filter(isPaymentReceived);
    return {
      stripeProductTypeId: productTypeIdsOf(first)[0] ?? 0,
      clubSeasonId: first.clubSeasonId,
      ...(eventType && { eventType }),
      items: kept.length,
      amount: sumAmounts(kept.map(chargedAmount)),
      fee: sumAmounts(some.flatMap(({ stripeFee = 0, brivelFee = 0 }) => [stripeFee, brivelFee])),
      net: sumAmounts(some.map(netAmountOf)),
    };
  });
  return totals.sort((one, other) => other.amount - one.amount);
}

/** The types of products in an invoice. A part payment counts as the product that it pays for. */
const productTypeIdsOf = ({ invoiceProducts, creditedTypeId }: Invoice) => [
  ...new Set(invoiceProducts.map(({ stripeProductTypeId }) => creditedTypeId ?? stripeProductTypeId)),
];
const productIdsOf = ({ invoiceProducts, creditedProductId }: Invoice) =>
  invoiceProducts.map(({ stripeProductId }) => creditedProductId ?? stripeProductId);
const ticketEventType = (invoice: Invoice) =>
  productTypeIdsOf(invoice)[0] === ProductType.Ticket ? invoice.invoiceEvent?.eventType : undefined;

/** Whether the member has left the club or hasn't been accepted yet. Treasurers can't see such people. */
export const isForHiddenMember = ({ eventFixtureId, contact }: ReportInvoice): boolean =>
  eventFixtureId < 1 && (!contact || isDeletedMember(contact));

export type ReportSort =
  'fullName' | 'productTitle' | 'paidDate' | 'refundedDate' | 'dueDate' | 'createdDate';

const collator = new Intl.Collator();

/** Sorts the report. Names can be sorted in both directions, but dates always begin with the earliest. */
export function sortedReport(
  invoices: readonly ReportInvoice[],
  key: ReportSort,
  direction: 1 | -1,
): ReportInvoice[] {
  const time: Partial<Record<ReportSort, (invoice: Invoice) => number>> = {
    paidDate: ({ paidTimestamp }) => paidTimestamp,
    refundedDate: ({ refundedTimestamp }) => refundedTimestamp,
    dueDate: ({ paymentDueTimestamp }) => paymentDueTimestamp,
    createdDate: ({ createdTimestamp }) => createdTimestamp,
  };
  const of = time[key];
  if (of) return [...invoices].sort((a, b) => of(a) - of(b));
  const text = ({ contact, productTitle }: ReportInvoice) =>
    key === 'productTitle'
      ? productTitle
      : contact?.lastName
        ? `${contact.lastName} ${contact.firstName}`
        : '';
  return [...invoices].sort(
    (a, b) => direction * (Number(!text(a)) - Number(!text(b)) || collator.compare(text(a), text(b))),
  );
}

/** The club's own accounting reference for the products or, if there is none, the payment provider's id. */
export function accountsReferenceOf(
  { invoiceProducts, stripeTransactionId = '' }: Invoice,
  products: readonly Product[],
): string {
  const noted = invoiceProducts.flatMap(({ stripeProductId: id }) => {
    const product = products.find((one) => soldIds(one).includes(id));
    const option = product?.concessionaryProducts.find(({ stripeProductId }) => stripeProductId === id);
    return option?.accountsReference || product?.accountsReference || [];
  });
  return [...new Set(noted)].join(', ') || stripeTransactionId;
}

/** Whether the money has left the invoice, because it was refunded or moved to another one. */
const isRefundedOrMoved = ({ refundedTimestamp }: Invoice) => refundedTimestamp > -1;
const isRefunded = (invoice: Invoice) => isRefundedOrMoved(invoice) && !invoice.isMoved;
const isCreditNote = (invoice: Invoice) => invoice.paymentType === 'CREDIT' && !isRefunded(invoice);
const isCollectedByHand = (invoice: Invoice) =>
  ['CASH', 'BACS', 'POS'].includes(invoice.paymentType ?? '') && !isRefundedOrMoved(invoice);

/** The amount that the club keeps. For refunds this is negative, because fees aren't returned. */
export const netAmountOf = (invoice: Invoice): number =>
  isRefundedOrMoved(invoice)
    ? -sumAmounts([invoice.stripeFee ?? 0, invoice.brivelFee ?? 0])
    : (invoice.clubIncome ?? 0);

/** The VAT that the club owes for an invoice. Credits and refunds reduce it. */
export function vatOwedFor(invoice: Invoice): number {
  const { paymentType, invoiceProducts, amount, amountVat = 0 } = invoice;
  if (paymentType === 'CREDIT') return -fromMinorUnits(toMinorUnits((invoiceProducts[0]?.vat ?? 0) * amount));
  if (isRefundedOrMoved(invoice)) return -amountVat;
  return isPaid(invoice) && invoice.paidTimestamp > 0 ? amountVat : 0;
}

/**
 * The amounts for a spreadsheet, with credits and refunds in separate columns. The amounts add up to the total of the
 * report.
 */
export function spreadsheetAmounts(row: ReportRow): { amount: number; credits: number; refunds: number } {
  if (isSubTotal(row)) {
    const { totalAmount, credits, refunds } = row;
    return { amount: sumAmounts([totalAmount, -credits]), credits: -credits, refunds: -refunds };
  }
  if (row.isMoved) return { amount: 0, credits: 0, refunds: 0 };
  const amount = chargedAmount(row);
  if (row.paymentType === 'CREDIT') return { amount: 0, credits: -amount, refunds: 0 };
  return { amount, credits: 0, refunds: isRefunded(row) ? -amount : 0 };
}

/** How many days a payment provider needs for a payout: a week, or three business days. */
export type PayoutDays = 7 | 3;

/** Returns a total for each day with payments, except the last day of the range. */
export function dailySubTotals(
  invoices: readonly ReportInvoice[],
  { startDate, endDate }: { startDate: number; endDate: number },
  payoutDays: PayoutDays,
  dates: Pick<DateTimeService, 'fromMillis'>,
): DailySubTotal[] {
  const paid = invoices.filter(({ contact, paidTimestamp }) => contact && paidTimestamp > 0);
  const last = dates.fromMillis(endDate).startOf('day');
  const subTotals: DailySubTotal[] = [];
  for (let day = dates.fromMillis(startDate).startOf('day'); day < last;) {
    // Payments from a weekend are paid out together with Monday's.
    const end = day.plus({ days: payoutDays === 3 && day.weekday > 5 ? 3 : 1 });
    const some = paid.filter(
      ({ paidTimestamp }) => paidTimestamp >= day.toMillis() && paidTimestamp < end.toMillis(),
    );
    if (some.length) {
      const sum = (of: (invoice: Invoice) => number | undefined) =>
        sumAmounts(some.map((invoice) => of(invoice) ?? 0));
      subTotals.push({
        paidTimestamp: end.toMillis() - 10_000,
        totalAmount: sum((invoice) => (invoice.isMoved ? 0 : chargedAmount(invoice))),
        totalClubIncome: sum(({ clubIncome }) => clubIncome),
        totalBrivelFees: sum(({ brivelFee }) => brivelFee),
        totalStripeFee: sum(({ stripeFee }) => stripeFee),
        totalVatAmount: sum(({ amountVat }) => amountVat),
        invoicePaidCount: some.filter(({ isMoved }) => !isMoved).length,
        byHand: sumAmounts(some.filter(isCollectedByHand).map(chargedAmount)),
        credits: sumAmounts(some.filter(isCreditNote).map(chargedAmount)),
        refunds: sumAmounts(some.filter(isRefunded).map(chargedAmount)),
        expected: end.plus({ days: payoutDays - 1 }).toMillis(),
      });
    }
    day = end;
  }
  return subTotals;
}
