import { hasBankPayment } from '@common/invoices';
import { DAY_MS } from '@common/time';
import { runInBackground } from '../../background';
import type { World } from '../../world';
import { loadedLedgers, type StoredInvoice } from './ledger';

/** How long a bank takes to collect a direct debit. */
const DIRECT_DEBIT_MS = 4 * DAY_MS;

/** Marks direct debits as paid when the money has arrived. */
export function completeDirectDebits(world: World, since: number, now: number): void {
  const hasArrived = (invoice: StoredInvoice) => {
    const arrivalTime = (invoice.directDebitStartedAt ?? 0) + DIRECT_DEBIT_MS;
    const isOnItsWay = hasBankPayment(invoice) && invoice.paidTimestamp < 1;
    return isOnItsWay && arrivalTime > since && arrivalTime <= now;
  };
  for (const ledger of loadedLedgers(world).values()) {
    runInBackground(() => {
      for (const { stripeInvoiceId } of ledger.findInvoices(hasArrived)) {
        ledger.completeDirectDebit(stripeInvoiceId, now);
      }
    });
  }
}
