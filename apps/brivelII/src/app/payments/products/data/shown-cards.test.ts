/*
 * Checks which products become newsfeed cards and in what order, using products made from the
 * defaults of a new product.
 */
import { ProductType } from '@common/product-type';
import type { Product } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { expect, it } from 'vitest';
import { setupNewProduct } from './new-product';
import { createNewsfeedCards } from './shown-cards';

const product = (
  stripeProductId: number,
  stripeProductTypeId: number,
  fields: Partial<Product> = {},
): Product => ({
  ...setupNewProduct({ currency: 'gbp' } as ClubRecord, 7, false),
  stripeProductId,
  stripeProductTypeId,
  title: `Product ${stripeProductId}`,
  ...fields,
});
const ids = (products: Product[]) => products.map(({ stripeProductId }) => stripeProductId);

it('shows a donation on every third card', () => {
  // The donations come first in the input, which shows that the order of the result doesn't depend
  // on it. They go to positions 3 and 6, and the last one is simply added at the end because the
  // goods have run out.
  const goods = [1, 2, 3, 4].map((id) => product(id, ProductType.Merchandise));
  const gifts = [7, 8, 9].map((id) => product(id, ProductType.Donation));
  expect(ids(createNewsfeedCards([...gifts, ...goods], []).products)).toEqual([1, 2, 7, 3, 4, 8, 9]);
});

it('shows passes while they are on sale, and a group in place of its products', () => {
  const passes = [
    product(1, ProductType.Pass),
    product(2, ProductType.Pass),
    product(3, ProductType.Pass, { availableUntilTimestamp: 1000 }),
    product(4, ProductType.Membership),
  ];
  const link = (stripeProductId: number) => ({ stripeProductId, groupDisplayName: '' });
  const group = { productGroupId: 1, clubSeasonId: 7, heading: 'Passes', description: '' };
  const both = { ...group, linkedProducts: [1, 2, 3].map(link) };
  const shown = createNewsfeedCards(passes, [both]);
  // The group links to three passes, but the one that has ended is cut from it. The membership
  // isn't a kind of product that the newsfeed shows.
  expect(shown.groups.map(({ linkedProducts }) => linkedProducts.length)).toEqual([2]);
  expect(shown.products).toEqual([]);
  // Only one product of this group is still on sale, which is too few for a group, so the passes
  // are shown on their own.
  expect(ids(createNewsfeedCards(passes, [{ ...group, linkedProducts: [1, 3].map(link) }]).products)).toEqual(
    [1, 2],
  );
});
