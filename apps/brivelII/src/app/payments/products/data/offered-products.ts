import { isLive } from '@common/members';
import { ProductType } from '@common/product-type';
import type { AddressLabel, ContactLabel } from '@common/wire/contacts';
import type { InvoiceProduct } from '@common/wire/payments/invoices';
import type { Product, ProductPlace } from '@common/wire/payments/products';

const goods: number[] = [ProductType.Merchandise, ProductType.Donation];

export const isForSale = ({ deletedTimestamp }: Pick<Product, 'deletedTimestamp'>) => deletedTimestamp === -1;

/** A product without teams is for everybody. */
export const isFor = ({ contactLabelIds }: Pick<Product, 'contactLabelIds'>, labelIds: ReadonlySet<number>) =>
  !contactLabelIds.length || contactLabelIds.some((id) => labelIds.has(id));

export const liveLabelIds = (addressLabels: readonly AddressLabel[] | undefined): Set<number> =>
  new Set(addressLabels?.filter(isLive).map(({ contactLabelId }) => contactLabelId));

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
      isForSale(product) &&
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
      isForSale(product) &&
      (place === 'newsfeed' || kinds.includes(product.stripeProductTypeId)) &&
      !product.treasurerProduct &&
      !!product.displayOptions?.[place] &&
      isFor(product, labelIds),
  );
}

/** What goes into the same basket: its money goes where that of the invoice goes. */
export function offeredBeside(
  products: readonly Product[],
  { stripeConnectedAccountId, goCardlessAccountId }: InvoiceProduct,
  labelIds: ReadonlySet<number>,
): Product[] {
  return products.filter(
    (product) =>
      isForSale(product) &&
      goods.includes(product.stripeProductTypeId) &&
      !!product.displayOptions?.checkout &&
      isFor(product, labelIds) &&
      product.stripeConnectedAccountId === stripeConnectedAccountId &&
      product.goCardlessAccountId === goCardlessAccountId,
  );
}

/** The teams and groups of a member for which something can be bought, with what is above them. */
export function buyingLabelIds(
  places: readonly { addressLabel: AddressLabel; contactLabel: ContactLabel }[],
): Set<number> {
  const ids = places
    .filter(({ addressLabel }) => addressLabel.clubRole.name !== 'Guardian')
    .flatMap(({ contactLabel }) => [
      contactLabel.parentSectionContactLabelId,
      contactLabel.parentSubSectionContactLabelId ?? 0,
      contactLabel.displayRegistration || contactLabel.displayTeam ? contactLabel.contactLabelId : 0,
    ]);
  return new Set(ids.filter((id) => id > 0));
}
