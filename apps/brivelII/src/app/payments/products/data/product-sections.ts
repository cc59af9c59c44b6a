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
  /** They stand for their products. */
  groups: ProductGroup[];
  products: Product[];
  /** Those in the groups, too. */
  all: Product[];
}

/** A season's products by their kind. A group of several kinds stands in each of them. Groups without two products at least show no member anything, but can be changed. */
export function sectionsOf(
  products: readonly Product[],
  storedGroups: readonly ProductGroup[],
): ProductSection[] {
  const ids = new Set(products.map(({ stripeProductId }) => stripeProductId));
  // A group keeps its links to products that were deleted since.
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

/** Teams of a product that its season doesn't know any more. */
export function lostTeams(
  { contactLabelIds, boughtContactLabelIds = [] }: Product,
  labels: readonly ContactLabel[],
): string[] {
  const ids = new Set([...contactLabelIds, ...boughtContactLabelIds]);
  return labels
    .filter((label) => ids.has(label.contactLabelId) && (!isInCurrentSeason(label) || !isLive(label)))
    .map(({ name }) => name);
}
