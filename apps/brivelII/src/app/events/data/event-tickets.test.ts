/*
 * Checks how invoices turn into the tickets, debts and bookable places of one family. Small
 * builders cast partial objects to invoices and products, and `state` sends them through
 * `familyTickets` for a parent and a child. The other tests call the helpers directly, for shares
 * of an invoice, places left, guest numbers and booking rows. No Angular service is injected, so
 * each result depends only on the arguments.
 */
import { coveredPeople } from '@common/invoices';
import { ProductType } from '@common/product-type';
import type { EventFixture } from '@common/wire/events';
import type { Invoice, InvoiceProduct } from '@common/wire/payments/invoices';
import type { Product } from '@common/wire/payments/products';
import { expect, it } from 'vitest';
import {
  bookingRows,
  familyTickets,
  numberGuests,
  remainingPlaces,
  shareOfInvoice,
  ticketsCovering,
  type BookingRow,
} from './event-tickets';

const [me, child, other] = [1, 2, 3];
const line = { stripeProductId: 5, stripeProductTypeId: ProductType.Ticket } as InvoiceProduct;
/**
 * By default this is an unpaid ticket order that `me` both created and pays, as -1 stands for a
 * time that isn't set. Each id in `people` becomes one item, and 0 makes a guest item. `fields` is
 * spread last, so it can replace any default.
 */
const invoice = (stripeInvoiceId: number, people: number[], fields: Partial<Invoice> = {}) =>
  ({
    stripeInvoiceId,
    userAccountId: me,
    creatorId: me,
    paidTimestamp: -1,
    refundedTimestamp: -1,
    invoiceProducts: [line],
    stripeInvoiceItems: people.map((userAccountId) => ({
      userAccountId,
      notes: 'Ada',
      stripeInvoiceProduct: line,
    })),
    ...fields,
  }) as Invoice;
const product = (stripeProductId: number, stripeProductTypeId: ProductType) =>
  ({
    stripeProductId,
    stripeProductTypeId,
    deletedTimestamp: -1,
    availableFromTimestamp: -1,
    availableUntilTimestamp: -1,
  }) as Product;

/**
 * The event lists its products in another order than `products` does, and 99 has no product. This
 * shows that the event's order is kept and that unknown ids are dropped.
 */
function state(paidInvoices: Invoice[], owingInvoices: Invoice[] = []) {
  const found = familyTickets({
    event: { stripeProductIds: [6, 5, 99, 7] } as EventFixture,
    userAccountId: me,
    people: [me, child],
    paidCount: 0,
    products: [5, 6].map((id) => product(id, ProductType.Ticket)).concat(product(7, ProductType.Pass)),
    summary: { paidInvoices, owingInvoices, paidUserAccountIds: [], owingUserAccountIds: [] },
  });
  return { ...found, held: found.usersPaid.map((ticket) => [ticket.invoice.stripeInvoiceId, ticket.status]) };
}

it('finds family members without a ticket, and invoices that are still to be paid', () => {
  expect(state([]).ticketProducts.map(({ stripeProductId }) => stripeProductId)).toEqual([6, 5]);
  expect(state([]).usersNotPaid).toEqual([me, child]);
  const paid = invoice(1, [me], { paidTimestamp: 5 });
  // A refunded invoice gives no ticket, so the child still needs one.
  const refunded = invoice(2, [child], { paidTimestamp: 5, refundedTimestamp: 6 });
  const strangers = invoice(3, [other], { paidTimestamp: 5, userAccountId: other });
  expect(state([paid, refunded, strangers])).toMatchObject({ held: [[1, 'PAID']], usersNotPaid: [child] });

  const deferred = invoice(4, [me], { goCardlessStatus: 'DEFERRED' });
  const open = invoice(5, [child]);
  // The deferred payment counts as a ticket and the open invoice as a debt. Both keep their people
  // out of `usersNotPaid`.
  const both = state([], [deferred, open]);
  expect(both.held).toEqual([[4, 'DEFERRED']]);
  expect(both.outstandingInvoices).toEqual([open]);
  expect(both.usersNotPaid).toEqual([]);
  // After a charge error the payment isn't expected any more, so the same invoice moves from the
  // held tickets to the outstanding ones.
  const failed = { ...deferred, handlerChargeError: 'Your card has no funds.' };
  expect(state([], [failed])).toMatchObject({ held: [], outstandingInvoices: [failed] });

  // Invoice 7 names invoice 1 as its first instalment, so the ticket counts once and 7 isn't
  // listed as a debt.
  const later = invoice(7, [me], { firstInstalmentInvoiceId: 1 });
  expect(state([paid], [later])).toMatchObject({ held: [[1, 'PAID']], outstandingInvoices: [] });

  // One invoice was created by a friend, the other by the other parent.
  const [friends, parents] = [[me], [child]].map((people) => invoice(6, people, { userAccountId: other }));
  expect(state([], [friends!])).toMatchObject({
    outstandingInvoices: [],
    unpaidOrdersOfOthers: [],
    usersNotPaid: [me, child],
  });
  // Only the other parent can pay that one, so this parent can still book a place for the child.
  expect(state([], [parents!])).toMatchObject({
    outstandingInvoices: [],
    unpaidOrdersOfOthers: [parents],
    usersNotPaid: [me, child],
  });
  // The child's place is already paid for here, so the other parent's open order isn't reported.
  const bookedByMe = invoice(8, [child], { paidTimestamp: 5 });
  expect(state([bookedByMe], [parents!]).unpaidOrdersOfOthers).toEqual([]);
});

