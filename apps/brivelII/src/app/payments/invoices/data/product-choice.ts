import { ProductType } from '@common/product-type';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { Product } from '@common/wire/payments/products';
import { isFor, withLabelsAbove } from '../../products/data/offered-products';

/**
 * The products that an event can sell: those for its teams, and those that it already sells. An event without teams can
 * sell all products of this type.
 */
export function productsForEvent(
  products: readonly Product[],
  productTypeId: number,
  { contactLabelIds, stripeProductIds = [] }: Partial<EventFixture>,
  labels: readonly ContactLabel[],
): Product[] {
  const teams = contactLabelIds && withLabelsAbove(contactLabelIds, labels);
  const kinds = productTypeId === ProductType.Ticket ? [productTypeId, ProductType.Pass] : [productTypeId];
  return products
    .filter(
      (product) =>
        kinds.includes(product.stripeProductTypeId) &&
        (!teams || isFor(product, teams) || stripeProductIds.includes(product.stripeProductId)),
    )
    .sort((a, b) => a.stripeProductTypeId - b.stripeProductTypeId);
}
