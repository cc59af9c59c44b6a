/*
 * Checks the summary of due payments, the guest list and the membership check with small handmade
 * invoices, without services or a server. `invoice` builds them with due dates relative to now,
 * `rules` decides from plain fields what counts as settled, deferred or paid monthly, and `ids`
 * reduces results to numbers that are easy to compare. The tables vary one condition per row.
 */
import { ProductType } from '@common/product-type';
import { HOUR_MS } from '@common/time';
import type { MembershipCheck } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason, Product } from '@common/wire/payments/products';
import { expect, it } from 'vitest';
import { checkMembership } from './membership-status';
import { createPaymentsDueSummary, guestsOf, type SettledFilter } from './payments-due';

/**
 * Negative hours make an invoice due already, and zero counts as due too. The cast allows leaving
 * out fields that the tested functions don't need; `fields` comes last and so overrides the
 * defaults.
 */
const invoice = (stripeInvoiceId: number, hours: number, fields: Partial<Invoice> = {}): Invoice =>
  ({
    stripeInvoiceId,
    paymentDueTimestamp: Date.now() + hours * HOUR_MS,
    paidTimestamp: -1,
    refundedTimestamp: -1,
    goCardlessStatus: null,
    stripeConnectedAccountId: 5,
    invoiceProducts: [],
    stripeInvoiceItems: [],
    ...fields,
  }) as unknown as Invoice;
/**
 * Any status settles an invoice here, so a deferred one is also settled.
 */
const rules = {
  isSettled: ({ goCardlessStatus }: Invoice) => !!goCardlessStatus,
  isDeferred: ({ goCardlessStatus }: Invoice) => goCardlessStatus === 'DEFERRED',
  isAutoPayable: ({ notes }: Invoice) => notes === 'monthly',
};
const ids = (invoices: Invoice[]) => invoices.map(({ stripeInvoiceId }) => stripeInvoiceId);

it('doesn’t count a credit as a payment due', () => {
  const credit = { invoiceProducts: [{ stripeProductTypeId: ProductType.Credit }] } as Partial<Invoice>;
  const summary = createPaymentsDueSummary([invoice(1, -1, credit)], [], rules);
  // The credit is still listed as due. It isn't settled under these rules, so the zero shows that
  // it isn't owed.
  expect([ids(summary.dueInvoices), summary.paymentsDueCountNotPending]).toEqual([[1], 0]);
});

// The upcoming column is sorted by due date: invoice 4 is due in 5 hours and comes before 3, due
// in 9. With "only", invoice 4 is in both columns, because settled invoices are listed together
// whatever their date.
it.each<[SettledFilter, number[], number[]]>([
  ['shown', [1, 2], [4, 3]],
  ['hidden', [1], [3]],
  ['only', [2, 4], [4]],
])('lists payments due when settled ones are %s', (settled, due, upcoming) => {
  const status = { goCardlessStatus: 'PENDING' };
  const invoices = [invoice(1, -1), invoice(2, -2, status), invoice(3, 9), invoice(4, 5, status)];
  const summary = createPaymentsDueSummary(invoices, [], rules, settled);
  expect([ids(summary.dueInvoices), ids(summary.upcomingInvoices)]).toEqual([due, upcoming]);
  // The filter doesn't affect this list: 1 and 2 are past their date in every row.
  expect(ids(summary.onlyDueInvoices)).toEqual([1, 2]);
  // The first count follows the filtered list. The second stays 1, as invoice 2 is settled and the
  // others aren't due yet.
  expect([summary.paymentsDueCount, summary.paymentsDueCountNotPending]).toEqual([due.length, 1]);
});

