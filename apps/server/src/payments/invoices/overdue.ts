import { amountDue, isOwed, isPastDue, isPaymentExpected } from '@common/invoices';
import { runInBackground } from '../../background';
import { recipientsOf } from '../../letters';
import type { World } from '../../world';
import { monthlyPaymentRules } from '../accounts/monthly-payment';
import { ledgerOf, loadedLedgers, type StoredInvoice } from './ledger';

/** Finds payments that have become late, or that no monthly payment takes any more, and reminds people of them. */
export function remindOfOverdueInvoices(world: World, since: number, now: number): void {
  for (const [club, ledger] of loadedLedgers(world)) {
    runInBackground(() => {
      const monthlyRules = monthlyPaymentRules(world, club);
      // Invoices for a monthly payment are checked each time, because it may not take them any more.
      const isNewlyLate = (invoice: StoredInvoice) => {
        const wasLateBefore = isPastDue(invoice, since);
        return !wasLateBefore || !!invoice.awaitsMonthlyPayment || !!monthlyRules?.willTake(invoice);
      };
      const lateInvoices = ledger.findInvoices(
        (invoice) => isPastDue(invoice, now) && isOwed(invoice) && isNewlyLate(invoice),
      );
      remindOfInvoices(lateInvoices, { world, club });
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
  const monthlyRules = monthlyPaymentRules(world, club);
  const ledger = ledgerOf(world)(club);
  for (const invoice of invoices.filter(isOwed)) {
    const { stripeInvoiceId, overdueScanned = 0 } = invoice;
    if (monthlyRules?.willTake(invoice)) {
      if (!invoice.awaitsMonthlyPayment) {
        ledger.saveProgress(stripeInvoiceId, { awaitsMonthlyPayment: true });
      }
    } else if (isPaymentExpected(invoice)) {
      // The club allows people to pay this later.
      ledger.saveProgress(stripeInvoiceId, { awaitsMonthlyPayment: false });
    } else {
      const progress = { overdueScanned: overdueScanned + 1, awaitsMonthlyPayment: false };
      ledger.saveProgress(stripeInvoiceId, progress);
      notifyOfOverdueInvoice(invoice, { world, club });
    }
  }
}

function notifyOfOverdueInvoice(
  invoice: StoredInvoice,
  { world, club }: { world: World; club: string },
): void {
  const { stripeInvoiceId, currency, userAccountId } = invoice;
  const stripeInvoice = { stripeInvoiceId, amount: amountDue(invoice), currency, paidTimestamp: -1 };
  // The club itself is the sender, and not a person.
  const sender = { world, club, userId: 0 };
  for (const recipient of recipientsOf(sender, [userAccountId])) {
    recipient.notify('overdue', { contentType: 'StripeInvoice', stripeInvoice });
  }
}
