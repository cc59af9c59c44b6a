import { ProductType } from '@common/product-type';
import type { LinkedProduct, Product, ProductGroup } from '@common/wire/payments/products';

export interface GroupedProducts {
  matchedGroups: ProductGroup[];
  /** The products that are in none of the `matchedGroups`. */
  newProductList: Product[];
}

/** Members only see a group if it has at least this many products. */
const MIN_GROUP_SIZE = 2;

/**
 * Finds the groups with at least two of the given products, and the products that are left over. With `trim`, the
 * returned groups only link to the given products. With `onlyPasses`, only passes are put into groups.
 */
export function removeMatchingProducts(
  groups: readonly ProductGroup[],
  products: readonly Product[],
  { trim = false, onlyPasses = false } = {},
): GroupedProducts {
  const groupableProducts = onlyPasses
    ? products.filter(({ stripeProductTypeId }) => stripeProductTypeId === ProductType.Pass)
    : products;
  const productById = new Map(groupableProducts.map((product) => [product.stripeProductId, product]));
  const groupedProductIds = new Set<number>();
  const matchedGroups: ProductGroup[] = [];
  for (const group of groups) {
    const linkedProducts = group.linkedProducts.map((link) => addProductToLink(link, productById));
    const matchedLinks = linkedProducts.filter((link) => productById.has(link.stripeProductId));
    if (matchedLinks.length < MIN_GROUP_SIZE) continue;

    for (const { stripeProductId } of matchedLinks) {
      groupedProductIds.add(stripeProductId);
    }
    matchedGroups.push({ ...group, linkedProducts: trim ? matchedLinks : linkedProducts });
  }
  const newProductList = products.filter(({ stripeProductId }) => !groupedProductIds.has(stripeProductId));
  return { matchedGroups, newProductList };
}

function addProductToLink(link: LinkedProduct, productById: ReadonlyMap<number, Product>): LinkedProduct {
  const product = productById.get(link.stripeProductId);
  return product ? { ...link, product } : link;
}
