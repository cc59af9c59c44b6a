/*
 * Builds small sets of products and groups in memory and checks how they are divided into sections
 * and then written to a table. Each test calls `createSections` first, because its result is what
 * `createProductsTable` takes as input. The team and date formatters are plain functions, so no
 * Angular service is needed.
 */
import type { Product, ProductTypeRecord } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { expect, it } from 'vitest';
import { setupNewProduct } from './new-product';
import { createSections } from './product-sections';
import { createProductsTable } from './products-table';

/**
 * Only the key of the type is filled in, because the sections compare nothing else of it. The
 * given fields are spread last and so win over the defaults.
 */
const product = (
  stripeProductId: number,
  key: ProductTypeRecord['key'],
  fields: Partial<Product> = {},
): Product => ({
  ...setupNewProduct({ currency: 'GBP' } as ClubRecord, 7, false),
  stripeProductId,
  title: `${key} ${stripeProductId}`,
  productType: { key } as ProductTypeRecord,
  ...fields,
});
const group = (productGroupId: number, ids: number[]) => ({
  productGroupId,
  clubSeasonId: 7,
  heading: `Group ${productGroupId}`,
  description: '',
  linkedProducts: ids.map((stripeProductId) => ({ stripeProductId, groupDisplayName: '' })),
});

it('shows a group in place of its products, and also groups with too few products', () => {
  // Group 1 has two products and replaces them under passes. Group 2 has one, so product 3 is
  // listed beside its group, and the empty group 3 falls back to memberships.
  const products = [product(1, 'pass'), product(2, 'pass'), product(3, 'fixed'), product(4, 'fine')];
  const sections = createSections(products, [group(1, [1, 2]), group(2, [3]), group(3, [])]);
  // Sections with neither products nor groups are dropped, which leaves four of the seven, still
  // in the order of `sectionKeys`.
  const seen = sections
    .filter(({ allProducts, groups }) => allProducts.length || groups.length)
    .map(({ key, groups, ungroupedProducts: own }) => [
      key,
      groups.map(({ productGroupId }) => productGroupId),
      own.map(({ stripeProductId }) => stripeProductId),
    ]);
  expect(seen).toEqual([
    ['memberships', [3], []],
    ['merchandise', [2], [3]],
    ['fines', [], [4]],
    ['passes', [1], []],
  ]);
});

it('shows a group with several types in each of their sections', () => {
  const sections = createSections([product(1, 'membership'), product(2, 'fixed')], [group(1, [1, 2])]);
  expect(sections.flatMap(({ key, groups }) => (groups.length ? key : []))).toEqual([
    'memberships',
    'merchandise',
  ]);
});

it('creates a row for each product, with enough columns for all concessions', () => {
  const student = {
    stripeProductId: 9,
    baseProductId: 1,
    title: 'Student',
    cost: 5,
    costCash: 4,
    instalmentCost: 0,
    currentStripeInvoiceProductId: 9,
    deletedTimestamp: -1,
    concession: { stripeConcessionId: 1, concessionType: 'Student' },
  };
  // Listing the same concession twice gives product 1 two of them and product 2 one. The header
  // follows the larger count: 30 product columns plus 2 times 7 makes 44.
  const products = [
    product(1, 'membership', {
      cost: 10,
      costCash: 10,
      boughtContactLabelIds: [3],
      concessionaryProducts: [student, student],
      displayOptions: { joinOnPurchase: { selectMultiple: true, maxJoinTeams: 2 }, newsfeed: true },
    }),
    product(2, 'fixed', { instalmentCost: 4, instalmentPeriod: 1, concessionaryProducts: [student] }),
  ];
  const words = { formatTeams: (ids: number[] = []) => ids.join(', '), formatDate: String };
  const { header, rows } = createProductsTable(createSections(products, []), words);
  expect(header).toHaveLength(30 + 14);
  // Cells are looked up by column name, so a row that is out of step with the header shows up as a
  // wrong value.
  const cell = (row: number, name: string) => rows[row]?.[header.indexOf(name)];
  expect(rows.map(([type, title]) => [type, title])).toEqual([
    ['Membership', 'membership 1'],
    ['Fixed', 'fixed 2'],
  ]);
  expect(cell(0, 'Choices Req. Min./Max')).toBe('Multiple, max 2');
  expect([cell(0, 'Promo. Newsfeed'), cell(0, 'Concession 2 Cash Price')]).toEqual(['Yes', 4]);
  // A product with a single payment shows no instalments, even if it still has values for them.
  expect([cell(1, 'Installment Price'), cell(1, 'Installment Interval')]).toEqual(['', '']);
});
