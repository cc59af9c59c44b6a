import { isInCurrentSeason, isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { Product, ProductGroup, ProductTypeRecord } from '@common/wire/payments/products';
import { removeMatchingProducts } from './folded-products';

export const sectionKeys = [
  'matchFees',
  'memberships',
  'tickets',
  'merchandise',
  'fines',
  'donations',
  'passes',
] as const;
export type SectionKey = (typeof sectionKeys)[number];

export const typeBySection: Record<SectionKey, ProductTypeRecord['key']> = {
  matchFees: 'matchfee',
  memberships: 'membership',
  tickets: 'ticket',
  merchandise: 'fixed',
  fines: 'fine',
  donations: 'donation',
  passes: 'pass',
};

/** Adds the type to each product, because the server only sends its id. */
export function addProductTypes(
  products: readonly Product[],
  types: readonly ProductTypeRecord[],
): Product[] {
  return products.map((product) => {
    const productType = types.find((type) => type.stripeProductTypeId === product.stripeProductTypeId);
    return { ...product, productType };
  });
}

export interface ProductSection {
  key: SectionKey;
  /** The groups that are shown in place of their products. */
  groups: ProductGroup[];
  ungroupedProducts: Product[];
  /** All products of the section, including those in groups. */
  allProducts: Product[];
}

/**
 * Sorts the products of a season by type. A group with several types is in each of their sections. Groups with fewer
 * than two products are included, so that treasurers can still edit them, but members don't see these.
 */
export function createSections(
  products: readonly Product[],
  storedGroups: readonly ProductGroup[],
): ProductSection[] {
  const groups = removeDeletedProducts(storedGroups, products);
  const { matchedGroups, newProductList } = removeMatchingProducts(groups, products);
  const matchedGroupIds = new Set(matchedGroups.map(({ productGroupId }) => productGroupId));
  const smallGroups = groups.filter(({ productGroupId }) => !matchedGroupIds.has(productGroupId));
  const allGroups = [...matchedGroups, ...smallGroups];
  return sectionKeys.map((key) => {
    const isInSection = (product: Product) => product.productType?.key === typeBySection[key];
    return {
      key,
      groups: allGroups.filter((group) => {
        const linkedProducts = findLinkedProducts(group, products);
        // Groups without products are listed with the memberships.
        return linkedProducts.length ? linkedProducts.some(isInSection) : key === 'memberships';
      }),
      ungroupedProducts: newProductList.filter(isInSection),
      allProducts: products.filter(isInSection),
    };
  });
}

/** Removes the links to products that no longer exist. */
function removeDeletedProducts(
  groups: readonly ProductGroup[],
  products: readonly Product[],
): ProductGroup[] {
  const productIds = new Set(products.map(({ stripeProductId }) => stripeProductId));
  return groups.map((group) => ({
    ...group,
    linkedProducts: group.linkedProducts.filter(({ stripeProductId }) => productIds.has(stripeProductId)),
  }));
}

function findLinkedProducts({ linkedProducts }: ProductGroup, products: readonly Product[]): Product[] {
  const linkedIds = new Set(linkedProducts.map(({ stripeProductId }) => stripeProductId));
  return products.filter(({ stripeProductId }) => linkedIds.has(stripeProductId));
}

/** The names of the product's teams that don't exist in its season any more. */
export function findMissingTeams(
  { contactLabelIds, boughtContactLabelIds = [] }: Product,
  labels: readonly ContactLabel[],
): string[] {
  const teamIds = new Set([...contactLabelIds, ...boughtContactLabelIds]);
  const productTeams = labels.filter(({ contactLabelId }) => teamIds.has(contactLabelId));
  const missingTeams = productTeams.filter((team) => !isInCurrentSeason(team) || !isLive(team));
  return missingTeams.map(({ name }) => name);
}
