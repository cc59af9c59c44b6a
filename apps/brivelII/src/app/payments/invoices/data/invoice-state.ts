import type { Invoice } from '@common/wire/payments/invoices';

/** In these states, the owner of the card has to do something before the bank pays. */
const STATUSES_WAITING_FOR_OWNER = ['requires_payment_method', 'requires_confirmation', 'requires_action'];

const TRANSLATED_STATUSES = ['PENDING', 'DEFERRED', 'FAILED'];

type PaymentFields = Pick<
  Invoice,
  'goCardlessStatus' | 'paidTimestamp' | 'stripeChargeError' | 'handlerChargeError' | 'failNotes'
>;

/** Returns the translation key for the status of a payment that has begun but isn't complete. */
export function paymentStatusKey(invoice: PaymentFields): string | undefined {
  const status = invoice.goCardlessStatus;
  const isPaid = invoice.paidTimestamp > -1;
  if (!status || status === 'succeeded' || isPaid) return undefined;

  const hasDeferralEnded = !!invoice.failNotes || !!invoice.handlerChargeError;
  if (status === 'DEFERRED' && hasDeferralEnded) return undefined;

  // The bank has refused the card, so the owner has nothing to confirm.
  const isCardRefused = status === 'requires_payment_method' && !!invoice.stripeChargeError;
  if (isCardRefused) return 'payments.status.FAILED';

  if (STATUSES_WAITING_FOR_OWNER.includes(status)) return 'payments.stripeService.requiresSca';
  if (status.includes('PAID')) return 'payments.status.PAID';
  return TRANSLATED_STATUSES.includes(status) ? `payments.status.${status}` : status;
}
