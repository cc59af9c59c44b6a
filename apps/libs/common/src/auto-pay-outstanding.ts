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
  const creditsThenOldest = [...invoices].sort(
    (a, b) => Number(isCredit(b)) - Number(isCredit(a)) || a.createdTimestamp - b.createdTimestamp,
  );
  const current: Of[] = [];
  const overflow: Of[] = [];
  let currentTotal = 0;
  let overflowTotal = 0;

  for (const invoice of creditsThenOldest) {
    const amount = toMinorUnits(amountToTotal(invoice));
    const fitsLimit = currentTotal + amount <= toMinorUnits(limit);
    if (fitsLimit) {
      current.push(invoice);
      currentTotal += amount;
    } else {
      overflow.push(invoice);
      overflowTotal += amount;
    }
  }

  return {
    currentOutstanding: { stripeInvoices: current, total: fromMinorUnits(currentTotal) },
    overflowOutstanding: { stripeInvoices: overflow, total: fromMinorUnits(overflowTotal) },
    outstandingTotal: fromMinorUnits(currentTotal + overflowTotal),
  };
}
