import { ProductType } from '@common/product-type';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { Product } from '@common/wire/payments/products';
import { addParentSections, isProductForTeams } from '../../products/data/offered-products';

/**
 * The products that an event can sell: those for its teams, and those that it already sells. An event without teams can
 * sell all products of this type.
 */
export function productsForEvent(
  products: readonly Product[],
  productTypeId: number,
  event: Partial<EventFixture>,
  labels: readonly ContactLabel[],
): Product[] {
  const { contactLabelIds, stripeProductIds = [] } = event;
  const teamAndSectionIds = contactLabelIds && addParentSections(contactLabelIds, labels);
  const isForEvent = (product: Product) => {
    const isForItsTeams = !teamAndSectionIds || isProductForTeams(product, teamAndSectionIds);
    return isForItsTeams || stripeProductIds.includes(product.stripeProductId);
  };
  // Passes can be used instead of tickets.
  const isTicket = productTypeId === ProductType.Ticket;
  const productTypeIds = isTicket ? [productTypeId, ProductType.Pass] : [productTypeId];
  return products
    .filter((product) => productTypeIds.includes(product.stripeProductTypeId) && isForEvent(product))
    .sort((a, b) => a.stripeProductTypeId - b.stripeProductTypeId);
}
