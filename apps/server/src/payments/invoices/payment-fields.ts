import { amountDue, chargedAmount, includedTax, isSettledByCredit } from '@common/invoices';
import { fromMinorUnits, toMinorUnits } from '@common/money';
import type { Session } from '../../handlers';
import type { InvoicePrice, StoredInvoice } from './ledger';

/** Payments that a treasurer or manager records by hand: in cash, with a card terminal or by bank transfer. */
export type ManualPaymentType = 'CASH' | 'POS' | 'BACS';
export const PARTLY_PAID_MESSAGE = 'Conflict: part of this has already been paid';

/** Whether an invoice counts as paid only because somebody has reduced its amount to 0. */
export const isWaivedInvoice = (invoice: StoredInvoice): boolean =>
  isSettledByCredit(invoice) && !amountDue(invoice);

export const UNPAID_FIELDS: Partial<StoredInvoice> = {
  paidTimestamp: -1,
  paymentType: null,
  paidById: 0,
  collectedById: 0,
  clubIncome: 0,
  goCardlessStatus: null,
  goCardlessMandateId: 0,
  paidFrom: undefined,
  usedCredits: undefined,
  stripeTransactionId: undefined,
  stripePaymentIntentId: undefined,
};

export function paidFields(
  invoice: StoredInvoice,
  paymentType: NonNullable<StoredInvoice['paymentType']>,
): Partial<StoredInvoice> {
  const receivedAmount = paymentType === 'CREDIT' ? 0 : chargedAmount({ ...invoice, paymentType });
  return {
    paymentType,
    paidById: invoice.userAccountId,
    paidTimestamp: Date.now(),
    goCardlessStatus: null,
    deferred: 0,
    deferredById: 0,
    clubIncome: receivedAmount,
  };
}

/** The fields that mark an invoice as paid, with the signed-in person as the one who has received the money. */
export const manualPaymentFields = (
  invoice: StoredInvoice,
  paymentType: ManualPaymentType,
  { userId }: Session,
): Partial<StoredInvoice> => ({
  ...paidFields(invoice, paymentType),
  collectedById: userId,
  ...taxFieldIfChanged(invoice.amount, chargedAmount({ ...invoice, paymentType }), invoice),
});

/**
 * The new tax if the amount has changed, for example because the price in cash is lower. Otherwise, an empty object.
 */
export function taxFieldIfChanged(
  previousAmount: number,
  newAmount: number,
  { invoiceProducts }: StoredInvoice,
): Pick<StoredInvoice, 'amountVat'> {
  if (previousAmount === newAmount) return {};
  return { amountVat: includedTax(newAmount, invoiceProducts[0]?.vat) };
}

/** Subtracts what was already paid from the price of an invoice. `paidMinorUnits` is in pence or cents. */
export function subtractFromPrice(
  price: InvoicePrice,
  paidMinorUnits: number,
  [product]: StoredInvoice['invoiceProducts'],
) {
  const subtract = (amount: number) => fromMinorUnits(Math.max(0, toMinorUnits(amount) - paidMinorUnits));
  const remainingOnline = subtract(price.amount);
  const remainingCash = subtract(price.amountCash);
  // For example, an invoice costs £12 online and £10 in cash. After a part payment of £10, the other £2 are still due,
  // also in cash.
  const isCashPriceCovered = price.amountCash > 0 && remainingCash === 0;
  return {
    amount: remainingOnline,
    amountCash: isCashPriceCovered ? remainingOnline : remainingCash,
    amountVat: includedTax(remainingOnline, product?.vat),
    partPayments: paidMinorUnits ? { sum: fromMinorUnits(paidMinorUnits), price } : undefined,
  };
}
