import { receivingAccounts } from '@common/invoices';
import { sumAmounts } from '@common/money';
import { DAY_MS } from '@common/time';
import { runInBackground } from '../../background';
import { Refusal, Session } from '../../handlers';
import type { World } from '../../world';
import { monthlyPayment } from '../accounts/monthly-payment';
import { type KeptInvoice, knownLedgers, ledgerOf, putOffBy } from '../invoices/ledger';
import { tellTaken } from '../invoices/telling';
import { charge } from './payments';

/**
 * Takes a member’s deferred payments when the first of them has reached the club’s time limit. All of them are taken at
 * once, as members were told.
 */
export function collectPutOff(world: World, _: number, now: number): void {
  for (const [club, ledger] of knownLedgers(world)) {
    runInBackground(() => {
      const { deferredPaymentDays = 0 } = world.clubs.get(club) ?? {};
      if (deferredPaymentDays <= 0) return;

      const isOver = ({ deferred = 0, handlerChargeError }: KeptInvoice) =>
        deferred + deferredPaymentDays * DAY_MS <= now && !handlerChargeError;
      const monthly = monthlyPayment(world, club);
      const all = ledger.live((one) => putOffBy(one) > 0 && !monthly?.takes(one));
      for (const payer of new Set(all.filter(isOver).map(putOffBy))) {
        const owed = all.filter((one) => putOffBy(one) === payer);
        takeAll(owed, new Session(world, payer, club));
      }
    });
  }
}

function takeAll(owed: KeptInvoice[], session: Session): void {
  const { clubRecord, userId } = session;
  const accountOf = (invoice: KeptInvoice) => receivingAccounts(invoice, clubRecord).stripeConnectedAccountId;
  for (const account of new Set(owed.map(accountOf))) {
    const invoices = owed.filter((invoice) => accountOf(invoice) === account);
    const isPaid = take(invoices, session);
    const amount = sumAmounts(invoices.map((invoice) => invoice.amount));
    const { stripeInvoiceId } = invoices[0] ?? {};
    tellTaken(userId, { stripeInvoiceId, amount, paidTimestamp: isPaid ? Date.now() : -1 }, session);
  }
}

/** Takes deferred payments once. If that fails, they are due, and the reason is stored. */
function take(invoices: KeptInvoice[], session: Session): boolean {
  const ledger = ledgerOf(session.world)(session.club);
  let handlerChargeError = 'The bank wants to ask the owner of the card.';
  try {
    if (charge(invoices, session).isPaid) return true;
    for (const { stripeInvoiceId } of invoices) {
      ledger.endPayment(ledger.find(stripeInvoiceId));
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
    ledger.note(stripeInvoiceId, failed);
  }
  return false;
}
