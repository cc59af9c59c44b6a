import type { Invoice } from '@common/wire/payments/invoices';

/**
 * Applies the latest changes to a list of invoices. Empty values in a change are ignored, except for undone payments
 * and for amounts, which can be 0.
 */
export function mergeInvoiceChanges(known: readonly Invoice[], changes: readonly Invoice[]): Invoice[] {
  const changed = new Map(changes.map((invoice) => [invoice.stripeInvoiceId, invoice]));
  const old = new Set(known.map(({ stripeInvoiceId }) => stripeInvoiceId));
  const renewed = known.map((invoice) => {
    const change = changed.get(invoice.stripeInvoiceId);
    return change ? mergeInvoice(invoice, change) : invoice;
  });
  return [...renewed, ...changes.filter(({ stripeInvoiceId }) => !old.has(stripeInvoiceId))].filter(
    ({ deletedTimestamp = -1 }) => deletedTimestamp < 1,
  );
}

function mergeInvoice(invoice: Invoice, change: Invoice): Invoice {
  const said = Object.fromEntries(Object.entries(change).filter(([, value]) => !!value));
  const isUndone = invoice.paidTimestamp > -1 && change.paidTimestamp === -1;
  const { amount, amountCash, partPaid } = change;
  const { paymentType, paidById, goCardlessStatus, goCardlessMandateId, movedFromId } = change;
  return {
    ...invoice,
    ...said,
    amount,
    amountCash,
    partPaid,
    ...(isUndone && { paymentType, paidById, goCardlessStatus, goCardlessMandateId, movedFromId }),
  };
}
