/*
 * Checks the calculations behind the payment report: totals, filters, daily payouts, spreadsheet
 * amounts and accounting references. The tests build their invoices with one helper and override
 * only the fields that matter, so the expected numbers follow from its defaults. Several tests
 * compare two calculations with each other, because the table, its totals and the spreadsheet have
 * to agree.
 */
import { sumAmounts } from '@common/money';
import type { Contact } from '@common/wire/contacts';
import type { Product } from '@common/wire/payments/products';
import { DateTime } from 'luxon';
import { expect, it } from 'vitest';
import {
  accountsReferenceOf,
  dailySubTotals,
  filteredInvoices,
  netAmountOf,
  type PayoutDays,
  type ReportFilter,
  type ReportInvoice,
  reportTotals,
  spreadsheetAmounts,
  totalsByProductType,
  vatOwedFor,
} from './report-rows';

const contact = { firstName: 'Noor', lastName: 'Haddad' } as Contact;
/**
 * An unpaid invoice by default, as -1 means that there is no date. The cash amount of 10 differs
 * from the 12 charged, so a total reveals which of them was used. Given fields replace the
 * defaults completely, including the whole list of products.
 */
const invoice = (fields: Partial<ReportInvoice> = {}): ReportInvoice =>
  ({
    amount: 12,
    amountCash: 10,
    paidTimestamp: -1,
    refundedTimestamp: -1,
    paymentType: null,
    contact,
    invoiceProducts: [{ stripeProductId: 1, stripeProductTypeId: 1000 }],
    ...fields,
  }) as unknown as ReportInvoice;
/**
 * The numbers belong together: 12 less the fees of 0.8 and 0.2 leaves the club an income of 11.
 */
const paid = {
  paidTimestamp: 5,
  paymentType: 'STRIPE',
  clubIncome: 11,
  stripeFee: 0.8,
  brivelFee: 0.2,
  amountVat: 2,
} as const;

it('adds up the invoices, payments, refunds and fees', () => {
  const credit = {
    paymentType: 'CREDIT',
    paidTimestamp: 5,
    amount: 10,
    invoiceProducts: [{ vat: 0.2 }],
  } as never;
  const totals = reportTotals(
    [
      invoice({ ...paid, paymentType: 'CASH', stripeFee: 0, brivelFee: 0, clubIncome: 10 }),
      invoice({ ...paid, refundedTimestamp: 9 }),
      invoice(credit),
      invoice(),
    ],
    () => false,
  );
  // The money received is the 10 in cash less the fees of 1 for the refunded payment, which gives
  // 9. The credit and the refunded invoice don't count as paid, so one paid invoice remains.
  expect(totals).toEqual({
    totalCount: 34,
    invoiceCount: 4,
    totalPaidCount: 10,
    invoicePaidCount: 1,
    refundedTotal: 12,
    transFee: 1,
    moneyReceived: 9,
    totalStripeFee: 0.8,
    totalBrivelFees: 0.2,
    totalVat: -2,
  });
});

it('counts money only once if it was moved to another invoice, and its fee as well', () => {
  // The moved invoice keeps its fees of 1 but has no income, while the part that received the
  // money has an income of 12 and no fees. Together they give 11.
  const moved = invoice({ ...paid, refundedTimestamp: 9, isMoved: true, clubIncome: 0, amountVat: 0 });
  const part = invoice({ ...paid, stripeFee: 0, brivelFee: 0, clubIncome: 12 });
  const all = [moved, part];
  expect(reportTotals(all, () => false)).toMatchObject({
    totalCount: 12,
    totalPaidCount: 12,
    refundedTotal: 0,
    transFee: 1,
    moneyReceived: 11,
  });
  expect(all.map(spreadsheetAmounts).map(({ amount, refunds }) => [amount, refunds])).toEqual([
    [0, 0],
    [12, 0],
  ]);
  // Moved money has a refund date as well, but it must not be listed as a refund.
  const filter = { payment: 'refunded', products: [], productTypeIds: [] } as const;
  expect(filteredInvoices(all, filter)).toEqual([]);
});

