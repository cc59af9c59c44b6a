/*
 * Checks how invoices are given a status and how members are sorted into groups with their
 * amounts. Small factories build the invoices and members, and each test changes just the fields
 * that matter to it. The groups are then reduced to short strings, so that an expectation shows
 * group order, row order and totals at once.
 */
import { DAY_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import { expect, it } from 'vitest';
import { groupByMembershipStatus, groupByPassStatus, invoiceStateOf } from './payment-groups';

/**
 * The tested functions read the clock themselves a little later, so due dates lie whole days away
 * from this moment.
 */
const now = Date.now();
/**
 * Without changes, this is an unpaid invoice of 10 that was due two days ago, and therefore
 * overdue.
 */
const invoice = (fields: Partial<Invoice> = {}): Invoice =>
  ({
    userAccountId: 1,
    amount: 10,
    paidTimestamp: -1,
    refundedTimestamp: -1,
    paymentType: null,
    paymentDueTimestamp: now - 2 * DAY_MS,
    invoiceProducts: [],
    stripeInvoiceItems: [],
    ...fields,
  }) as Partial<Invoice> as Invoice;
const paid = invoice({ paidTimestamp: now - 2 * DAY_MS, paymentType: 'STRIPE' });
/**
 * The id matches that of the invoices, since a row counts only this person's share.
 */
const holder = (lastName: string, invoices: Invoice[]) => ({
  contact: { userAccountId: 1, firstName: 'A', lastName } as Contact,
  invoices,
});
const shown = (groups: ReturnType<typeof groupByPassStatus>) =>
  groups.map(({ group, rows }) => [
    group,
    ...rows.map((row) => `${row.contact.lastName} ${row.totalAmount}`),
  ]);

// The order of the checks matters here: a refund outranks the payment, and a deleted invoice is
// still overdue once its due date has passed.
it.each([
  ['paid', paid],
  ['refunded', { ...paid, refundedTimestamp: now }],
  ['moved', { ...paid, refundedTimestamp: now, isMoved: true }],
  ['overdue', invoice()],
  ['overdue', invoice({ deletedTimestamp: now })],
  ['deleted', invoice({ deletedTimestamp: now, paymentDueTimestamp: now + DAY_MS })],
  ['pending', invoice({ goCardlessStatus: 'PENDING' })],
  ['pending', invoice({ goCardlessStatus: 'DEFERRED' })],
  ['overdue', invoice({ goCardlessStatus: 'DEFERRED', handlerChargeError: 'Your card has no funds.' })],
  ['due', invoice({ paymentDueTimestamp: now + DAY_MS, deletedTimestamp: -1 })],
])('recognises the status "%s"', (state, one) => expect(invoiceStateOf(one)).toBe(state));

it('lists paid memberships before unpaid ones, and members without any only for a team', () => {
  const holders = [
    holder('Zorn', [paid, invoice()]),
    holder('Abel', [paid]),
    holder('Berg', [invoice({ paymentDueTimestamp: now + DAY_MS })]),
    holder('Cole', []),
  ];
  // Zorn's first invoice is paid, which puts both of his invoices in the paid group: 10 + 10 = 20.
  expect(shown(groupByMembershipStatus(holders, true))).toEqual([
    ['paid', 'Abel 10', 'Zorn 20'],
    ['outstanding', 'Berg 10'],
    ['noPass', 'Cole 0'],
  ]);
  expect(groupByMembershipStatus(holders, false)).toHaveLength(2);
});

it('lists a member in both groups if they have one pass and owe for another', () => {
  const later = invoice({ paymentDueTimestamp: now + DAY_MS });
  const holders = [holder('Abel', [paid, later, invoice({ goCardlessStatus: 'FAILED', amount: 5 })])];
  // The pass that isn't due yet joins the paid one, 10 + 10 = 20, and only the failed 5 is
  // outstanding.
  expect(shown(groupByPassStatus(holders, true))).toEqual([
    ['outstanding', 'Abel 5'],
    ['paid', 'Abel 20'],
  ]);
});

it('doesn’t count a refunded membership or pass until the member pays again', () => {
  const back = { ...paid, refundedTimestamp: now };
  for (const groups of [groupByMembershipStatus, groupByPassStatus]) {
    const holders = [holder('Abel', [back]), holder('Berg', [back, paid])];
    // The two functions order their groups differently, so the order is left open. Abel is listed
    // despite false, because he has an invoice.
    expect(shown(groups(holders, false))).toEqual(
      expect.arrayContaining([
        ['paid', 'Berg 10'],
        ['noPass', 'Abel 0'],
      ]),
    );
  }
});

it('shows the current membership of a member whose previous one was refunded later', () => {
  const back = { ...paid, refundedTimestamp: now };
  const [group] = groupByMembershipStatus([holder('Abel', [back, paid, invoice()])], false);
  // The refunded invoice moves from first to last, while the others keep their order.
  expect(group?.rows[0]?.invoices).toEqual([paid, invoice(), back]);
});

it('shows what was paid in instalments, or what is due now', () => {
  const later = invoice({ paymentDueTimestamp: now + DAY_MS });
  const sums = (...invoices: Invoice[]) => {
    const [row] = groupByMembershipStatus([holder('Abel', invoices)], true).flatMap(({ rows }) => rows);
    return [row?.paidOrDueAmount, row?.totalAmount];
  };
  // The first amount is what was paid, else what is due by now, else the total: 10 paid, then 10
  // due, then 20 with neither.
  expect(sums(paid, later, later)).toEqual([10, 30]);
  expect(sums(invoice(), later, later)).toEqual([10, 30]);
  expect(sums(later, later)).toEqual([20, 20]);
});
