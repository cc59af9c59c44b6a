import { isOnSale, receivingAccounts, type ReceivingAccounts } from '@common/invoices';
import { isLive, labelsById } from '@common/members';
import { ProductType } from '@common/product-type';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import type { InvoiceProduct } from '@common/wire/payments/invoices';
import type { Product, ProductPlace } from '@common/wire/payments/products';

const goods: number[] = [ProductType.Merchandise, ProductType.Donation];

export const isForSale = ({ deletedTimestamp }: Pick<Product, 'deletedTimestamp'>) => deletedTimestamp === -1;

/** A pass says itself when it can be bought; everything else is offered only while it can. */
const isOffered = (product: Product) =>
  product.stripeProductTypeId === ProductType.Pass ? isForSale(product) : isOnSale(product);

/** A product without teams is for everybody. */
export const isFor = ({ contactLabelIds }: Pick<Product, 'contactLabelIds'>, labelIds: ReadonlySet<number>) =>
  !contactLabelIds.length || contactLabelIds.some((id) => labelIds.has(id));

/** Parents stand on the teams of their children, and needn't be members for that. */
export const isForChild = ({ clubRole }: AddressLabel): boolean => clubRole.name === 'Guardian';

/** On one of the teams, and not only as a parent. */
export const isOnTeam = ({ addressLabels }: Pick<Contact, 'addressLabels'>, teams: ReadonlySet<number>) =>
  addressLabels.some((place) => teams.has(place.contactLabelId) && isLive(place) && !isForChild(place));

/** Where a member is; with the club's `labels` also what is above that: what is for a section is for its teams. */
export function liveLabelIds(
  addressLabels: readonly AddressLabel[] | undefined,
  labels: readonly ContactLabel[] = [],
): Set<number> {
  const ids = addressLabels?.filter(isLive).map(({ contactLabelId }) => contactLabelId);
  return withLabelsAbove(ids ?? [], labels);
}

/** What is for a section is for its teams, and so for their events. */
export function withLabelsAbove(asked: Iterable<number>, labels: readonly ContactLabel[]): Set<number> {
  const byId = labelsById(labels);
  const ids = new Set(asked);
  // Those that are added are looked at as well.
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

/** Whether a place that shows cards of products has anything to show. */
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

/** What one person can buy in a place. */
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

/** What goes into the same basket: its money goes where that of the invoice goes. */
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

/** The teams and groups of a member for which something can be bought, with what is above them. */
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
