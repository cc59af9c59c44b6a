import { amountDue, isComing, isOwed, isPastDue } from '@common/invoices';
import { aside } from '../../aside';
import { readersOf } from '../../letters';
import type { World } from '../../world';
import { monthlyPayment } from '../accounts/monthly-payment';
import { type KeptInvoice, knownLedgers, ledgerOf } from './ledger';

/** Notes which payments have become late, and shows it to who was asked for them. */
export function noteOverdue(world: World, since: number, now: number): void {
  for (const [club, ledger] of knownLedgers(world))
    aside(() => {
      const isLate = (one: KeptInvoice) => isPastDue(one, now) && !isPastDue(one, since);
      remindOf(ledger.live(isLate), { world, club });
    });
}

/** Leaves out what a month will take: nobody has to do anything about that. */
export function remindOf(invoices: KeptInvoice[], { world, club }: { world: World; club: string }): void {
  const monthly = monthlyPayment(world, club);
  for (const invoice of invoices.filter((one) => isOwed(one) && !monthly?.takes(one))) {
    const { stripeInvoiceId, overdueScanned = 0, userAccountId, currency } = invoice;
    ledgerOf(world)(club).note(stripeInvoiceId, { overdueScanned: overdueScanned + 1 });
    // The club lets them pay it later.
    if (isComing(invoice)) continue;
    const stripeInvoice = { stripeInvoiceId, amount: amountDue(invoice), currency, paidTimestamp: -1 };
    // Nobody's doing, but the club's.
    for (const reader of readersOf({ world, club, userId: 0 }, [userAccountId])) {
      reader.notify('overdue', { contentType: 'StripeInvoice', stripeInvoice });
    }
  }
}
