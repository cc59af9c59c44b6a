/*
 * Runs removeMatchingProducts over a table of cases and compares the ids of the matched groups and
 * of the leftover products. Each row gives the groups, products and options, then the two expected
 * results in that order.
 */
import { ProductType } from '@common/product-type';
import type { Product, ProductGroup } from '@common/wire/payments/products';
import { expect, it } from 'vitest';
import { removeMatchingProducts } from './folded-products';

const { Pass, Merchandise } = ProductType;
/**
 * The cast leaves out every field except the two that removeMatchingProducts reads.
 */
const product = (stripeProductId: number, stripeProductTypeId = Pass) =>
  ({ stripeProductId, stripeProductTypeId }) as Product;
const group = (...ids: number[]) =>
  ({ linkedProducts: ids.map((stripeProductId) => ({ stripeProductId })) }) as ProductGroup;

// In the first row, 1 and 2 reach the minimum of two, so the untrimmed group keeps its link to 3,
// and only 4 is left over.
it.each([
  ['two of three', [group(1, 2, 3)], [product(1), product(2), product(4)], {}, [[1, 2, 3]], [4]],
  ['the same, without the third', [group(1, 2, 3)], [product(1), product(2)], { trim: true }, [[1, 2]], []],
  ['one of two', [group(1, 2)], [product(1)], { trim: true }, [], [1]],
  ['a group of one', [group(1)], [product(1)], {}, [], [1]],
  [
    'one in two groups',
    [group(1, 2), group(2, 3)],
    [1, 2, 3].map((id) => product(id)),
    {},
    [
      [1, 2],
      [2, 3],
    ],
    [],
  ],
  [
    'a pass and a shirt, where only passes count',
    ...([[group(1, 2)], [product(1), product(2, Merchandise)], { onlyPasses: true }, [], [1, 2]] as const),
  ],
  ['no groups', [], [product(1)], {}, [], [1]],
])('shows a group in place of its products: %s', (_, groups, products, options, matched, left) => {
  // The spreads below copy only the arrays, so the function gets the same group objects. This deep
  // copy reveals any change to them.
  const before = structuredClone(groups);
  const { matchedGroups, newProductList } = removeMatchingProducts([...groups], [...products], options);
  const ids = matchedGroups.map((one) => one.linkedProducts.map(({ stripeProductId }) => stripeProductId));
  expect(ids).toEqual(matched);
  expect(newProductList.map(({ stripeProductId }) => stripeProductId)).toEqual(left);
  expect(groups).toEqual(before);
});
