/*
 * Checks how invoices and their products are named, how a statement's invoices are sorted, and
 * which still count as uncollected. The objects are partial and cast to the full types, so a
 * function that starts to read another field gets undefined here.
 */
import { ProductType } from '@common/product-type';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { Invoice, InvoiceProduct } from '@common/wire/payments/invoices';
import { expect, it } from 'vitest';
import {
  getInvoiceName,
  getProductTitle,
  getSelectedOption,
  hasUncollectedInvoices,
  sortDisputed,
} from './statements';

// Only merchandise loses the ending "Fixed"; a membership keeps it as part of its real title.
it.each([
  [ProductType.Merchandise, 'Club Hoodie Fixed', 'Club Hoodie'],
  [ProductType.Merchandise, 'Club Hoodie', 'Club Hoodie'],
  [ProductType.Membership, 'Price Fixed', 'Price Fixed'],
])('names a product of type %i with the title “%s”', (stripeProductTypeId, title, name) => {
  expect(getInvoiceName({ invoiceProducts: [{ stripeProductTypeId, title }] } as Invoice)).toBe(name);
});

it('includes the size that was ordered', () => {
  const hoodie = { stripeProductTypeId: ProductType.Merchandise, title: 'Club Hoodie' };
  const concession = { stripeConcessionId: 4, concessionType: 'Large' };
  const named = (line: object) => getInvoiceName({ invoiceProducts: [{ ...hoodie, ...line }] } as Invoice);
  expect([named({ displayName: 'Medium' }), named({ concession })]).toEqual([
    'Club Hoodie (Medium)',
    'Club Hoodie (Large)',
  ]);
});

it('shows disputed invoices first', () => {
  // A value of -1 means that the invoice wasn't removed. Invoice 7 gets 1, so it must move from
  // first to last, while the disputed 5 moves to the front.
  const line = (stripeInvoiceId: number, deleted = -1) =>
    ({ stripeInvoiceId, deleted }) as unknown as Invoice;
  const statement = { disputeData: { message: '', stripeInvoiceIds: [5] } } as unknown as AutoPayStatement;
  const sorted = sortDisputed([line(7, 1), line(3), line(5)], statement);
  expect(sorted.map(({ stripeInvoiceId }) => stripeInvoiceId)).toEqual([5, 3, 7]);
});

// The last three rows are unpaid too, so the bank's status, the removal or the cancelled match
// must rule them out.
it.each([
  ['what is to be taken', { paidTimestamp: -1 }, true],
  ['what was paid in cash meanwhile', { paidTimestamp: 7 }, false],
  ['what a bank is collecting', { paidTimestamp: -1, goCardlessStatus: 'PENDING' }, false],
  ['what the club let go of', { paidTimestamp: -1, deleted: 7 }, false],
  ['a match that was cancelled', { paidTimestamp: -1, invoiceEvent: { cancelledDate: 7 } }, false],
])('knows whether there is anything left to collect of %s', (_, line, isOpen) => {
  const invoiceProducts = [{ stripeProductTypeId: ProductType.MatchFee }];
  expect(hasUncollectedInvoices({ stripeInvoices: [{ invoiceProducts, ...line } as Invoice] })).toBe(isOpen);
});

const sibling = { stripeConcessionId: 1, concessionType: 'Sibling' };
// Without a concession, the display name serves as the title and no option is left. With one, the
// display name wins over the concession's type as the option. In the last row, "Sibling" already
// occurs in "Sibling membership", so it isn't repeated.
it.each([
  [{ displayName: 'Season 26' }, 'Season 26', ''],
  [{ concession: sibling }, 'Junior membership', 'Sibling'],
  [{ concession: sibling, displayName: 'Second child' }, 'Junior membership', 'Second child'],
  [{ concession: sibling, title: 'Sibling membership' }, 'Sibling membership', ''],
])('splits %j into a title and an option', (fields, title, option) => {
  // The row's fields are spread last, so a title in them replaces the default one.
  const line = { stripeProductTypeId: 1001, title: 'Junior membership', ...fields } as InvoiceProduct;
  expect([getProductTitle(line), getSelectedOption(line)]).toEqual([title, option]);
});
