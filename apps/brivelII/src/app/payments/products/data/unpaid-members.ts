import { invoiceLines, isOwed } from '@common/invoices';
import type { Invoice, InvoiceProduct } from '@common/wire/payments/invoices';
import type { Price, Product } from '@common/wire/payments/products';
import { getSellableIds } from './ordered-options';

/** Returns the ids of the members who still have to pay for this product. */
export function findMembersWhoOwe(invoices: readonly Invoice[], product: Product): Set<number> {
  const productIds = getSellableIds(product);
  const unpaidInvoices = invoices.filter((invoice) => {
    const isForProduct = invoiceLines(invoice).some((line) => productIds.includes(line.stripeProductId));
    return isForProduct && isOwed(invoice);
  });
  return new Set(unpaidInvoices.map(({ userAccountId }) => userAccountId));
}

/**
 * Returns the ids of the members who still owe another price for this product than it has now. Amounts that a treasurer
 * has changed for one member don't count.
 */
export function findMembersWithOldPrice(invoices: readonly Invoice[], product: Product): Set<number> {
  const prices: Price[] = [product, ...product.concessionaryProducts];
  const hasOldPrice = (line: InvoiceProduct) => {
    const price = prices.find(({ stripeProductId }) => stripeProductId === line.stripeProductId);
    return !!price && !isSamePrice(line, price, product);
  };
  const invoicesWithOldPrice = invoices.filter((invoice) => {
    const hasOwnAmount = (invoice.amendedAmountTimestamp ?? -1) > 0;
    return !hasOwnAmount && invoiceLines(invoice).some(hasOldPrice);
  });
  return findMembersWhoOwe(invoicesWithOldPrice, product);
}

function isSamePrice(line: InvoiceProduct, price: Price, product: Product): boolean {
  const { cost, costCash = cost, instalmentCost = 0 } = line;
  // A concession without a price for its instalments has that of the product.
  const newInstalmentCost = price.instalmentCost ?? product.instalmentCost;
  return cost === price.cost && costCash === price.costCash && instalmentCost === newInstalmentCost;
}
