import { amountDue, isOwed, isPaid, isPastDue, isPaymentExpected } from '@common/invoices';
import { DAY_MS } from '@common/time';
import { runInBackground } from '../../background';
import { Session } from '../../handlers';
import type { World } from '../../world';
import { monthlyPaymentRules } from '../accounts/monthly-payment';
import { ledgerOf, loadedLedgers, type StoredInvoice } from './ledger';
import { recipientsOfInvoice, sendPaymentRequest } from './telling';

/** Reminds members of invoices that have just become late, unless the next monthly payment takes them. */
export function remindOfOverdueInvoices(world: World, since: number, now: number): void {
  for (const [club, ledger] of loadedLedgers(world)) {
    runInBackground(() => {
      const monthlyRules = monthlyPaymentRules(world, club);
      const wasLateBefore = (invoice: StoredInvoice) => isPastDue(invoice, since);
      const isLeftToMonthlyPayment = (invoice: StoredInvoice) =>
        !!invoice.awaitsMonthlyPayment || !!monthlyRules?.willTake(invoice);
      const lateInvoices = ledger.findInvoices((invoice) => isPastDue(invoice, now) && isOwed(invoice));
      // If the monthly payment no longer takes a late invoice, the member needs a reminder after all. So check these
      // invoices every time.
      const invoicesToCheck = lateInvoices.filter(
        (invoice) => !wasLateBefore(invoice) || isLeftToMonthlyPayment(invoice),
      );
      remindOfInvoices(invoicesToCheck, { world, club });
    });
  }
}

/** How long before a later instalment is due the member is reminded of it. */
const INSTALMENT_NOTICE_MS = 3 * DAY_MS;

/**
 * Reminds members of their next instalment, which they may have agreed to months ago. The first one was due when they
 * bought the product.
 */
export function remindOfNextInstalments(world: World, since: number, now: number): void {
  for (const [club, ledger] of loadedLedgers(world)) {
    runInBackground(() => {
      const monthlyRules = monthlyPaymentRules(world, club);
      const isDueSoon = ({ paymentDueTimestamp }: StoredInvoice) => {
        const remindedAt = paymentDueTimestamp - INSTALMENT_NOTICE_MS;
        return remindedAt > since && remindedAt <= now;
      };
      const isFirstPaid = ({ firstInstalmentInvoiceId = 0 }: StoredInvoice) => {
        const firstInstalment = ledger.findInvoice(firstInstalmentInvoiceId);
        return !!firstInstalment && isPaid(firstInstalment);
      };
      const nextInstalments = ledger.findInvoices(
        (invoice) => isDueSoon(invoice) && isOwed(invoice) && isFirstPaid(invoice),
      );
      const noUserId = 0;
      for (const invoice of nextInstalments) {
        const isPaidAutomatically = monthlyRules?.willTake(invoice) || isPaymentExpected(invoice);
        if (!isPaidAutomatically) {
          sendPaymentRequest([invoice], new Session(world, noUserId, club));
        }
      }
    });
  }
}

/** Reminds people of late payments, except for those that are taken automatically. */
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
      // The payment is on its way, or the club allows the member to pay later.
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
  const { stripeInvoiceId, currency } = invoice;
  const stripeInvoice = { stripeInvoiceId, amount: amountDue(invoice), currency, paidTimestamp: -1 };
  // `userId: 0` means that the club itself is the sender.
  const sender = { world, club, userId: 0 };
  for (const recipient of recipientsOfInvoice(invoice, sender)) {
    recipient.notify('overdue', { contentType: 'StripeInvoice', stripeInvoice });
  }
}
