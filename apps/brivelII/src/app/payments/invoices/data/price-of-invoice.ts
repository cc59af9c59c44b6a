import type { Invoice } from '@common/wire/payments/invoices';
import type { Price, Product } from '@common/wire/payments/products';

/** Finds the product of an invoice. The invoice can be for its full price or for a concession. */
export function productOfInvoice(
  invoice: Pick<Invoice, 'invoiceProducts'>,
  products: readonly Product[],
): Product | undefined {
  const [invoiceProduct] = invoice.invoiceProducts;
  if (!invoiceProduct) return undefined;

  const isOnInvoice = (price: Price) =>
    price.stripeProductId === invoiceProduct.stripeProductId ||
    price.currentStripeInvoiceProductId === invoiceProduct.stripeInvoiceProductId;
  return products.find((product) => isOnInvoice(product) || product.concessionaryProducts.some(isOnInvoice));
}

/** Returns the id of the price for a concession, or of the full price for 0. */
export function priceIdOf(product: Product, stripeConcessionId: number): number | undefined {
  const isFullPrice = !stripeConcessionId;
  if (isFullPrice) return product.currentStripeInvoiceProductId;

  const concession = product.concessionaryProducts.find(
    (row) => row.deletedTimestamp === -1 && row.concession.stripeConcessionId === stripeConcessionId,
  );
  return concession?.currentStripeInvoiceProductId;
}
