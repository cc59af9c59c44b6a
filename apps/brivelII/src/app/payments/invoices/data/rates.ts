import type { Invoice } from '@common/wire/payments/invoices';
import type { Price, Product } from '@common/wire/payments/products';

/** Finds the product of an invoice. The invoice can be for its full price or for a concession. */
export function productOfInvoice(
  { invoiceProducts: [line] }: Pick<Invoice, 'invoiceProducts'>,
  products: readonly Product[],
): Product | undefined {
  if (!line) return undefined;
  const isAsked = ({ stripeProductId, currentStripeInvoiceProductId }: Price) =>
    stripeProductId === line.stripeProductId || currentStripeInvoiceProductId === line.stripeInvoiceProductId;
  return products.find((product) => isAsked(product) || product.concessionaryProducts.some(isAsked));
}

/** Returns the id of the price for a concession, or of the full price for 0. */
export function priceIdOf(base: Product, stripeConcessionId: number): number | undefined {
  if (!stripeConcessionId) return base.currentStripeInvoiceProductId;
  return base.concessionaryProducts.find(
    ({ concession, deletedTimestamp }) =>
      deletedTimestamp === -1 && concession.stripeConcessionId === stripeConcessionId,
  )?.currentStripeInvoiceProductId;
}
