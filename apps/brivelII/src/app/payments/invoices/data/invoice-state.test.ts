/*
 * Checks the translation key for payments that are begun but unpaid, and for no payment at all.
 */
import { expect, it } from 'vitest';
import { paymentStatusKey } from './invoice-state';

// The first and third rows share a status, so the charge error alone decides between refused and
// waiting for the owner.
it.each([
  [
    'a card that the bank refused',
    'requires_payment_method',
    'Your card has no funds.',
    'payments.status.FAILED',
  ],
  ['a bank that asks the owner', 'requires_action', undefined, 'payments.stripeService.requiresSca'],
  ['a payment that was begun', 'requires_payment_method', undefined, 'payments.stripeService.requiresSca'],
  ['money that a bank collects', 'PENDING', undefined, 'payments.status.PENDING'],
  ['nothing yet', null, undefined, undefined],
])('shows the status of %s', (_, goCardlessStatus, stripeChargeError, key) =>
  expect(paymentStatusKey({ goCardlessStatus, stripeChargeError, paidTimestamp: -1 })).toBe(key),
);
