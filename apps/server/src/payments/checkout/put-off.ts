/*
 * Charges members’ default cards for invoices they deferred, club by club. A run finds the payers
 * with an overdue invoice, groups their deferred invoices by receiving account and sends each
 * group through the checkout’s chargeCard. A group that is refused or needs confirmation is saved
 * as DEFERRED with a text in handlerChargeError, which later runs read to decide who is due. The
 * payer is notified of either result.
 */
import { receivingAccounts } from '@common/invoices';
import { sumAmounts } from '@common/money';
import { DAY_MS } from '@common/time';
import { runInBackground } from '../../background';
import { Refusal, Session } from '../../handlers';
import type { World } from '../../world';
import { monthlyPaymentRules } from '../accounts/monthly-payment';
import { deferringUserId, ledgerOf, loadedLedgers, type StoredInvoice } from '../invoices/ledger';
import { notifyOfAutomaticPayment } from '../invoices/telling';
import { chargeCard } from './payments';

/** Takes all deferred payments of a member together, as soon as the oldest one has reached the club’s time limit. */
export function collectDeferredPayments(world: World, _since: number, now: number): void {
  for (const [club, ledger] of loadedLedgers(world)) {
    runInBackground(() => {
      const { deferredPaymentDays = 0 } = world.clubs.get(club) ?? {};
      // Without this, a limit of 0 days would make every deferred invoice due at once.
      if (deferredPaymentDays <= 0) return;

      const monthlyRules = monthlyPaymentRules(world, club);
      const deferredInvoices = ledger
        .findInvoices((invoice) => deferringUserId(invoice) > 0)
        .filter((invoice) => !monthlyRules?.willTake(invoice));
      // With a limit of 14 days, an invoice deferred on day 0 is due from day 14 on. After a
      // failed attempt, it no longer triggers a charge by itself.
      const isDue = ({ deferred = 0, handlerChargeError }: StoredInvoice) => {
        const isTimeOver = deferred + deferredPaymentDays * DAY_MS <= now;
        const wasTried = !!handlerChargeError;
        return isTimeOver && !wasTried;
      };
      const payerIds = new Set(deferredInvoices.filter(isDue).map(deferringUserId));
      for (const payerId of payerIds) {
        // Includes invoices that aren’t due yet or that failed before.
        const payersInvoices = deferredInvoices.filter((invoice) => deferringUserId(invoice) === payerId);
        collectFromPayer(payersInvoices, new Session(world, payerId, club));
      }
    });
  }
}

/** Takes a member’s deferred payments, with one payment for each account that receives the money. */
function collectFromPayer(deferredInvoices: StoredInvoice[], session: Session): void {
  const { clubRecord, userId } = session;
  const accountOf = (invoice: StoredInvoice) =>
    receivingAccounts(invoice, clubRecord).stripeConnectedAccountId;
  // chargeCard refuses invoices that go to different accounts, so each account needs its own call.
  for (const account of new Set(deferredInvoices.map(accountOf))) {
    const invoices = deferredInvoices.filter((invoice) => accountOf(invoice) === account);
    const isPaid = tryToCollect(invoices, session);
    const payment = {
      stripeInvoiceId: invoices[0]?.stripeInvoiceId,
      amount: sumAmounts(invoices.map(({ amount }) => amount)),
      paidTimestamp: isPaid ? Date.now() : -1,
    };
    notifyOfAutomaticPayment(userId, payment, session);
  }
}

/** Tries to take deferred payments. If that fails, the member has to pay them by hand. */
function tryToCollect(invoices: StoredInvoice[], session: Session): boolean {
  const ledger = ledgerOf(session.world)(session.club);
  // Stays in use if the payment still awaits confirmation; a refusal replaces it with its own
  // message.
  let handlerChargeError = 'The bank wants to ask the owner of the card.';
  try {
    const { isPaid } = chargeCard(invoices, session);
    if (isPaid) return true;

    // Reads each invoice again, because chargeCard has just saved the payment’s id on it.
    for (const { stripeInvoiceId } of invoices) {
      ledger.cancelPayment(ledger.getInvoice(stripeInvoiceId));
    }
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;

    handlerChargeError = error.message;
  }
  // chargeCard may have changed the status to requires_action or stored a card error, so both are
  // reset.
  const failure = {
    goCardlessStatus: 'DEFERRED',
    overdueScanned: 1,
    stripeChargeError: undefined,
    handlerChargeError,
  };
  for (const { stripeInvoiceId } of invoices) {
    ledger.saveProgress(stripeInvoiceId, failure);
  }
  return false;
}
