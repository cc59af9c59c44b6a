import { ProductType } from '@common/product-type';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { Invoice, InvoiceProduct } from '@common/wire/payments/invoices';
import { expect, it } from 'vitest';
import { hasOpenLines, invoiceName, lineOption, lineTitle, sortDisputed } from './statements';

it.each([
  [ProductType.Merchandise, 'Club Hoodie Fixed', 'Club Hoodie'],
  [ProductType.Merchandise, 'Club Hoodie', 'Club Hoodie'],
  [ProductType.Membership, 'Price Fixed', 'Price Fixed'],
])('names a product of type %i called “%s”', (stripeProductTypeId, title, name) => {
  expect(invoiceName({ invoiceProducts: [{ stripeProductTypeId, title }] } as Invoice)).toBe(name);
});

it('says which size was ordered', () => {
  const hoodie = { stripeProductTypeId: ProductType.Merchandise, title: 'Club Hoodie' };
  const concession = { stripeConcessionId: 4, concessionType: 'Large' };
  const named = (line: object) => invoiceName({ invoiceProducts: [{ ...hoodie, ...line }] } as Invoice);
  expect([named({ displayName: 'Medium' }), named({ concession })]).toEqual([
    'Club Hoodie (Medium)',
    'Club Hoodie (Large)',
  ]);
});

it('shows what a member objects to first', () => {
  const line = (stripeInvoiceId: number, deleted = -1) =>
    ({ stripeInvoiceId, deleted }) as unknown as Invoice;
  const statement = { disputeData: { message: '', stripeInvoiceIds: [5] } } as unknown as AutoPayStatement;
  const sorted = sortDisputed([line(7, 1), line(3), line(5)], statement);
  expect(sorted.map(({ stripeInvoiceId }) => stripeInvoiceId)).toEqual([5, 3, 7]);
});

it.each([
  ['what is to be taken', { paidTimestamp: -1 }, true],
  ['what was paid in cash meanwhile', { paidTimestamp: 7 }, false],
  ['what a bank is collecting', { paidTimestamp: -1, goCardlessStatus: 'PENDING' }, false],
  ['what the club let go of', { paidTimestamp: -1, deleted: 7 }, false],
  ['a match that was cancelled', { paidTimestamp: -1, invoiceEvent: { cancelledDate: 7 } }, false],
])('knows of %s whether something is left to take', (_, line, isOpen) => {
  const invoiceProducts = [{ stripeProductTypeId: ProductType.MatchFee }];
  expect(hasOpenLines({ stripeInvoices: [{ invoiceProducts, ...line } as Invoice] })).toBe(isOpen);
});

const sibling = { stripeConcessionId: 1, concessionType: 'Sibling' };
it.each([
  [{ displayName: 'Season 26' }, 'Season 26', ''],
  [{ concession: sibling }, 'Junior membership', 'Sibling'],
  [{ concession: sibling, displayName: 'Second child' }, 'Junior membership', 'Second child'],
  [{ concession: sibling, title: 'Sibling membership' }, 'Sibling membership', ''],
])('names what %j is for, and which option of it', (fields, title, option) => {
  const line = { stripeProductTypeId: 1001, title: 'Junior membership', ...fields } as InvoiceProduct;
  expect([lineTitle(line), lineOption(line)]).toEqual([title, option]);
});