it('adds up payments by type of product, and tickets by type of event', () => {
  const ticket = { invoiceProducts: [{ stripeProductTypeId: 1020 }] as never, clubSeasonId: 7, ...paid };
  const of = (eventType: string) => ({ invoiceEvent: { eventType } as never });
  // An invoice with two types of product can't be assigned to one of them, so it appears in none
  // of the expected rows.
  const both = { invoiceProducts: [{ stripeProductTypeId: 1000 }, { stripeProductTypeId: 1040 }] as never };
  const totals = totalsByProductType([
    invoice({ ...ticket, ...of('Social') }),
    invoice({ ...ticket, ...of('Social') }),
    invoice({ ...ticket, ...of('Training') }),
    // A part payment of a match fee is stored as a credit.
    invoice({
      ...paid,
      clubSeasonId: 6,
      creditedTypeId: 1000,
      invoiceProducts: [{ stripeProductId: -1, stripeProductTypeId: 1060 }] as never,
    }),
    // Fees aren't returned when an invoice is refunded or its money is moved.
    invoice({ ...paid, refundedTimestamp: 9, clubSeasonId: 6 }),
    invoice(),
    invoice({ ...paid, ...both }),
  ]);
  // In the last row, the part payment counts under the type it was credited to, 1000 instead of
  // 1060. The refunded invoice adds only its fee: one item of 12, fees of 2, net 10.
  const one = { items: 1, amount: 12, fee: 1, net: 11 };
  expect(totals).toEqual([
    {
      stripeProductTypeId: 1020,
      clubSeasonId: 7,
      eventType: 'Social',
      items: 2,
      amount: 24,
      fee: 2,
      net: 22,
    },
    { stripeProductTypeId: 1020, clubSeasonId: 7, eventType: 'Training', ...one },
    { stripeProductTypeId: 1000, clubSeasonId: 6, ...one, fee: 2, net: 10 },
  ]);
});

// Two of the three invoices share a deferredById, so two collections replace three and one charge
// of 0.2 is saved. The invoice paid by bank transfer isn't counted.
it('calculates what it saves to collect several deferred payments at once', () => {
  const deferred = [1, 1, 2].map((deferredById) => invoice({ deferredById }));
  const byHand = invoice({ deferredById: 3, paymentType: 'BACS' });
  expect(reportTotals([...deferred, byHand], () => true).deferred).toEqual({
    total: 36,
    invoices: 3,
    saving: 0.2,
  });
});

const rows = [
  invoice({ reference: 'a', paymentType: 'STRIPE', stripeConnectedAccountId: 5 }),
  invoice({ reference: 'b', paymentType: 'CASH', stripeConnectedAccountId: 6 }),
  invoice({
    reference: 'c',
    paymentType: 'STRIPE',
    stripeConnectedAccountId: 6,
    refundedTimestamp: 9,
    invoiceProducts: [{ stripeProductId: 21, stripeProductTypeId: 1001 }] as never,
  }),
];
// Two cases ignore part of the filter. Cash is found for account 5 although its invoice names
// account 6, and refunds are found although their type isn't 1000. Choosing product 20 also finds
// its concession 21.
it.each<[Partial<ReportFilter>, string]>([
  [{}, 'abc'],
  [{ payment: 'stripe', accountId: 5 }, 'a'],
  [{ payment: 'cashOnly', accountId: 5 }, 'b'],
  [{ products: [{ stripeProductId: 20, concessionaryProducts: [{ stripeProductId: 21 }] }] as never }, 'c'],
  [{ productTypeIds: [1000] }, 'ab'],
  [{ payment: 'refunded', productTypeIds: [1000] }, 'c'],
])('filters a report by %j', (filter, found) => {
  const all: ReportFilter = { payment: 'all', products: [], productTypeIds: [], ...filter };
  expect(
    filteredInvoices(rows, all)
      .map(({ reference }) => reference)
      .join(''),
  ).toBe(found);
});

