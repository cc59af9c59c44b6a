import { hasBankPayment } from '@common/invoices';
import { DAY_MS } from '@common/time';
import { runInBackground } from '../../background';
import type { World } from '../../world';
import { type KeptInvoice, knownLedgers } from './ledger';

/** How long a bank takes for a direct debit. */
const TAKES = 4 * DAY_MS;

const arrivalOf = ({ collectedSince = 0 }: KeptInvoice) => collectedSince + TAKES;

/** Marks direct debits as paid when the money has arrived. */
export function receiveDebits(world: World, since: number, now: number): void {
  for (const ledger of knownLedgers(world).values()) {
    runInBackground(() => {
      const come = ledger.live(
        (one) =>
          hasBankPayment(one) && one.paidTimestamp < 1 && arrivalOf(one) > since && arrivalOf(one) <= now,
      );
      for (const { stripeInvoiceId } of come) {
        ledger.receive(stripeInvoiceId, now);
      }
    });
  }
}
