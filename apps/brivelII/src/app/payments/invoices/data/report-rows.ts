import type { DateTimeService } from '@app/platform/data/date-time.service';
import { chargedAmount, isPaid, isPaymentReceived } from '@common/invoices';
import { isDeletedMember } from '@common/members';
import { fromMinorUnits, sumAmounts, toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import type { Contact } from '@common/wire/contacts';
import type { EventType } from '@common/wire/events';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Product } from '@common/wire/payments/products';
import { getSellableIds } from '../../products/data/ordered-options';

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
  /** What members have paid in cash, by bank transfer or at a card terminal. No payment provider pays this out. */
  byHand: number;
  /** What was settled by credits. No payment provider pays this out. */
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
  /** Either certain products or certain types of products are selected, but never both. */
  products: readonly Product[];
  productTypeIds: readonly number[];
}

/** Applies the filter. For refunds, all other filters are ignored. */
export function filteredInvoices<Row extends Invoice>(invoices: readonly Row[], filter: ReportFilter): Row[] {
  const matchesPayment = matchesPaymentFilter[filter.payment];
  if (filter.payment === 'refunded') return invoices.filter(matchesPayment);

  const selectedProductIds = new Set(filter.products.flatMap(getSellableIds));
  const matchesProduct = (invoice: Row) =>
    !selectedProductIds.size || productIdsOf(invoice).some((id) => selectedProductIds.has(id));
  const matchesProductType = (invoice: Row) =>
    !filter.productTypeIds.length ||
    productTypeIdsOf(invoice).some((id) => filter.productTypeIds.includes(id));
  return invoices.filter(
    (invoice) =>
      matchesPayment(invoice) &&
      matchesAccount(invoice, filter) &&
      matchesProduct(invoice) &&
      matchesProductType(invoice),
  );
}

function matchesAccount(invoice: Invoice, { payment, accountId }: ReportFilter): boolean {
  if (!accountId) return true;
  if (payment === 'stripe') return invoice.stripeConnectedAccountId === accountId;
  if (payment === 'goCardless') return invoice.goCardlessAccountId === accountId;
  return true;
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
  deferred?: DeferredTotals;
}

interface DeferredTotals {
  total: number;
  /** The number of deferred payments. */
  invoices: number;
  /** The fees that the club saves by collecting several payments from the same person at once. */
  saving: number;
}

/** The fee in pence or cents that is saved for each payment that is collected together with another one. */
const FEE_PER_COLLECTION = 20;

const MANUAL_PAYMENT_TYPES = ['CASH', 'BACS', 'POS'];

export function reportTotals(
  invoices: readonly Invoice[],
  isDeferred: (invoice: Invoice) => boolean,
): ReportTotals {
  // If money was moved to another invoice, it is only counted there.
  const chargedInvoices = invoices.filter((invoice) => invoice.paymentType !== 'CREDIT' && !invoice.isMoved);
  const paidInvoices = chargedInvoices.filter((invoice) => isPaid(invoice) && invoice.paidTimestamp > 0);
  const refundedInvoices = chargedInvoices.filter(isRefunded);
  const deferredInvoices = chargedInvoices.filter(
    (invoice) => !MANUAL_PAYMENT_TYPES.includes(invoice.paymentType ?? '') && isDeferred(invoice),
  );
  // Fees aren't returned when an invoice is refunded or its money is moved.
  const invoicesWithFees = [...paidInvoices, ...invoices.filter(isRefundedOrMoved)];
  const stripeFees = sumAmounts(invoicesWithFees.map(({ stripeFee = 0 }) => stripeFee));
  const brivelFees = sumAmounts(invoicesWithFees.map(({ brivelFee = 0 }) => brivelFee));
  const totals: ReportTotals = {
    totalCount: sumAmounts(chargedInvoices.map(chargedAmount)),
    invoiceCount: invoices.length,
    totalPaidCount: sumAmounts(paidInvoices.map(chargedAmount)),
    invoicePaidCount: paidInvoices.length,
    refundedTotal: sumAmounts(refundedInvoices.map(chargedAmount)),
    transFee: sumAmounts([stripeFees, brivelFees]),
    moneyReceived: sumAmounts(invoicesWithFees.map(netAmountOf)),
    totalStripeFee: stripeFees,
    totalBrivelFees: brivelFees,
    totalVat: sumAmounts(invoices.map(vatOwedFor)),
  };
  if (deferredInvoices.length) {
    totals.deferred = deferredTotals(deferredInvoices);
  }
  return totals;
}

