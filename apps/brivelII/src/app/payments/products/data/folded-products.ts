import { ProductType } from '@common/product-type';
import type { Product, ProductGroup } from '@common/wire/payments/products';

export interface FoldedProducts {
  matchedGroups: ProductGroup[];
  /** What stays a card of its own. */
  newProductList: Product[];
}

/**
 * Puts products into their groups, where at least two of a group are in the list. With `trim` a group keeps only the
 * links to those. The given groups stay as they were.
 */
export function removeMatchingProducts(
  groups: readonly ProductGroup[],
  products: readonly Product[],
  { trim = false, onlyPasses = false } = {},
): FoldedProducts {
  const listed = new Map(
    products
      .filter(({ stripeProductTypeId }) => !onlyPasses || stripeProductTypeId === ProductType.Pass)
      .map((product) => [product.stripeProductId, product]),
  );
  const folded = new Set<number>();
  const matchedGroups = groups.flatMap((group): ProductGroup[] => {
    const linkedProducts = group.linkedProducts.map((link) => {
      const product = listed.get(link.stripeProductId);
      return product ? { ...link, product } : link;
    });
    const matched = linkedProducts.filter(({ stripeProductId }) => listed.has(stripeProductId));
    if (matched.length < 2) return [];
    for (const { stripeProductId } of matched) {
      folded.add(stripeProductId);
    }
    return [{ ...group, linkedProducts: trim ? matched : linkedProducts }];
  });
  const newProductList = products.filter(({ stripeProductId }) => !folded.has(stripeProductId));
  return { matchedGroups, newProductList };
}
