import { ProductType } from '@common/product-type';
import type { Product, ProductGroup } from '@common/wire/payments/products';

export interface FoldedProducts {
  matchedGroups: ProductGroup[];
  /** The products that are in none of these groups. */
  newProductList: Product[];
}

/**
 * Finds the groups with at least two of the given products, and the products that are left over. With `trim`, the
 * returned groups only link to the given products.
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
