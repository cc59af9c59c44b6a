import type { AutoPayStatement } from '@common/wire/payments/accounts';
import { insist, type Session } from '../../handlers';
import { markPaid } from '../checkout/payments';
import { providerOf } from '../checkout/provider';
import { walletIn } from '../checkout/wallet';
import { madeInvoices } from '../invoices/made';

/** Takes a month's payment from the card of who pays for the member, and says how that went. */
export function takeStatement(
  statement: AutoPayStatement,
  livemode: boolean,
  session: Session,
): AutoPayStatement {
  const { world, club, clubRecord } = session;
  const member = world.membership(club, statement.userAccountId);
  const userAccountId = member?.guardianIds[0] ?? statement.userAccountId;
  const card = walletIn(session, userAccountId, livemode).paying;
  insist(card, 'There is no card to take it from');
  const ids = new Set(
    statement.stripeInvoices
      .filter(({ deleted = -1, paidTimestamp }) => deleted === -1 && paidTimestamp === -1)
      .map(({ stripeInvoiceId }) => stripeInvoiceId),
  );
  insist(ids.size, 'There is nothing left to take');
  const account = String(clubRecord.stripeConnectedAccountId ?? 0);
  const payment = { amount: statement.invoiceTotal / 100, currency: clubRecord.currency, account };
  const { id, status, error } = providerOf(world).charge({ userAccountId, livemode }, card.stripeId, payment);
  if (status !== 'succeeded') {
    return {
      ...statement,
      failed: Date.now(),
      info: error ?? 'The bank wants to ask the owner of the card.',
    };
  }
  const invoices = madeInvoices(world)(club).filter(({ stripeInvoiceId }) => ids.has(stripeInvoiceId));
  for (const invoice of invoices) {
    invoice.stripeTransactionId = id;
    markPaid(invoice, session);
  }
  return { ...statement, paid: Date.now(), info: '', stripeInvoices: invoices };
}
