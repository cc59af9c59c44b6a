import type { Invoice } from '@common/wire/payments/invoices';

/** What a card's bank wants from its owner before it pays. */
const asksOwner = ['requires_payment_method', 'requires_confirmation', 'requires_action'];

const known = ['PENDING', 'DEFERRED', 'FAILED'];

/** Says in words how far a payment is that has begun and isn't there yet. */
export function statusKey({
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
  // The time for which it was put off is over, or it couldn't be taken.
  if (status === 'DEFERRED' && (failNotes || handlerChargeError)) return undefined;
  // The bank refused the card. It has nothing to ask.
  if (status === 'requires_payment_method' && stripeChargeError) return 'payments.status.FAILED';
  if (asksOwner.includes(status)) return 'payments.stripeService.requiresSca';
  if (status.includes('PAID')) return 'payments.status.PAID';
  return known.includes(status) ? `payments.status.${status}` : status;
}
