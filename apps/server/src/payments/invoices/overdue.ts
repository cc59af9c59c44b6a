import { amountDue, isOwed, isPastDue, isPaymentExpected } from '@common/invoices';
import { runInBackground } from '../../background';
import { recipientsOf } from '../../letters';
import type { World } from '../../world';
import { monthlyPayment } from '../accounts/monthly-payment';
import { type KeptInvoice, knownLedgers, ledgerOf } from './ledger';

/** Notes which payments have become late, or are to be made by hand after all, and shows it to who was asked for them. */
export function noteOverdue(world: World, since: number, now: number): void {
  for (const [club, ledger] of knownLedgers(world)) {
    runInBackground(() => {
      const monthly = monthlyPayment(world, club);
      const isNew = (one: KeptInvoice) =>
        !isPastDue(one, since) || !!one.awaitsMonth || !!monthly?.takes(one);
      remindOf(
        ledger.live((one) => isPastDue(one, now) && isOwed(one) && isNew(one)),
        { world, club },
      );
    });
  }
}

/** Nobody has to do anything about what a month will take. They hear of it once that won't. */
export function remindOf(invoices: KeptInvoice[], { world, club }: { world: World; club: string }): void {
  const monthly = monthlyPayment(world, club);
  for (const invoice of invoices.filter(isOwed)) {
    const { stripeInvoiceId, overdueScanned = 0, userAccountId, currency } = invoice;
    const ledger = ledgerOf(world)(club);
    if (monthly?.takes(invoice)) {
      if (!invoice.awaitsMonth) {
        ledger.note(stripeInvoiceId, { awaitsMonth: true });
      }
      continue;
    }
    // The club lets them pay it later.
    if (isPaymentExpected(invoice)) {
      ledger.note(stripeInvoiceId, { awaitsMonth: false });
      continue;
    }
    ledger.note(stripeInvoiceId, { overdueScanned: overdueScanned + 1, awaitsMonth: false });
    const stripeInvoice = { stripeInvoiceId, amount: amountDue(invoice), currency, paidTimestamp: -1 };
    // Nobody's doing, but the club's.
    for (const reader of recipientsOf({ world, club, userId: 0 }, [userAccountId])) {
      reader.notify('overdue', { contentType: 'StripeInvoice', stripeInvoice });
    }
  }
}
