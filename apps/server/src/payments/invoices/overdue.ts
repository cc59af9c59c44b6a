import { amountDue, isCredit, isPastDue, isPutOff } from '@common/invoices';
import { aside } from '../../aside';
import { readersOf } from '../../letters';
import type { World } from '../../world';
import { monthlyPayment } from '../accounts/monthly-payment';
import { isOpen, knownLedgers } from './ledger';

/** Notes which payments have become late, and shows it to who was asked for them. */
export function noteOverdue(world: World, since: number, now: number): void {
  for (const [club, ledger] of knownLedgers(world))
    aside(() => {
      const monthly = monthlyPayment(world, club);
      const late = ledger.live(
        (one) =>
          isOpen(one) &&
          !isCredit(one) &&
          isPastDue(one, now) &&
          !isPastDue(one, since) &&
          // Nobody has to do anything about it.
          !monthly?.takes(one),
      );
      for (const invoice of late) {
        const { stripeInvoiceId, overdueScanned = 0, userAccountId, currency } = invoice;
        ledger.note(stripeInvoiceId, { overdueScanned: overdueScanned + 1 });
        // The club lets them pay it later.
        if (isPutOff(invoice)) continue;
        const stripeInvoice = { stripeInvoiceId, amount: amountDue(invoice), currency, paidTimestamp: -1 };
        // Nobody's doing, but the club's.
        for (const reader of readersOf({ world, club, userId: 0 }, [userAccountId])) {
          reader.notify('overdue', { contentType: 'StripeInvoice', stripeInvoice });
        }
      }
    });
}
