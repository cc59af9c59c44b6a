/*
 * Tests how the invoices of an event become review rows, and what is worked out from those rows:
 * totals, cash collectors, uninvited payers and tickets by team. The tests share three people and
 * two builders, `invoice` and `summary`. Most tests build rows with `paymentReviewRows` first and
 * pass them to the function under test, so a mistake in the rows can make several tests fail.
 */
import type { Contact } from '@common/wire/contacts';
import type { EventUser } from '@common/wire/events';
import type { Invoice, InvoiceProduct } from '@common/wire/payments/invoices';
import { expect, it } from 'vitest';
import {
  paidButNotInvited,
  paymentReviewRows,
  paymentReviewTotals,
  spacesSold,
  ticketsByTeam,
  treasurerSummary,
} from './event-review';

/**
 * Only Moss has an `autoPayerId` other than 0, which the totals test relies on. The last names are
 * out of alphabetical order by id, so sorting by id can't pass for sorting by name.
 */
const people = new Map<number, Contact>(
  (
    [
      [1, 'Zola', 0],
      [2, 'Abbot', 0],
      [3, 'Moss', 9],
    ] as const
  ).map(([userAccountId, lastName, autoPayerId]) => [
    userAccountId,
    { userAccountId, lastName, address: { autoPayerId } } as unknown as Contact,
  ]),
);
const find = (id: number) => people.get(id);
const [fee, fine, pass] = [1000, 1040, 1080];
/**
 * Builds an unpaid invoice that was never refunded, unless `fields` says otherwise. The two
 * amounts differ, so a total shows which one was added up: 10 for money owed, 8 for money
 * received.
 */
const invoice = (userAccountId: number, fields: Partial<Invoice> = {}, kind = fee): Invoice =>
  ({
    userAccountId,
    amount: 10,
    amountCash: 8,
    paidTimestamp: -1,
    refundedTimestamp: -1,
    invoiceProducts: [{ stripeProductTypeId: kind }],
    stripeInvoiceItems: [{ userAccountId }],
    ...fields,
  }) as unknown as Invoice;
const summary = (owingInvoices: Invoice[], paidInvoices: Invoice[] = []) => ({
  owingInvoices,
  paidInvoices,
  owingUserAccountIds: [],
  paidUserAccountIds: [],
});

// Unknown people come last within their own kind, not in the whole list: the fee of person 99
// follows Zola's, but stands before the passes.
it('lists fees, then passes, then fines, each by last name, and unknown people last', () => {
  const rows = paymentReviewRows(
    summary([invoice(2, {}, fine), invoice(1), invoice(2, {}, pass), invoice(99), invoice(3)]),
    find,
    () => false,
  );
  expect(rows.map((row) => [row.contact?.lastName, row.isPass, row.isFine])).toEqual([
    ['Moss', false, false],
    ['Zola', false, false],
    [undefined, false, false],
    ['Abbot', true, false],
    ['Abbot', false, true],
  ]);
});

it('adds up money in the bank, on its way, taken monthly, refunded or still owed', () => {
  const paid = { paidTimestamp: 5, paymentType: 'CASH', amendById: 2 } as const;
  // The first invoice is simply owed, the second is on its way, and the third counts as a monthly
  // payment because Moss has an `autoPayerId` and the callback below returns true. So `totalPaid`
  // is 8 from the cash payment plus 10 from Moss, which makes 18, and two invoices count as paid.
  const owing = [invoice(1), invoice(2, { goCardlessStatus: 'DEFERRED' }), invoice(3)];
  const all = summary(owing, [
    invoice(1, paid),
    invoice(2, { ...paid, refundedTimestamp: 9 }),
    invoice(3, { ...paid, refundedTimestamp: 9, isMoved: true }),
  ]);
  const rows = paymentReviewRows(all, find, () => true);
  // Only the third member has a monthly payment.
  expect(paymentReviewTotals(rows)).toEqual({
    counts: { paid: 2, refunded: 1, moved: 1, pending: 1, owing: 1 },
    totalPaid: 18,
    totalPaidInBank: 8,
    totalPaidAutoPay: 10,
    totalOutstanding: 10,
    totalPending: 10,
  });
  // In the second check, the 0 in the summary must win over the event's 1. A fallback with `||`
  // would treat 0 as missing and return 1.
  expect(spacesSold(all)).toBe(2);
  // The event may still have the number from before the refund.
  expect(spacesSold({ ...all, spacesTaken: 0 }, { spacesTaken: 1 })).toBe(0);
  // All three paid invoices name person 2 as the collector, but two were refunded, so only 8 is
  // left instead of 24.
  expect(treasurerSummary(rows, find).cashCollectors).toEqual([{ contact: find(2), cashCollected: 8 }]);
});

