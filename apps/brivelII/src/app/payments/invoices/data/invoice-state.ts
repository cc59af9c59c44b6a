import type { Invoice } from '@common/wire/payments/invoices';

/** In these states, the owner of the card has to do something before the bank pays. */
const STATUSES_WAITING_FOR_OWNER = ['requires_payment_method', 'requires_confirmation', 'requires_action'];

const TRANSLATED_STATUSES = ['PENDING', 'DEFERRED', 'FAILED'];

/** Returns the translation key for the status of a payment that has begun but isn't complete. */
export function paymentStatusKey({
  goCardlessStatus: status,
  paidTimestamp,
  stripeChargeError,
  handlerChargeError,
  failNotes,
}: Pick<
  Invoice,
  'goCardlessStatus' | 'paidTimestamp' | 'stripeChargeError' | 'handlerChargeError' | 'failNotes'
>): string | undefined {
  if (!status || status === 'succeeded' || paidTimestamp > -1) return undefined;
  // The payment is no longer deferred, or it couldn't be collected.
  if (status === 'DEFERRED' && (failNotes || handlerChargeError)) return undefined;
  // The bank has refused the card, so the owner has nothing to confirm.
  if (status === 'requires_payment_method' && stripeChargeError) return 'payments.status.FAILED';
  if (STATUSES_WAITING_FOR_OWNER.includes(status)) return 'payments.stripeService.requiresSca';
  if (status.includes('PAID')) return 'payments.status.PAID';
  return TRANSLATED_STATUSES.includes(status) ? `payments.status.${status}` : status;
}
