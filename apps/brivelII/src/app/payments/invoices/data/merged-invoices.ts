/*
 * Matches invoices by `stripeInvoiceId`: known ones are merged in place, unknown ones are
 * appended, and deleted ones are dropped last, so a change can also remove an invoice. Neither
 * input list is modified.
 */
import type { Invoice } from '@common/wire/payments/invoices';

/**
 * Applies the latest changes to a list of invoices. Empty values in a change are ignored, except for undone payments
 * and for amounts, which can be 0.
 */
export function mergeInvoiceChanges(
  previousInvoices: readonly Invoice[],
  changedInvoices: readonly Invoice[],
): Invoice[] {
  const changesById = new Map(changedInvoices.map((invoice) => [invoice.stripeInvoiceId, invoice]));
  const previousIds = new Set(previousInvoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
  const updatedInvoices = previousInvoices.map((invoice) => {
    const change = changesById.get(invoice.stripeInvoiceId);
    return change ? mergeInvoice(invoice, change) : invoice;
  });
  const newInvoices = changedInvoices.filter(({ stripeInvoiceId }) => !previousIds.has(stripeInvoiceId));
  // A missing timestamp, -1 and 0 all count as not deleted.
  const isNotDeleted = ({ deletedTimestamp = -1 }: Invoice) => deletedTimestamp < 1;
  return [...updatedInvoices, ...newInvoices].filter(isNotDeleted);
}

function mergeInvoice(invoice: Invoice, change: Invoice): Invoice {
  // Drops 0, '', false and null, but -1 is truthy, so a `paidTimestamp` of -1 still overwrites the
  // old one.
  const nonEmptyChanges = Object.fromEntries(Object.entries(change).filter(([, value]) => !!value));
  const { amount, amountCash, partPaid } = change;
  // These three must follow the spread: if `amount` goes from 50 to 0, the filter has dropped the
  // 0 and 50 would remain.
  const updatedInvoice: Invoice = { ...invoice, ...nonEmptyChanges, amount, amountCash, partPaid };
  const isPaymentUndone = invoice.paidTimestamp > -1 && change.paidTimestamp === -1;
  if (!isPaymentUndone) return updatedInvoice;

  // Copied even when empty, otherwise the details of the undone payment would survive the merge.
  const { paymentType, paidById, goCardlessStatus, goCardlessMandateId, movedFromId } = change;
  return { ...updatedInvoice, paymentType, paidById, goCardlessStatus, goCardlessMandateId, movedFromId };
}