it('finds guests by name, and the child for whom a parent pays', () => {
  expect(coveredPeople(invoice(1, [me, 0]))).toEqual([
    { userAccountId: me, name: '' },
    { userAccountId: 0, name: 'Ada' },
  ]);
  // Payer and creator differ, and the only item has no member id. The place then goes to the payer
  // and not to a guest.
  expect(coveredPeople(invoice(1, [0], { userAccountId: child }))).toEqual([
    { userAccountId: child, name: '' },
  ]);
});

it('finds one person’s share of an invoice for several', () => {
  const asks = (people: number[], fields: Partial<Invoice> = {}) => {
    const bought = invoice(1, people, { amount: 24, ...fields });
    const stripeInvoiceItems = bought.stripeInvoiceItems.map((item) => ({
      ...item,
      stripeInvoiceProduct: { ...line, cost: 12 },
    }));
    return shareOfInvoice({ ...bought, stripeInvoiceItems }, me);
  };
  // The total is split by the cost of the items: 24 × 12 / 24 = 12 for two items, and 24 × 12 / 12
  // = 24 for one.
  expect([asks([me, child]), asks([me, 0]), asks([me])]).toEqual([12, 12, 24]);
  expect(asks([0], { creatorId: child })).toBe(24);
  // The part already paid is added first: (20 + 2) × 12 / 24 = 11.
  expect(asks([me, child], { amount: 20, partPaid: 2 })).toBe(11);
});

it('counts places and guests', () => {
  const row = (guestIndex: number, includeInSubtotal = true) =>
    ({ guestIndex, includeInSubtotal }) as BookingRow;
  expect(remainingPlaces({ spacesAvailable: 0 }, 9)).toBeUndefined();
  // Only the ticked row takes a place: 10 - 8 - 1 = 1.
  expect(remainingPlaces({ spacesAvailable: 10 }, 8, [row(0), row(0, false)])).toBe(1);
  expect(remainingPlaces({ spacesAvailable: 10 }, 12)).toBe(0);
  expect(numberGuests([row(0), row(4), row(9)], 2).map(({ guestIndex }) => guestIndex)).toEqual([0, 3, 4]);
});

it('keeps what was ticked when more family members and new prices are loaded', () => {
  const ticket = (cost: number, concession: number) =>
    ({
      ...product(5, ProductType.Ticket),
      cost,
      concessionaryProducts: [{ stripeProductId: 9, cost: concession, deletedTimestamp: -1, concession: {} }],
    }) as unknown as Product;
  const alone = bookingRows([me], ticket(10, 4), [], true);
  expect(alone.map((row) => row.includeInSubtotal)).toEqual([true]);
  // The app ticks somebody who is alone. This ends when there is a choice.
  const both = bookingRows([me, child], ticket(10, 4), alone, true);
  expect(both.map((row) => row.includeInSubtotal)).toEqual([false, false]);

  const [, forChild] = both as [BookingRow, BookingRow];
  const price = ticket(10, 4).concessionaryProducts[0]!;
  const ticked = { ...forChild, includeInSubtotal: true, ticketProduct: price };
  const guest = {
    ...forChild,
    key: -1,
    userAccountId: 0,
    name: 'Ada',
    guestIndex: 1,
    includeInSubtotal: true,
  };
  // Prices are matched by product id, so the child keeps concession 9 at its new cost of 5, and
  // the guest keeps product 5 at 12. `other` has no earlier row and starts without a tick.
  const later = bookingRows([other, child], ticket(12, 5), [ticked, guest], true);
  expect(later.map((row) => [row.key, row.includeInSubtotal, row.ticketProduct.cost])).toEqual([
    [other, false, 12],
    [child, true, 5],
    [-1, true, 12],
  ]);
});

it('finds the ticket that the other parent has paid for in the meantime', () => {
  const theirs = invoice(1, [child], { paidTimestamp: 5, userAccountId: other, creatorId: other });
  // Invoice 2 is still unpaid and gives no ticket. Who paid invoice 1 doesn't matter, only whom it
  // covers.
  expect(ticketsCovering([theirs, invoice(2, [me])], [me, child]).map((held) => held.covered)).toEqual([
    [{ userAccountId: child, name: '' }],
  ]);
});
