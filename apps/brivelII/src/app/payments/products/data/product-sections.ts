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

export const typeOfSection: Record<SectionKey, ProductTypeRecord['key']> = {
  matchFees: 'matchfee',
  memberships: 'membership',
  tickets: 'ticket',
  merchandise: 'fixed',
  fines: 'fine',
  donations: 'donation',
  passes: 'pass',
};

export interface ProductSection {
  key: SectionKey;
  /** The groups that are shown in place of their products. */
  groups: ProductGroup[];
  products: Product[];
  /** All products of the section, including those in groups. */
  all: Product[];
}

/**
 * Sorts the products of a season by type. A group with several types is in each of their sections. Groups with fewer
 * than two products are included, so that treasurers can still edit them, but members don't see these.
 */
export function sectionsOf(
  products: readonly Product[],
  storedGroups: readonly ProductGroup[],
): ProductSection[] {
  const ids = new Set(products.map(({ stripeProductId }) => stripeProductId));
  // Groups may still link to deleted products.
  const groups = storedGroups.map((group) => ({
    ...group,
    linkedProducts: group.linkedProducts.filter(({ stripeProductId }) => ids.has(stripeProductId)),
  }));
  const { matchedGroups, newProductList } = removeMatchingProducts(groups, products);
  const others = groups.filter(
    (group) => !matchedGroups.some((one) => one.productGroupId === group.productGroupId),
  );
  const isOf = (key: SectionKey) => (product: Product | undefined) =>
    product?.productType?.key === typeOfSection[key];
  const inGroup = ({ linkedProducts }: ProductGroup) =>
    products.filter(({ stripeProductId }) =>
      linkedProducts.some((link) => link.stripeProductId === stripeProductId),
    );
  return sectionKeys.map((key) => ({
    key,
    groups: [...matchedGroups, ...others].filter((group) => {
      const linked = inGroup(group);
      return linked.length ? linked.some(isOf(key)) : key === 'memberships';
    }),
    products: newProductList.filter(isOf(key)),
    all: products.filter(isOf(key)),
  }));
}

/** The names of the product's teams that don't exist in its season any more. */
export function lostTeams(
  { contactLabelIds, boughtContactLabelIds = [] }: Product,
  labels: readonly ContactLabel[],
): string[] {
  const ids = new Set([...contactLabelIds, ...boughtContactLabelIds]);
  return labels
    .filter((label) => ids.has(label.contactLabelId) && (!isInCurrentSeason(label) || !isLive(label)))
    .map(({ name }) => name);
}