function deferredTotals(deferredInvoices: Invoice[]): DeferredTotals {
  const payerIds = new Set(deferredInvoices.map(({ deferredById }) => deferredById));
  const savedCollections = deferredInvoices.length - payerIds.size;
  return {
    total: sumAmounts(deferredInvoices.map(({ amount }) => amount)),
    invoices: deferredInvoices.length,
    saving: fromMinorUnits(FEE_PER_COLLECTION * savedCollections),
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
  for (const invoice of invoices.filter(countsForProductType)) {
    const [productTypeId] = productTypeIdsOf(invoice);
    const key = [productTypeId, invoice.clubSeasonId, ticketEventType(invoice)].join();
    const group = groups.get(key) ?? [];
    group.push(invoice);
    groups.set(key, group);
  }
  const totals = [...groups.values()].map(productTypeTotals);
  return totals.sort((a, b) => b.amount - a.amount);
}

/** Whether an invoice for a single type of product was paid, or was refunded and has cost the club a fee. */
function countsForProductType(invoice: Invoice): boolean {
  const hasSingleType = productTypeIdsOf(invoice).length === 1;
  const wasEverPaid = invoice.paidTimestamp >= 1;
  const hasCostFee = isRefundedOrMoved(invoice) && netAmountOf(invoice) < 0;
  return hasSingleType && wasEverPaid && (isPaymentReceived(invoice) || hasCostFee);
}

/** Adds up invoices for the same type of product, season and type of event. */
function productTypeTotals(invoices: Invoice[]): ProductTypeTotals {
  const firstInvoice = invoices[0]!;
  const eventType = ticketEventType(firstInvoice);
  const receivedInvoices = invoices.filter((invoice) => isPaymentReceived(invoice));
  const fees = invoices.flatMap(({ stripeFee = 0, brivelFee = 0 }) => [stripeFee, brivelFee]);
  return {
    stripeProductTypeId: productTypeIdsOf(firstInvoice)[0] ?? 0,
    clubSeasonId: firstInvoice.clubSeasonId,
    ...(eventType && { eventType }),
    items: receivedInvoices.length,
    amount: sumAmounts(receivedInvoices.map(chargedAmount)),
    fee: sumAmounts(fees),
    net: sumAmounts(invoices.map(netAmountOf)),
  };
}

/** The types of products in an invoice. A part payment counts as the product that it pays for. */
function productTypeIdsOf({ invoiceProducts, creditedTypeId }: Invoice): number[] {
  const ids = invoiceProducts.map((product) => creditedTypeId ?? product.stripeProductTypeId);
  return [...new Set(ids)];
}

function productIdsOf({ invoiceProducts, creditedProductId }: Invoice): number[] {
  return invoiceProducts.map((product) => creditedProductId ?? product.stripeProductId);
}

/** The type of the event for which the invoice contains a ticket. */
function ticketEventType(invoice: Invoice): EventType | undefined {
  const isForTicket = productTypeIdsOf(invoice)[0] === ProductType.Ticket;
  return isForTicket ? invoice.invoiceEvent?.eventType : undefined;
}

/** Whether the member has left the club or hasn't been accepted yet. Treasurers can't see such people. */
export function isForHiddenMember({ eventFixtureId, contact }: ReportInvoice): boolean {
  const isForEvent = eventFixtureId >= 1;
  const isHidden = !contact || isDeletedMember(contact);
  return isHidden && !isForEvent;
}

export type ReportSort =
  'fullName' | 'productTitle' | 'paidDate' | 'refundedDate' | 'dueDate' | 'createdDate';

const collator = new Intl.Collator();

/** The columns with dates, and the time by which the report is sorted. */
const sortTimes: Partial<Record<ReportSort, (invoice: Invoice) => number>> = {
  paidDate: ({ paidTimestamp }) => paidTimestamp,
  refundedDate: ({ refundedTimestamp }) => refundedTimestamp,
  dueDate: ({ paymentDueTimestamp }) => paymentDueTimestamp,
  createdDate: ({ createdTimestamp }) => createdTimestamp,
};

/** Sorts the report. Names can be sorted in both directions, but dates always begin with the earliest. */
export function sortedReport(
  invoices: readonly ReportInvoice[],
  sortKey: ReportSort,
  direction: 1 | -1,
): ReportInvoice[] {
  const sortTimeOf = sortTimes[sortKey];
  if (sortTimeOf) return [...invoices].sort((a, b) => sortTimeOf(a) - sortTimeOf(b));

  const sortTextOf = ({ contact, productTitle }: ReportInvoice) => {
    if (sortKey === 'productTitle') return productTitle;
    return contact?.lastName ? `${contact.lastName} ${contact.firstName}` : '';
  };
  return [...invoices].sort((a, b) => {
    const [textA, textB] = [sortTextOf(a), sortTextOf(b)];
    const emptyTextsLast = Number(!textA) - Number(!textB);
    return direction * (emptyTextsLast || collator.compare(textA, textB));
  });
}

/** The club's own accounting reference for the products or, if there is none, the payment provider's id. */
export function accountsReferenceOf(
  { invoiceProducts, stripeTransactionId = '' }: Invoice,
  products: readonly Product[],
): string {
  const references = invoiceProducts.flatMap(({ stripeProductId }) => {
    const product = products.find((other) => getSellableIds(other).includes(stripeProductId));
    const concession = product?.concessionaryProducts.find((row) => row.stripeProductId === stripeProductId);
    return concession?.accountsReference || product?.accountsReference || [];
  });
  return [...new Set(references)].join(', ') || stripeTransactionId;
}

/** Whether the money has left the invoice, because it was refunded or moved to another one. */
const isRefundedOrMoved = (invoice: Invoice) => invoice.refundedTimestamp > -1;
const isRefunded = (invoice: Invoice) => isRefundedOrMoved(invoice) && !invoice.isMoved;
const isCreditNote = (invoice: Invoice) => invoice.paymentType === 'CREDIT' && !isRefunded(invoice);

/** Whether a payment was made in cash, by bank transfer or at a card terminal. */
function isCollectedByHand(invoice: Invoice): boolean {
  return MANUAL_PAYMENT_TYPES.includes(invoice.paymentType ?? '') && !isRefundedOrMoved(invoice);
}

/** The amount that the club keeps. For refunds this is negative, because fees aren't returned. */
export function netAmountOf(invoice: Invoice): number {
  if (!isRefundedOrMoved(invoice)) return invoice.clubIncome ?? 0;

  const fees = sumAmounts([invoice.stripeFee ?? 0, invoice.brivelFee ?? 0]);
  return -fees;
}

/** The VAT that the club owes for an invoice. Credits and refunds reduce it. */
export function vatOwedFor(invoice: Invoice): number {
  const { paymentType, invoiceProducts, amount, amountVat = 0 } = invoice;
  if (paymentType === 'CREDIT') {
    const vatRate = invoiceProducts[0]?.vat ?? 0;
    const creditedVat = fromMinorUnits(toMinorUnits(vatRate * amount));
    return -creditedVat;
  }
  if (isRefundedOrMoved(invoice)) return -amountVat;

  const wasPaid = isPaid(invoice) && invoice.paidTimestamp > 0;
  return wasPaid ? amountVat : 0;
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

/** The time between a subtotal and the end of its day. */
const SUBTOTAL_OFFSET_MS = 10_000;

/** Returns a total for each day with payments, except the last day of the range. */
export function dailySubTotals(
  invoices: readonly ReportInvoice[],
  { startDate, endDate }: { startDate: number; endDate: number },
  payoutDays: PayoutDays,
  dates: Pick<DateTimeService, 'fromMillis'>,
): DailySubTotal[] {
  const paidInvoices = invoices.filter(({ contact, paidTimestamp }) => contact && paidTimestamp > 0);
  const lastDay = dates.fromMillis(endDate).startOf('day');
  const subTotals: DailySubTotal[] = [];
  let day = dates.fromMillis(startDate).startOf('day');
  while (day < lastDay) {
    // Payments from a weekend are paid out together with Monday's.
    const isWeekend = day.weekday > 5;
    const joinsMonday = isWeekend && payoutDays === 3;
    const periodStart = day.toMillis();
    const nextDay = day.plus({ days: joinsMonday ? 3 : 1 });
    const periodEnd = nextDay.toMillis();
    const invoicesOfPeriod = paidInvoices.filter(
      ({ paidTimestamp }) => paidTimestamp >= periodStart && paidTimestamp < periodEnd,
    );
    if (invoicesOfPeriod.length) {
      const payoutTime = nextDay.plus({ days: payoutDays - 1 }).toMillis();
      subTotals.push(createSubTotal(invoicesOfPeriod, periodEnd, payoutTime));
    }
    day = nextDay;
  }
  return subTotals;
}

function createSubTotal(invoices: ReportInvoice[], periodEnd: number, payoutTime: number): DailySubTotal {
  // If money was moved to another invoice, it is only counted there.
  const chargedInvoices = invoices.filter(({ isMoved }) => !isMoved);
  return {
    paidTimestamp: periodEnd - SUBTOTAL_OFFSET_MS,
    totalAmount: sumAmounts(chargedInvoices.map(chargedAmount)),
    totalClubIncome: sumAmounts(invoices.map(({ clubIncome = 0 }) => clubIncome)),
    totalBrivelFees: sumAmounts(invoices.map(({ brivelFee = 0 }) => brivelFee)),
    totalStripeFee: sumAmounts(invoices.map(({ stripeFee = 0 }) => stripeFee)),
    totalVatAmount: sumAmounts(invoices.map(({ amountVat = 0 }) => amountVat)),
    invoicePaidCount: chargedInvoices.length,
    byHand: sumAmounts(invoices.filter(isCollectedByHand).map(chargedAmount)),
    credits: sumAmounts(invoices.filter(isCreditNote).map(chargedAmount)),
    refunds: sumAmounts(invoices.filter(isRefunded).map(chargedAmount)),
    expected: payoutTime,
  };
}
