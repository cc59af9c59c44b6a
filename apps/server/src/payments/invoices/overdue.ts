import { amountDue, isOwed, isPastDue, isPaymentExpected } from '@common/invoices';
import { runInBackground } from '../../background';
import { recipientsOf } from '../../letters';
import type { World } from '../../world';
import { monthlyPayment } from '../accounts/monthly-payment';
import { type KeptInvoice, knownLedgers, ledgerOf } from './ledger';

/** Finds payments that have become late, or that no monthly payment takes any more, and reminds people of them. */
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

/**
 * Reminds people of late payments. If a monthly payment will take an invoice, they are only reminded once that is no
 * longer the case.
 */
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
    // The club allows them to pay this later.
    if (isPaymentExpected(invoice)) {
      ledger.note(stripeInvoiceId, { awaitsMonth: false });
      continue;
    }
    ledger.note(stripeInvoiceId, { overdueScanned: overdueScanned + 1, awaitsMonth: false });
    const stripeInvoice = { stripeInvoiceId, amount: amountDue(invoice), currency, paidTimestamp: -1 };
    // The club itself is the sender, and not a person.
    for (const reader of recipientsOf({ world, club, userId: 0 }, [userAccountId])) {
      reader.notify('overdue', { contentType: 'StripeInvoice', stripeInvoice });
    }
  }
}
