import { isOnSale, receivingAccounts, type ReceivingAccounts } from '@common/invoices';
import { isLive, labelsById } from '@common/members';
import { ProductType } from '@common/product-type';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import type { InvoiceProduct } from '@common/wire/payments/invoices';
import type { Product, ProductPlace } from '@common/wire/payments/products';

const merchandiseAndDonations: number[] = [ProductType.Merchandise, ProductType.Donation];

export const isActiveProduct = ({ deletedTimestamp }: Pick<Product, 'deletedTimestamp'>) =>
  deletedTimestamp === -1;

/** Passes are shown even outside their period of sale, because their card says when they can be bought. */
function isVisibleToBuyers(product: Product): boolean {
  const isPass = product.stripeProductTypeId === ProductType.Pass;
  return isPass ? isActiveProduct(product) : isOnSale(product);
}

/** Whether the club has chosen to show the product in this place, such as the newsfeed. */
const isPromotedIn = (product: Product, place: ProductPlace): boolean => !!product.displayOptions?.[place];

/** Whether the period in which the product is sold has begun and isn't over yet. */
export function isInSalePeriod(product: Product, now: number): boolean {
  const { availableFromTimestamp, availableUntilTimestamp } = product;
  const hasBegun = availableFromTimestamp === -1 || availableFromTimestamp < now;
  const isOver = availableUntilTimestamp !== -1 && availableUntilTimestamp <= now;
  return hasBegun && !isOver;
}

/** Whether the product is for any of these teams. A product without teams is for everybody. */
export function isProductForTeams(
  { contactLabelIds }: Pick<Product, 'contactLabelIds'>,
  teamIds: ReadonlySet<number>,
): boolean {
  const isForEverybody = !contactLabelIds.length;
  return isForEverybody || contactLabelIds.some((id) => teamIds.has(id));
}

/** Whether somebody is in a team only as the parent of a player. */
export const isInTeamAsParent = ({ clubRole }: AddressLabel): boolean => clubRole.name === 'Guardian';

/** Whether somebody is in one of the teams, other than as a parent. */
export function isOnAnyTeam(
  { addressLabels }: Pick<Contact, 'addressLabels'>,
  teamIds: ReadonlySet<number>,
): boolean {
  return addressLabels.some(
    (addressLabel) =>
      teamIds.has(addressLabel.contactLabelId) && isLive(addressLabel) && !isInTeamAsParent(addressLabel),
  );
}

/** The ids of a member's teams and groups. With the club's `labels`, the sections above them are included. */
export function getTeamIds(
  addressLabels: readonly AddressLabel[] | undefined,
  labels: readonly ContactLabel[] = [],
): Set<number> {
  const currentTeams = addressLabels?.filter(isLive) ?? [];
  const teamIds = currentTeams.map(({ contactLabelId }) => contactLabelId);
  return addParentSections(teamIds, labels);
}

/** Adds the sections above the given teams, because a product for a section is also for its teams. */
export function addParentSections(labelIds: Iterable<number>, labels: readonly ContactLabel[]): Set<number> {
  const labelById = labelsById(labels);
  const allIds = new Set(labelIds);
  // The loop also visits the ids that are added to the set meanwhile.
  for (const labelId of allIds) {
    const { parentContactLabelId = 0 } = labelById.get(labelId) ?? {};
    if (parentContactLabelId > 0) {
      allIds.add(parentContactLabelId);
    }
  }
  return allIds;
}

const cardTypesByPlace: Partial<Record<ProductPlace, number[]>> = {
  paymentPage: [ProductType.Merchandise],
  newsfeed: [...merchandiseAndDonations, ProductType.Pass],
};

/** Whether there are any product cards to show in this place. */
export function hasProductCards(
  products: readonly Product[],
  labelIds: ReadonlySet<number>,
  place: ProductPlace,
): boolean {
  const shownTypes = cardTypesByPlace[place] ?? merchandiseAndDonations;
  return products.some(
    (product) =>
      isOnSale(product) &&
      shownTypes.includes(product.stripeProductTypeId) &&
      isPromotedIn(product, place) &&
      isProductForTeams(product, labelIds),
  );
}

/** The products that a member of these teams can buy in this place, such as the newsfeed. */
export function findOfferedProducts(
  products: readonly Product[],
  labelIds: ReadonlySet<number>,
  place: ProductPlace,
): Product[] {
  const merchandiseAndPasses: number[] = [ProductType.Merchandise, ProductType.Pass];
  const isTypeOffered = ({ stripeProductTypeId }: Product) =>
    place === 'newsfeed' || merchandiseAndPasses.includes(stripeProductTypeId);
  return products.filter(
    (product) =>
      isVisibleToBuyers(product) &&
      isTypeOffered(product) &&
      !product.treasurerProduct &&
      isPromotedIn(product, place) &&
      isProductForTeams(product, labelIds),
  );
}

/**
 * The products that can be added to the basket when an invoice is paid. Their money has to go to the same accounts as
 * that of the invoice.
 */
export function findProductsForBasket(
  products: readonly Product[],
  invoiceProduct: InvoiceProduct,
  labelIds: ReadonlySet<number>,
  club: ReceivingAccounts,
): Product[] {
  const invoiceAccounts = receivingAccounts(invoiceProduct, club);
  const usesSameAccounts = (product: Product) => {
    const productAccounts = receivingAccounts(product, club);
    return (
      productAccounts.stripeConnectedAccountId === invoiceAccounts.stripeConnectedAccountId &&
      productAccounts.goCardlessAccountId === invoiceAccounts.goCardlessAccountId
    );
  };
  return products.filter(
    (product) =>
      isOnSale(product) &&
      merchandiseAndDonations.includes(product.stripeProductTypeId) &&
      isPromotedIn(product, 'checkout') &&
      isProductForTeams(product, labelIds) &&
      usesSameAccounts(product),
  );
}

/**
 * The ids of a member's teams and groups, and of the sections above them. Teams in which they are only a parent don't
 * count.
 */
export function getBuyerTeamIds(
  memberLabels: readonly { addressLabel: AddressLabel; contactLabel: ContactLabel }[],
): Set<number> {
  const ownLabels = memberLabels.filter(({ addressLabel }) => !isInTeamAsParent(addressLabel));
  const ids = ownLabels.flatMap(({ contactLabel }) => {
    const isTeamOrGroup = contactLabel.displayRegistration || contactLabel.displayTeam;
    const sectionIds = [
      contactLabel.parentSectionContactLabelId,
      contactLabel.parentSubSectionContactLabelId ?? 0,
    ];
    return isTeamOrGroup ? [...sectionIds, contactLabel.contactLabelId] : sectionIds;
  });
  return new Set(ids.filter((id) => id > 0));
}
