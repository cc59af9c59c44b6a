import { amountDue, isOwed, isPastDue, isPaymentExpected } from '@common/invoices';
import { runInBackground } from '../../background';
import { recipientsOf } from '../../letters';
import type { World } from '../../world';
import { monthlyPaymentRules } from '../accounts/monthly-payment';
import { type StoredInvoice, ledgerOf, loadedLedgers } from './ledger';

/** Finds payments that have become late, or that no monthly payment takes any more, and reminds people of them. */
export function remindOfOverdueInvoices(world: World, since: number, now: number): void {
  for (const [club, ledger] of loadedLedgers(world)) {
    runInBackground(() => {
      const monthly = monthlyPaymentRules(world, club);
      const isNew = (one: StoredInvoice) =>
        !isPastDue(one, since) || !!one.awaitsMonthlyPayment || !!monthly?.willTake(one);
      remindOfInvoices(
        ledger.findInvoices((one) => isPastDue(one, now) && isOwed(one) && isNew(one)),
        { world, club },
      );
    });
  }
}

/**
 * Reminds people of late payments. If a monthly payment will take an invoice, they are only reminded once that is no
 * longer the case.
 */
export function remindOfInvoices(
  invoices: StoredInvoice[],
  { world, club }: { world: World; club: string },
): void {
  const monthly = monthlyPaymentRules(world, club);
  for (const invoice of invoices.filter(isOwed)) {
    const { stripeInvoiceId, overdueScanned = 0, userAccountId, currency } = invoice;
    const ledger = ledgerOf(world)(club);
    if (monthly?.willTake(invoice)) {
      if (!invoice.awaitsMonthlyPayment) {
        ledger.saveProgress(stripeInvoiceId, { awaitsMonthlyPayment: true });
      }
      continue;
    }
    // The club allows them to pay this later.
    if (isPaymentExpected(invoice)) {
      ledger.saveProgress(stripeInvoiceId, { awaitsMonthlyPayment: false });
      continue;
    }
    ledger.saveProgress(stripeInvoiceId, { overdueScanned: overdueScanned + 1, awaitsMonthlyPayment: false });
    const stripeInvoice = { stripeInvoiceId, amount: amountDue(invoice), currency, paidTimestamp: -1 };
    // The club itself is the sender, and not a person.
    for (const reader of recipientsOf({ world, club, userId: 0 }, [userAccountId])) {
      reader.notify('overdue', { contentType: 'StripeInvoice', stripeInvoice });
    }
  }
}
