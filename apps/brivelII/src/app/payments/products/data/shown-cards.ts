import { ProductType } from '@common/product-type';
import type { Product, ProductGroup } from '@common/wire/payments/products';
import { removeMatchingProducts } from './folded-products';

export interface ShownCards {
  groups: ProductGroup[];
  products: Product[];
}

const isDonation = ({ stripeProductTypeId }: Product) => stripeProductTypeId === ProductType.Donation;

const byTitle = (products: readonly Product[]) =>
  [...products].sort((one, other) => one.title.localeCompare(other.title));

/** The cards in the newsfeed: groups first, then products on sale, with a donation on every third card. */
export function newsfeedCards(
  products: readonly Product[],
  groups: readonly ProductGroup[],
  now = Date.now(),
): ShownCards {
  const isOpen = ({ availableFromTimestamp: from, availableUntilTimestamp: until }: Product) =>
    (from === -1 || from < now) && (until === -1 || until > now);
  const goods = byTitle(products).filter(
    (product) =>
      product.stripeProductTypeId === ProductType.Merchandise ||
      (product.stripeProductTypeId === ProductType.Pass && isOpen(product)),
  );
  const { matchedGroups, newProductList } = removeMatchingProducts(groups, goods, { trim: true });
  const cards = [...newProductList];
  for (const [at, donation] of byTitle(products.filter(isDonation)).entries()) {
    cards.splice(3 * at + 2, 0, donation);
  }
  return { groups: matchedGroups, products: cards };
}

export const plainCards = (products: readonly Product[]): ShownCards => ({
  groups: [],
  products: byTitle(products),
});
