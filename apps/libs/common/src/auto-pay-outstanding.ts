import { isCredit } from './invoices';
import { fromMinorUnits, toMinorUnits } from './money';
import type { Invoice } from './wire/payments/invoices';

type Bill = Pick<Invoice, 'amount' | 'createdTimestamp' | 'invoiceProducts'>;

export interface Part<Of = Invoice> {
  stripeInvoices: Of[];
  total: number;
}

/** What the next monthly payment takes of a member, and what is left for the one after it. */
export interface Outstanding<Of = Invoice> {
  currentOutstanding: Part<Of>;
  overflowOutstanding: Part<Of>;
  outstandingTotal: number;
}

/** What an invoice adds to a payment: a credit makes it less. */
export const amountToTotal = (invoice: Bill) => (isCredit(invoice) ? -invoice.amount : invoice.amount);

/** Credits come first, since they make room for more; then the oldest. A smaller one can still fit after a larger. */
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