// An empty list has no account at all, and exactly one is needed, so the last row is false.
it.each<[string, Partial<Invoice>[], boolean]>([
  ['one account', [{}, {}], true],
  ['two accounts', [{}, { stripeConnectedAccountId: 6 }], false],
  ['a team to choose', [{ invoiceProducts: [{ boughtContactLabelIds: [3] }] as never }], false],
  ['nothing due', [], false],
])('finds out whether invoices can be paid together: %s', (_, fields, together) => {
  const invoices = fields.map((one, at) => invoice(at + 1, -1, one));
  expect(createPaymentsDueSummary(invoices, [], rules).sameSellerAccounts).toBe(together);
});

// The mark is added only when it applies, so it is otherwise undefined and not false. A first
// instalment in progress already counts as enough.
it.each([
  [{}, true],
  [{ goCardlessStatus: 'PENDING' }, undefined],
  [{ paidTimestamp: 5 }, undefined],
])('marks a later instalment while the first one is %j', (first, isMarked) => {
  const plan = [invoice(1, -1, first), invoice(2, 9, { firstInstalmentInvoiceId: 1 })];
  expect(createPaymentsDueSummary(plan, [], rules).upcomingInvoices[0]?.firstInvoiceNotPaid).toBe(isMarked);
});

it('reports deferred payments, unless they are paid monthly', () => {
  const later = { deferred: 5, goCardlessStatus: 'DEFERRED' };
  const has = (fields: Partial<Invoice>) =>
    createPaymentsDueSummary([invoice(1, -1, { ...later, ...fields })], [], rules)
      .outstandingDeferredPayments;
  // The second is paid monthly and the third has a payment time above zero, so neither is
  // outstanding.
  expect([has({}), has({ notes: 'monthly' }), has({ paidTimestamp: 9 })]).toEqual([true, false, false]);
});

it('lists the guests of an invoice, without those who have no name', () => {
  const contact = { userAccountId: 7 } as never;
  // Account 7 is found as a contact. Account 0 isn't looked up and falls back on the name in its
  // notes; -1 has no name either and is dropped.
  const items = [{ userAccountId: 7 }, { userAccountId: 0, notes: 'Aunt May' }, { userAccountId: -1 }];
  const shared = invoice(1, 0, { stripeInvoiceItems: items as never });
  expect(guestsOf(shared, (id) => (id === 7 ? contact : undefined))).toEqual([
    { userAccountId: 7, user: { contact }, name: '' },
    { userAccountId: 0, user: null, name: 'Aunt May' },
  ]);
});

const paid = { paidTimestamp: 5, paymentType: 'CASH', paidById: 9 } as const;
// In the last row the first instalment is paid and the second isn't, so the person is a member and
// overdue at once. A refund ends the membership but leaves nothing overdue.
it.each<[string, Partial<Invoice>[], Partial<MembershipCheck>]>([
  ['paid', [paid], { hasMembership: true, overdue: false, productIds: [11, 1], productTitle: 'Student' }],
  ['refunded', [{ ...paid, refundedTimestamp: 6 }], { hasMembership: false, overdue: false }],
  ['never paid', [{}], { hasMembership: false, overdue: true }],
  ['paid in part', [paid, { firstInstalmentInvoiceId: 1 }], { hasMembership: true, overdue: true }],
])('recognises a member whose membership was %s', (_, fields, expected) => {
  const line = { stripeProductId: 11, title: 'Student' };
  // All are 25 hours past their date. Numbering starts at 1, so `firstInstalmentInvoiceId: 1`
  // refers to the first invoice of the row.
  const own = fields.map((one, at) => invoice(at + 1, -25, { invoiceProducts: [line] as never, ...one }));
  // Product 11 is a concession of product 1. Buying it therefore yields both ids, 11 and then 1,
  // while the title stays that of the line bought.
  const products = [{ stripeProductId: 1, concessionaryProducts: [{ stripeProductId: 11 }] }] as Product[];
  const season = { clubSeason: {} as ClubSeason, products };
  expect(checkMembership(own, true, rules.isSettled, season)).toMatchObject({
    ...expected,
    notRequired: false,
  });
});
