import { isOnSale, receivingAccounts, type ReceivingAccounts } from '@common/invoices';
import { isLive, labelsById } from '@common/members';
import { ProductType } from '@common/product-type';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import type { InvoiceProduct } from '@common/wire/payments/invoices';
import type { Product, ProductPlace } from '@common/wire/payments/products';

const goods: number[] = [ProductType.Merchandise, ProductType.Donation];

export const isForSale = ({ deletedTimestamp }: Pick<Product, 'deletedTimestamp'>) => deletedTimestamp === -1;

/** Passes are shown even outside their period of sale, because their card says when they can be bought. */
const isOffered = (product: Product) =>
  product.stripeProductTypeId === ProductType.Pass ? isForSale(product) : isOnSale(product);

/** Whether the product is for any of these teams. A product without teams is for everybody. */
export const isFor = ({ contactLabelIds }: Pick<Product, 'contactLabelIds'>, labelIds: ReadonlySet<number>) =>
  !contactLabelIds.length || contactLabelIds.some((id) => labelIds.has(id));

/** Whether somebody is in a team only as the parent of a player. */
export const isForChild = ({ clubRole }: AddressLabel): boolean => clubRole.name === 'Guardian';

/** Whether somebody is in one of the teams, other than as a parent. */
export const isOnTeam = ({ addressLabels }: Pick<Contact, 'addressLabels'>, teams: ReadonlySet<number>) =>
  addressLabels.some((place) => teams.has(place.contactLabelId) && isLive(place) && !isForChild(place));

/** The ids of a member's teams and groups. With the club's `labels`, the sections above them are included. */
export function liveLabelIds(
  addressLabels: readonly AddressLabel[] | undefined,
  labels: readonly ContactLabel[] = [],
): Set<number> {
  const ids = addressLabels?.filter(isLive).map(({ contactLabelId }) => contactLabelId);
  return withLabelsAbove(ids ?? [], labels);
}

/** Adds the sections above the given teams, because a product for a section is also for its teams. */
export function withLabelsAbove(asked: Iterable<number>, labels: readonly ContactLabel[]): Set<number> {
  const byId = labelsById(labels);
  const ids = new Set(asked);
  // The loop also visits the ids that are added to the set meanwhile.
  for (const id of ids) {
    const { parentContactLabelId: above = 0 } = byId.get(id) ?? {};
    if (above > 0) {
      ids.add(above);
    }
  }
  return ids;
}

const cards: Partial<Record<ProductPlace, number[]>> = {
  paymentPage: [ProductType.Merchandise],
  newsfeed: [...goods, ProductType.Pass],
};

/** Whether there are any product cards to show in this place. */
export function hasCards(
  products: readonly Product[],
  labelIds: ReadonlySet<number>,
  place: ProductPlace,
): boolean {
  const shown = cards[place] ?? goods;
  return products.some(
    (product) =>
      isOnSale(product) &&
      shown.includes(product.stripeProductTypeId) &&
      !!product.displayOptions?.[place] &&
      isFor(product, labelIds),
  );
}

/** The products that a person can buy in this place. */
export function offeredTo(
  products: readonly Product[],
  labelIds: ReadonlySet<number>,
  place: ProductPlace,
): Product[] {
  const kinds: number[] = [ProductType.Merchandise, ProductType.Pass];
  return products.filter(
    (product) =>
      isOffered(product) &&
      (place === 'newsfeed' || kinds.includes(product.stripeProductTypeId)) &&
      !product.treasurerProduct &&
      !!product.displayOptions?.[place] &&
      isFor(product, labelIds),
  );
}

/** The products that can be added to the basket of an invoice. Their money has to go to the same accounts. */
export function offeredBeside(
  products: readonly Product[],
  invoiceProduct: InvoiceProduct,
  labelIds: ReadonlySet<number>,
  club: ReceivingAccounts,
): Product[] {
  const goal = receivingAccounts(invoiceProduct, club);
  const isSame = (product: Product) => {
    const own = receivingAccounts(product, club);
    return (
      own.stripeConnectedAccountId === goal.stripeConnectedAccountId &&
      own.goCardlessAccountId === goal.goCardlessAccountId
    );
  };
  return products.filter(
    (product) =>
      isOnSale(product) &&
      goods.includes(product.stripeProductTypeId) &&
      !!product.displayOptions?.checkout &&
      isFor(product, labelIds) &&
      isSame(product),
  );
}

/**
 * The ids of a member's teams and groups, and of the sections above them. Teams in which they are only a parent don't
 * count.
 */
export function buyingLabelIds(
  places: readonly { addressLabel: AddressLabel; contactLabel: ContactLabel }[],
): Set<number> {
  const ids = places
    .filter(({ addressLabel }) => !isForChild(addressLabel))
    .flatMap(({ contactLabel }) => [
      contactLabel.parentSectionContactLabelId,
      contactLabel.parentSubSectionContactLabelId ?? 0,
      contactLabel.displayRegistration || contactLabel.displayTeam ? contactLabel.contactLabelId : 0,
    ]);
  return new Set(ids.filter((id) => id > 0));
}