// 1 June 2026 is a Monday.
const on = (day: number, hour = 0) => DateTime.fromObject({ year: 2026, month: 6, day, hour }).toMillis();
const dates = { fromMillis: (time: number) => DateTime.fromMillis(time) };
// Each pair is the day of the payments and the day of the payout, so 5-8 means that Friday's money
// is expected on Monday. With a payout after three days, the 6th and 7th have no row of their own,
// and Monday's row follows even if the range ends on Sunday.
it.each<[string, PayoutDays, number, number, string]>([
  ['each day of a week', 7, 1, 8, '1-8 2-9 3-10 4-11 5-12 6-13 7-14'],
  ['a weekend with the Monday after it', 3, 1, 8, '1-4 2-5 3-6 4-7 5-8 8-11'],
  ['a range that ends on a Sunday', 3, 1, 7, '1-4 2-5 3-6 4-7 5-8 8-11'],
  ['a range that begins on a Sunday', 3, 7, 8, '9-12'],
  ['nothing for one day', 7, 1, 1, ''],
])('adds up %s, with the expected day of the payout', (_, payout, from, to, expected) => {
  // One payment on each of the first nine days of June, so the range alone decides which days are
  // found.
  const all = Array.from({ length: 9 }, (_none, at) => invoice({ ...paid, paidTimestamp: on(at + 1) }));
  const range = { startDate: on(from), endDate: on(to, 23) };
  const found = dailySubTotals(all, range, payout, dates).map((row) =>
    [row.paidTimestamp, row.expected].map((time) => DateTime.fromMillis(time).day).join('-'),
  );
  expect(found.join(' ')).toBe(expected);
});

it('exports amounts that add up to the total, with separate credits and refunds', () => {
  const all = [
    invoice(paid),
    invoice({ ...paid, paymentType: 'CASH' }),
    invoice({ ...paid, refundedTimestamp: 9 }),
    invoice({ ...paid, paymentType: 'CREDIT', clubIncome: 0 }),
    invoice(),
  ];
  // Credits and refunds are exported as negative numbers, hence the -12 expected for each.
  const sum = (key: 'amount' | 'credits' | 'refunds') =>
    all.map(spreadsheetAmounts).reduce((total, row) => total + row[key], 0);
  const { moneyReceived, totalCount, totalPaidCount, totalVat } = reportTotals(all, () => false);
  expect(sumAmounts(all.map(netAmountOf))).toBe(moneyReceived);
  expect(sumAmounts(all.map(vatOwedFor))).toBe(totalVat);
  expect([sum('amount'), sum('credits'), sum('refunds')]).toEqual([totalCount, -12, -12]);
  // The payment by card counts with 12 and the one in cash with its cash amount of 10.
  expect(totalPaidCount).toBe(22);
});

// Product 2 is a concession without a reference and takes that of its full price, while product 3
// has its own. Product 4 has none at all, so the id of the transaction is used.
it.each([
  [1, 'CLUB-10'],
  [2, 'CLUB-10'],
  [3, 'STUDENTS'],
  [4, 'payment_7'],
])('returns the club’s accounting reference for product %i', (stripeProductId, reference) => {
  const [full, students] = [{ stripeProductId: 2 }, { stripeProductId: 3, accountsReference: 'STUDENTS' }];
  const products = [
    { stripeProductId: 1, accountsReference: 'CLUB-10', concessionaryProducts: [full, students] },
    { stripeProductId: 4, concessionaryProducts: [] },
  ] as unknown as Product[];
  const sold = { invoiceProducts: [{ stripeProductId }], stripeTransactionId: 'payment_7' };
  expect(accountsReferenceOf(invoice(sold as never), products)).toBe(reference);
});
