/*
 * Selects and orders the products and groups that are shown as cards. For the newsfeed, products
 * are filtered and sorted, then folded into groups, and donations are put between what is left.
 * The plain variant only sorts.
 */
import { ProductType } from '@common/product-type';
import type { Product, ProductGroup } from '@common/wire/payments/products';
import { removeMatchingProducts } from './folded-products';
import { isInSalePeriod } from './offered-products';

export interface ProductCards {
  groups: ProductGroup[];
  products: Product[];
}

const isDonation = ({ stripeProductTypeId }: Product): boolean =>
  stripeProductTypeId === ProductType.Donation;

/**
 * Sorts a copy, because `sort` would otherwise reorder the caller's list.
 */
const sortByTitle = (products: readonly Product[]): Product[] =>
  [...products].sort((product, otherProduct) => product.title.localeCompare(otherProduct.title));

/** The cards in the newsfeed: groups first, then products on sale, with a donation on every third card. */
export function createNewsfeedCards(
  products: readonly Product[],
  groups: readonly ProductGroup[],
  now = Date.now(),
): ProductCards {
  // The sale period is tested for passes only; merchandise is selected by its type alone.
  const merchandiseAndPasses = products.filter((product) => {
    const isPassOnSale = product.stripeProductTypeId === ProductType.Pass && isInSalePeriod(product, now);
    return isPassOnSale || product.stripeProductTypeId === ProductType.Merchandise;
  });
  // Groups are matched against the filtered list, so a pass that isn't on sale doesn't count
  // towards a group and is trimmed from its links.
  const { matchedGroups, newProductList } = removeMatchingProducts(
    groups,
    sortByTitle(merchandiseAndPasses),
    { trim: true },
  );
  const donations = sortByTitle(products.filter(isDonation));
  return { groups: matchedGroups, products: insertDonations(newProductList, donations) };
}

/** Every third card in the newsfeed is a donation. */
const DONATION_INTERVAL = 3;

function insertDonations(products: readonly Product[], donations: readonly Product[]): Product[] {
  const cards = [...products];
  for (const [index, donation] of donations.entries()) {
    // Gives the indexes 2, 5, 8 and so on in the finished list. This works because donations are
    // inserted from front to back, so later ones don't move earlier ones. Past the end, `splice`
    // appends, so surplus donations follow each other.
    const position = (index + 1) * DONATION_INTERVAL - 1;
    cards.splice(position, 0, donation);
  }
  return cards;
}

export const createPlainCards = (products: readonly Product[]): ProductCards => ({
  groups: [],
  products: sortByTitle(products),
});
