import type { Invoice } from '@common/wire/payments/invoices';
import type { Price, Product } from '@common/wire/payments/products';

/** The product of which an invoice asks one price: the full one, or a concession. */
export function baseProductOf(
  { invoiceProducts: [line] }: Pick<Invoice, 'invoiceProducts'>,
  products: readonly Product[],
): Product | undefined {
  if (!line) return undefined;
  const isAsked = ({ stripeProductId, currentStripeInvoiceProductId }: Price) =>
    stripeProductId === line.stripeProductId || currentStripeInvoiceProductId === line.stripeInvoiceProductId;
  return products.find((product) => isAsked(product) || product.concessionaryProducts.some(isAsked));
}

/** The id of a product's price for a reason to ask for less; with 0 of the full one. */
export function priceOf(base: Product, stripeConcessionId: number): number | undefined {
  if (!stripeConcessionId) return base.currentStripeInvoiceProductId;
  return base.concessionaryProducts.find(
    ({ concession, deletedTimestamp }) =>
      deletedTimestamp === -1 && concession.stripeConcessionId === stripeConcessionId,
  )?.currentStripeInvoiceProductId;
}
