/*
 * Checks the money arithmetic and the rules for invoices, from rounding and instalments to
 * receiving accounts and sale periods. Most tests are tables whose rows name only the fields that
 * matter. In timestamps, -1 means that something hasn't happened or has no limit.
 */
import { expect, it } from 'vitest';
import {
  hasSinglePrice,
  includedTax,
  instalmentNumber,
  isOnSale,
  isOwed,
  planTotal,
  receivingAccounts,
} from './invoices';
import { isValidPrice, roundToPayableAmount, sumAmounts, toMinorUnits } from './money';
import { ProductType } from './product-type';
import type { Invoice, InvoiceProduct } from './wire/payments/invoices';

// 1.005 * 100 is slightly below 100.5 in floating point, so plain rounding would give 100 instead
// of 101.
it.each([
  [0.1, 10],
  [1.005, 101],
  [-1.005, -101],
  [19.99, 1999],
  [1e-7, 0],
])('converts %f to pence, and rounds halves away from zero', (amount, minor) => {
  // `toBe` tells -0 from 0. Adding 0 turns a -0 into 0.
  expect(toMinorUnits(amount) + 0).toBe(minor);
});

it('adds amounts to the penny', () => {
  expect(sumAmounts([0.1, 0.2])).toBe(0.3);
  expect(sumAmounts(Array.from({ length: 1000 }, () => 1.1))).toBe(1100);
  // 9.99 / 1.2 is 8.325, which rounds to 8.33 and leaves a tax of 1.66.
  expect([includedTax(12, 0.2), includedTax(9.99, 0.2), includedTax(5)]).toEqual([2, 1.66, 0]);
  // The last of these clubs hasn't chosen a currency.
  expect(['gbp', 'jpy', 'na'].map((currency) => roundToPayableAmount(90.909, currency))).toEqual([
    90.91, 91, 90.91,
  ]);
  expect([8, 0, -1, 1.005, NaN, '8'].map(isValidPrice)).toEqual([true, true, false, false, false, false]);
});

it.each<[string, object, boolean]>([
  ['a new invoice', {}, true],
  ['a deferred invoice', { goCardlessStatus: 'DEFERRED' }, true],
  ['an invoice that a bank refused', { goCardlessStatus: 'FAILED' }, true],
  ['a paid invoice', { paidTimestamp: 5 }, false],
  ['a refunded invoice', { paidTimestamp: 5, refundedTimestamp: 6 }, false],
  ['an invoice that a bank is collecting', { goCardlessStatus: 'PENDING' }, false],
  ['an invoice that is being charged', { inProgress: true }, false],
  ['a credit', { invoiceProducts: [{ stripeProductTypeId: ProductType.Credit }] }, false],
  ['a ticket', { invoiceProducts: [{ stripeProductTypeId: ProductType.Ticket }] }, true],
  [
    'a ticket for a cancelled event',
    {
      invoiceProducts: [{ stripeProductTypeId: ProductType.Ticket }],
      invoiceEvent: { cancelledDate: 5 },
    },
    false,
  ],
])('decides whether %s is owed', (_, fields, isTheirs) => {
  // These defaults describe an unpaid invoice, and each row overrides some of them. `isOwed`
  // compares with -1 exactly, so a missing timestamp would make every row false.
  const asked = { paidTimestamp: -1, refundedTimestamp: -1, invoiceProducts: [] };
  expect(isOwed({ ...asked, ...fields } as unknown as Invoice)).toBe(isTheirs);
});

it('notices when members of a family pay different prices', () => {
  // The numbers become product ids, while the cost stays 5. `hasSinglePrice` compares id and cost
  // together, so products 1 and 2 count as different prices.
  const order = (...prices: number[]) => ({
    invoiceProducts: [],
    stripeInvoiceItems: prices.map((stripeInvoiceProductId) => ({
      userAccountId: 0,
      stripeInvoiceProduct: { stripeInvoiceProductId, cost: 5 } as InvoiceProduct,
    })),
  });
  expect([order(1), order(1, 1), order(1, 2, 1)].map(hasSinglePrice)).toEqual([true, true, false]);
});

it('calculates the total of a plan and the number of an instalment', () => {
  const plan = { cost: 60.1, instalmentCost: 60.2, instalmentCount: 3 };
  // 60.10 + 2 * 60.20 = 180.50. With one instalment, `instalmentCost` is ignored.
  expect([planTotal(plan), planTotal({ ...plan, instalmentCount: 1 })]).toEqual([180.5, 60.1]);
  const number = (firstInstalmentInvoiceId: number) =>
    instalmentNumber({ stripeInvoiceId: 12, firstInstalmentInvoiceId });
  // An id of 0 means that there is no plan. Otherwise the number follows from consecutive ids: 12
  // - 10 + 1 = 3.
  expect([number(0), number(10)]).toEqual([1, 3]);
});

// A missing account falls back to the club's own one, whereas 0 rules out that way to pay.
it.each([
  ['goes to the club', {}, [4, 5]],
  ['is paid to the club directly', { card: 0, debit: 0 }, [0, 0]],
  ['goes to an account of its own', { card: 7, debit: 8 }, [7, 8]],
  ['is paid by direct debit only', { card: 0, debit: 5 }, [0, 5]],
  ['is paid by card only', { card: 4, debit: 0 }, [4, 0]],
])(
  'finds the accounts for a product that %s',
  (_, { card, debit }: { card?: number; debit?: number }, goal) => {
    const of = { stripeConnectedAccountId: card, goCardlessAccountId: debit };
    const club = { stripeConnectedAccountId: 4, goCardlessAccountId: 5 };
    expect(Object.values(receivingAccounts(of, club))).toEqual(goal);
    // If the club has no account of a kind, the product's own one isn't used either, so even 7 and
    // 8 give 0.
    expect(Object.values(receivingAccounts(of, { stripeConnectedAccountId: -1 }))).toEqual([0, 0]);
  },
);

// The current time is 10 in all rows. The last product is within its period, but deleted.
it.each([
  [-1, -1, -1, true],
  [5, -1, -1, true],
  [11, -1, -1, false],
  [-1, 9, -1, false],
  [5, 15, 7, false],
])('is on sale from %i until %i, deleted at %i: %s', (from, until, deletedTimestamp, isSold) => {
  const sale = { availableFromTimestamp: from, availableUntilTimestamp: until, deletedTimestamp };
  expect(isOnSale(sale, 10)).toBe(isSold);
});
