import { receivingAccounts } from '@common/invoices';
import { sumAmounts } from '@common/money';
import { DAY_MS } from '@common/time';
import { runInBackground } from '../../background';
import { Refusal, Session } from '../../handlers';
import type { World } from '../../world';
import { monthlyPaymentRules } from '../accounts/monthly-payment';
import { type StoredInvoice, deferringUserId, ledgerOf, loadedLedgers } from '../invoices/ledger';
import { notifyOfAutomaticPayment } from '../invoices/telling';
import { chargeCard } from './payments';

/**
 * Takes a member’s deferred payments when the first of them has reached the club’s time limit. All of them are taken at
 * once, as members were told.
 */
export function collectDeferredPayments(world: World, _: number, now: number): void {
  for (const [club, ledger] of loadedLedgers(world)) {
    runInBackground(() => {
      const { deferredPaymentDays = 0 } = world.clubs.get(club) ?? {};
      if (deferredPaymentDays <= 0) return;

      const isOver = ({ deferred = 0, handlerChargeError }: StoredInvoice) =>
        deferred + deferredPaymentDays * DAY_MS <= now && !handlerChargeError;
      const monthly = monthlyPaymentRules(world, club);
      const all = ledger.findInvoices((one) => deferringUserId(one) > 0 && !monthly?.willTake(one));
      for (const payer of new Set(all.filter(isOver).map(deferringUserId))) {
        const owed = all.filter((one) => deferringUserId(one) === payer);
        collectFromPayer(owed, new Session(world, payer, club));
      }
    });
  }
}

function collectFromPayer(owed: StoredInvoice[], session: Session): void {
  const { clubRecord, userId } = session;
  const accountOf = (invoice: StoredInvoice) =>
    receivingAccounts(invoice, clubRecord).stripeConnectedAccountId;
  for (const account of new Set(owed.map(accountOf))) {
    const invoices = owed.filter((invoice) => accountOf(invoice) === account);
    const isPaid = tryToCollect(invoices, session);
    const amount = sumAmounts(invoices.map((invoice) => invoice.amount));
    const { stripeInvoiceId } = invoices[0] ?? {};
    notifyOfAutomaticPayment(
      userId,
      { stripeInvoiceId, amount, paidTimestamp: isPaid ? Date.now() : -1 },
      session,
    );
  }
}

/** Takes deferred payments once. If that fails, they are due, and the reason is stored. */
function tryToCollect(invoices: StoredInvoice[], session: Session): boolean {
  const ledger = ledgerOf(session.world)(session.club);
  let handlerChargeError = 'The bank wants to ask the owner of the card.';
  try {
    if (chargeCard(invoices, session).isPaid) return true;
    for (const { stripeInvoiceId } of invoices) {
      ledger.cancelPayment(ledger.getInvoice(stripeInvoiceId));
    }
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    handlerChargeError = error.message;
  }
  const failed = {
    goCardlessStatus: 'DEFERRED',
    overdueScanned: 1,
    stripeChargeError: undefined,
    handlerChargeError,
  };
  for (const { stripeInvoiceId } of invoices) {
    ledger.saveProgress(stripeInvoiceId, failed);
  }
  return false;
}
