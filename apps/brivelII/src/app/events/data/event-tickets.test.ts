import { ProductType } from '@common/product-type';
import type { EventFixture } from '@common/wire/events';
import type { Invoice, InvoiceProduct } from '@common/wire/payments/invoices';
import type { Product } from '@common/wire/payments/products';
import { expect, it } from 'vitest';
import { type BookingRow, coveredBy, numbered, placesLeft, ticketStateOf } from './event-tickets';

const [me, child, other] = [1, 2, 3];
const line = { stripeProductId: 5, stripeProductTypeId: ProductType.Ticket } as InvoiceProduct;
const invoice = (stripeInvoiceId: number, people: number[], fields: Partial<Invoice> = {}) =>
  ({
    ...{ stripeInvoiceId, userAccountId: me, creatorId: me, paidTimestamp: -1, refundedTimestamp: -1 },
    invoiceProducts: [line],
    stripeInvoiceItems: people.map((userAccountId) => ({
      userAccountId,
      notes: 'Ada',
      stripeInvoiceProduct: line,
    })),
    ...fields,
  }) as Invoice;
const product = (stripeProductId: number, stripeProductTypeId: ProductType) =>
  ({ stripeProductId, stripeProductTypeId, deletedTimestamp: -1 }) as Product;

function state(paidInvoices: Invoice[], owingInvoices: Invoice[] = []) {
  const found = ticketStateOf({
    event: { stripeProductIds: [6, 5, 99, 7] } as EventFixture,
    ...{ userAccountId: me, people: [me, child], paidCount: 0 },
    products: [5, 6].map((id) => product(id, ProductType.Ticket)).concat(product(7, ProductType.Pass)),
    summary: { paidInvoices, owingInvoices, paidUserAccountIds: [], owingUserAccountIds: [] },
  });
  return { ...found, held: found.usersPaid.map((ticket) => [ticket.invoice.stripeInvoiceId, ticket.status]) };
}

it('asks those of the family who have no ticket, and shows what is still to be paid', () => {
  expect(state([]).ticketProducts.map(({ stripeProductId }) => stripeProductId)).toEqual([6, 5]);
  expect(state([]).usersNotPaid).toEqual([me, child]);
  const paid = invoice(1, [me], { paidTimestamp: 5 });
  const refunded = invoice(2, [child], { paidTimestamp: 5, refundedTimestamp: 6 });
  const strangers = invoice(3, [other], { paidTimestamp: 5, userAccountId: other, creatorId: other });
  expect(state([paid, refunded, strangers])).toMatchObject({ held: [[1, 'PAID']], usersNotPaid: [child] });

  const deferred = invoice(4, [me], { goCardlessStatus: 'DEFERRED' });
  const open = invoice(5, [child]);
  const both = state([], [deferred, open]);
  expect(both.held).toEqual([[4, 'DEFERRED']]);
  expect(both.outstandingInvoices).toEqual([open]);
  expect(both.usersNotPaid).toEqual([]);
});

it('knows guests by name, and the child for whom a parent pays', () => {
  expect(coveredBy(invoice(1, [me, 0]))).toEqual([
    { userAccountId: me, name: '' },
    { userAccountId: 0, name: 'Ada' },
  ]);
  expect(coveredBy(invoice(1, [0], { userAccountId: child }))).toEqual([{ userAccountId: child, name: '' }]);
});

it('counts places and guests', () => {
  const row = (guestIndex: number, includeInSubtotal = true) =>
    ({ guestIndex, includeInSubtotal }) as BookingRow;
  expect(placesLeft({ spacesAvailable: 0 }, 9)).toBeUndefined();
  expect(placesLeft({ spacesAvailable: 10 }, 8, [row(0), row(0, false)])).toBe(1);
  expect(placesLeft({ spacesAvailable: 10 }, 12)).toBe(0);
  expect(numbered([row(0), row(4), row(9)], 2).map(({ guestIndex }) => guestIndex)).toEqual([0, 3, 4]);
});
