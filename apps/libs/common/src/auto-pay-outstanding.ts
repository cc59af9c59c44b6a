import { isCredit } from './invoices';
import { fromMinorUnits, toMinorUnits } from './money';
import type { Invoice } from './wire/payments/invoices';

type Bill = Pick<Invoice, 'amount' | 'createdTimestamp' | 'invoiceProducts'>;

export interface InvoiceGroup<Of = Invoice> {
  stripeInvoices: Of[];
  total: number;
}

/** What the next monthly payment takes from a member, and which invoices have to wait for the one after it. */
export interface Outstanding<Of = Invoice> {
  currentOutstanding: InvoiceGroup<Of>;
  overflowOutstanding: InvoiceGroup<Of>;
  outstandingTotal: number;
}

/** What an invoice adds to a payment. A credit reduces it. */
export const amountToTotal = (invoice: Bill) => (isCredit(invoice) ? -invoice.amount : invoice.amount);

/**
 * Splits invoices into those that fit the limit of the next monthly payment, and those that have to wait. Credits come first
 * because they make room for more, then the oldest invoices.
 */
export function splitByLimit<Of extends Bill>(invoices: readonly Of[], limit: number): Outstanding<Of> {
  const parts = { current: [] as Of[], overflow: [] as Of[] };
  const totals = { current: 0, overflow: 0 };
  const sorted = [...invoices].sort(
    (one, other) =>
      Number(isCredit(other)) - Number(isCredit(one)) || one.createdTimestamp - other.createdTimestamp,
  );
  for (const invoice of sorted) {
    const amount = toMinorUnits(amountToTotal(invoice));
    const part = totals.current + amount <= toMinorUnits(limit) ? 'current' : 'overflow';
    parts[part].push(invoice);
    totals[part] += amount;
  }
  return {
    currentOutstanding: { stripeInvoices: parts.current, total: fromMinorUnits(totals.current) },
    overflowOutstanding: { stripeInvoices: parts.overflow, total: fromMinorUnits(totals.overflow) },
    outstandingTotal: fromMinorUnits(totals.current + totals.overflow),
  };
}
