import { hasBankPayment } from '@common/invoices';
import { DAY_MS } from '@common/time';
import { runInBackground } from '../../background';
import type { World } from '../../world';
import { type StoredInvoice, loadedLedgers } from './ledger';

/** How long a bank takes for a direct debit. */
const DIRECT_DEBIT_MS = 4 * DAY_MS;

const arrivalTimeOf = ({ directDebitStartedAt = 0 }: StoredInvoice) => directDebitStartedAt + DIRECT_DEBIT_MS;

/** Marks direct debits as paid when the money has arrived. */
export function completeDirectDebits(world: World, since: number, now: number): void {
  for (const ledger of loadedLedgers(world).values()) {
    runInBackground(() => {
      const come = ledger.findInvoices(
        (one) =>
          hasBankPayment(one) &&
          one.paidTimestamp < 1 &&
          arrivalTimeOf(one) > since &&
          arrivalTimeOf(one) <= now,
      );
      for (const { stripeInvoiceId } of come) {
        ledger.completeDirectDebit(stripeInvoiceId, now);
      }
    });
  }
}
