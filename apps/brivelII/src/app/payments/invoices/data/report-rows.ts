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

/** An invoice with whom it concerns, as far as they are known. */
export interface ReportInvoice extends Invoice {
  productTitle: string;
  /** Who took the money in hand. */
  collectedByContact?: Contact;
}

/** What was paid on a day, or over a weekend, and when a provider is expected to pay it out. */
export interface DailySubTotal {
  /** When the day ends, so that it stands after its invoices. */
  paidTimestamp: number;
  totalAmount: number;
  totalClubIncome: number;
  totalBrivelFees: number;
  totalStripeFee: number;
  totalVatAmount: number;
  invoicePaidCount: number;
  expected: number;
  /** Parts of the amount that no provider pays out: taken by hand, settled by credits, and given back. */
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

const passes: Record<PaymentFilter, (invoice: Invoice) => boolean> = {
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
  /** Of a provider; it matters only among what came by that one. */
  accountId?: number;
  /** Products, or kinds of them, never both. */
  products: readonly Product[];
  productTypeIds: readonly number[];
}

/** What was refunded is all shown, whatever else is chosen. */
export function filteredInvoices<One extends Invoice>(invoices: readonly One[], filter: ReportFilter): One[] {
  const { payment, accountId, products, productTypeIds } = filter;
  if (payment === 'refunded') return invoices.filter(passes.refunded);
  const ids = new Set(products.flatMap(soldIds));
  return invoices.filter((invoice) => {
    const kinds = kindsOf(invoice);
    const account = payment === 'stripe' ? invoice.stripeConnectedAccountId : invoice.goCardlessAccountId;
    const isOfAccount =
      !accountId || (payment !== 'stripe' && payment !== 'goCardless') || account === accountId;
    return (
      passes[payment](invoice) &&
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
  /** What the club gets in the end. */
  moneyReceived: number;
  totalStripeFee: number;
  totalBrivelFees: number;
  totalVat: number;
  /** Put off. Several of one payer are taken at once, which saves fees. */
  deferred?: { total: number; invoices: number; saving: number };
}

export function reportTotals(
  invoices: readonly Invoice[],
  isDeferred: (invoice: Invoice) => boolean,
): ReportTotals {
  // What was moved is counted where its money is.
  const asked = invoices.filter((invoice) => invoice.paymentType !== 'CREDIT' && !invoice.isMoved);
  const paid = asked.filter((invoice) => isPaid(invoice) && invoice.paidTimestamp > 0);
  const refunded = asked.filter(isRefunded);
  const back = invoices.filter(isBack);
  const sum = (some: readonly Invoice[], of: (invoice: Invoice) => number | undefined) =>
    sumAmounts(some.map((invoice) => of(invoice) ?? 0));
  // What went back cost its fees all the same.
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
    moneyReceived: sum([...paid, ...back], netOf),
    totalStripeFee: stripeFee,
    totalBrivelFees: brivelFee,
    totalVat: sumAmounts(invoices.map(taxOf)),
    ...(late.length && {
      deferred: {
        total: sum(late, ({ amount }) => amount),
        invoices: late.length,
        saving: fromMinorUnits(20 * (late.length - payers.size)),
      },
    }),
  };
}

/** What the club sold of one kind in a season; of tickets, for one kind of event. */
export interface KindTotals {
  stripeProductTypeId: number;
  clubSeasonId: number;
  eventType?: EventType;
  items: number;
  amount: number;
  fee: number;
  /** What the club keeps. */
  net: number;
}

/** Of what was paid, less the fees for what went back. An invoice for several kinds is counted with none. */
export function totalsByKind(invoices: readonly Invoice[]): KindTotals[] {
  const groups = new Map<string, Invoice[]>();
  for (const invoice of invoices) {
    const kinds = kindsOf(invoice);
    const isCounted = isPaymentReceived(invoice) || (isBack(invoice) && netOf(invoice) < 0);
    if (kinds.length !== 1 || !isCounted || invoice.paidTimestamp < 1) continue;
    const key = [kinds[0], invoice.clubSeasonId, ticketFor(invoice)].join();
    groups.set(key, [...(groups.get(key) ?? []), invoice]);
  }
  const totals = [...groups.values()].map((some): KindTotals => {
    const [first] = some as [Invoice];
    const eventType = ticketFor(first);
    const kept = some.filter(isPaymentReceived);
    return {
      stripeProductTypeId: kindsOf(first)[0] ?? 0,
      clubSeasonId: first.clubSeasonId,
      ...(eventType && { eventType }),
      items: kept.length,
      amount: sumAmounts(kept.map(chargedAmount)),
      fee: sumAmounts(some.flatMap(({ stripeFee = 0, brivelFee = 0 }) => [stripeFee, brivelFee])),
      net: sumAmounts(some.map(netOf)),
    };
  });
  return totals.sort((one, other) => other.amount - one.amount);
}

/** A part payment belongs to what it was for. */
const kindsOf = ({ invoiceProducts, creditedTypeId }: Invoice) => [
  ...new Set(invoiceProducts.map(({ stripeProductTypeId }) => creditedTypeId ?? stripeProductTypeId)),
];
const productIdsOf = ({ invoiceProducts, creditedProductId }: Invoice) =>
  invoiceProducts.map(({ stripeProductId }) => creditedProductId ?? stripeProductId);
const ticketFor = (invoice: Invoice) =>
  kindsOf(invoice)[0] === ProductType.Ticket ? invoice.invoiceEvent?.eventType : undefined;

/** Somebody who paid has left the club, or still waits to be let in, of whom treasurers aren't told. */
export const concernsDeleted = ({ eventFixtureId, contact }: ReportInvoice): boolean =>
  eventFixtureId < 1 && (!contact || isDeletedMember(contact));

export type ReportSort =
  'fullName' | 'productTitle' | 'paidDate' | 'refundedDate' | 'dueDate' | 'createdDate';

const collator = new Intl.Collator();

/** Names go either way, days always forwards. */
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

/** What the club has noted of what was sold, for its own accounts; without that, how the provider calls the payment. */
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

/** Its money isn't there any more: it went back to who paid, or to another invoice of theirs. */
const isBack = ({ refundedTimestamp }: Invoice) => refundedTimestamp > -1;
const isRefunded = (invoice: Invoice) => isBack(invoice) && !invoice.isMoved;
const isCreditNote = (invoice: Invoice) => invoice.paymentType === 'CREDIT' && !isRefunded(invoice);
const isByHand = (invoice: Invoice) =>
  ['CASH', 'BACS', 'POS'].includes(invoice.paymentType ?? '') && !isBack(invoice);

/** What the club has of it in the end. What went back cost its fees all the same. */
export const netOf = (invoice: Invoice): number =>
  isBack(invoice) ? -sumAmounts([invoice.stripeFee ?? 0, invoice.brivelFee ?? 0]) : (invoice.clubIncome ?? 0);

/** What it adds to the tax that the club owes: what was credited or went back makes that less. */
export function taxOf(invoice: Invoice): number {
  const { paymentType, invoiceProducts, amount, amountVat = 0 } = invoice;
  if (paymentType === 'CREDIT') return -fromMinorUnits(toMinorUnits((invoiceProducts[0]?.vat ?? 0) * amount));
  if (isBack(invoice)) return -amountVat;
  return isPaid(invoice) && invoice.paidTimestamp > 0 ? amountVat : 0;
}

/** For a spreadsheet: what was asked adds up to the report's total, and what was credited or went back stands beside it. */
export function spreadAmounts(row: ReportRow): { amount: number; credits: number; refunds: number } {
  if (isSubTotal(row)) {
    const { totalAmount, credits, refunds } = row;
    return { amount: sumAmounts([totalAmount, -credits]), credits: -credits, refunds: -refunds };
  }
  if (row.isMoved) return { amount: 0, credits: 0, refunds: 0 };
  const amount = chargedAmount(row);
  if (row.paymentType === 'CREDIT') return { amount: 0, credits: -amount, refunds: 0 };
  return { amount, credits: 0, refunds: isRefunded(row) ? -amount : 0 };
}

/** The days that a provider takes to pay out: a week, or three business days. */
export type PayoutDays = 7 | 3;

/** One for each day on which somebody paid, without the last day of the range. */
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
    // Weekends are paid out together with the Monday after them.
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
        byHand: sumAmounts(some.filter(isByHand).map(chargedAmount)),
        credits: sumAmounts(some.filter(isCreditNote).map(chargedAmount)),
        refunds: sumAmounts(some.filter(isRefunded).map(chargedAmount)),
        expected: end.plus({ days: payoutDays - 1 }).toMillis(),
      });
    }
    day = end;
  }
  return subTotals;
}