it('finds people who have paid, but aren’t invited any more', () => {
  // One payment by person 1 covers persons 1 and 3. Only person 1 is invited, so person 3 is found
  // through the invoice's items, not its payer. Person 2 isn't invited either, but has only an
  // unpaid invoice and is left out.
  const forTwo = { paidTimestamp: 5, stripeInvoiceItems: [{ userAccountId: 1 }, { userAccountId: 3 }] };
  const rows = paymentReviewRows(summary([invoice(2)], [invoice(1, forTwo as never)]), find, () => false);
  expect(paidButNotInvited(rows, [{ userAccountId: 1 } as EventUser], find)).toEqual([find(3)]);
});

it('finds the ticket of somebody who also owes a fine, or got a refund for another ticket', () => {
  const paid = invoice(1, { paidTimestamp: 5 });
  const returned = invoice(1, { paidTimestamp: 5, refundedTimestamp: 9 });
  const rows = paymentReviewRows(
    summary([invoice(1, {}, fine), invoice(2, {}, fine)], [paid, returned]),
    find,
    () => false,
  );
  // Person 2 has nothing but an unpaid fine, so they count as not paid. Person 1 has both a valid
  // and a refunded ticket, and `toBe` checks that the row holds the very invoice that is still
  // valid.
  const invited = [1, 2].map((userAccountId) => ({ userAccountId }) as EventUser);
  const known = (id: number) => ({ ...find(id)!, addressLabels: [] });
  const [others] = ticketsByTeam({ contactLabelIds: [] }, invited, rows, [], known);
  expect(others).toMatchObject({ attendeesPaidLength: 1, attendeesNotPaidLength: 1 });
  expect(others?.attendees[0]?.ticketInfo?.invoice).toBe(paid);
});

it('finds the tickets that parents have bought for their children, but no refunded ones', () => {
  const ticket = (cost: number) => ({ stripeProductTypeId: 1020, cost }) as InvoiceProduct;
  // Person 1 pays 15 for two tickets, 10 for themselves and 5 for person 2, who has no invoice of
  // their own.
  const forFamily = invoice(1, {
    amount: 15,
    amountCash: 15,
    paidTimestamp: 5,
    stripeInvoiceItems: [
      { userAccountId: 1, stripeInvoiceProduct: ticket(10) },
      { userAccountId: 2, stripeInvoiceProduct: ticket(5) },
    ],
  });
  const returned = invoice(3, { paidTimestamp: 5, refundedTimestamp: 9 });
  const rows = paymentReviewRows(summary([], [forFamily, returned]), find, () => false);
  const invited = [1, 2, 3].map((userAccountId) => ({ userAccountId }) as EventUser);
  const known = (id: number) => ({ ...find(id)!, addressLabels: [] });
  const [others] = ticketsByTeam({ contactLabelIds: [] }, invited, rows, [], known);
  // Person 3 got a refund and is in neither count, so 2 paid and 0 not paid don't add up to the 3
  // attendees. The payer's ticket keeps the whole 15, while person 2's shows just the 5 for their
  // own item.
  expect(others).toMatchObject({ attendeesPaidLength: 2, attendeesNotPaidLength: 0, attendeesLength: 3 });
  const amounts = others?.attendees.map(({ ticketInfo }) => ticketInfo?.invoice.amount);
  expect(amounts).toEqual([15, 5, undefined]);
});
