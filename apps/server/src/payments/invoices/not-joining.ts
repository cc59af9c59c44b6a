import {
  chargedAmount,
  isCredit,
  isOnlyFor,
  isOpenInvoice,
  isRefundable,
  unusablePurchases,
} from '@common/invoices';
import { fullName, isWaiting } from '@common/members';
import { sumAmounts } from '@common/money';
import { MINUTE_MS } from '@common/time';
import { runLater } from '../../background';
import { paymentManagerIdsOf } from '../../contacts/administrators';
import { directoryOf, isDeclined } from '../../contacts/state';
import type { Session } from '../../handlers';
import { LocaleFormatter, safeName, sendLetter } from '../../letters';
import { shopOf } from '../products/shop';
import { firstBuyerIdOf, ledgerOf, type StoredInvoice } from './ledger';
import { refundNeededLetter } from './letters';
import { reportChangesForOwnFamily } from './own-family';
import { withdrawInvoice } from './part-payments';
import { invoiceName, pushInvoiceChanges } from './telling';

/** What somebody has bought but can’t use, because they don’t become a member of the club. */
function unusablePurchasesOf(
  userAccountId: number,
  { world, club }: Pick<Session, 'world' | 'club'>,
): StoredInvoice[] {
  const ownInvoices = ledgerOf(world)(club).findInvoicesAlsoForCancelledEvents((invoice) =>
    isOnlyFor(invoice, userAccountId),
  );
  const seasons = [...shopOf(world)(club).seasons.values()];
  return unusablePurchases(ownInvoices, userAccountId, seasons);
}

/** If the club doesn’t accept somebody, deletes their unpaid invoices for things that only members can use. */
function withdrawOpenInvoices(userAccountId: number, session: Session): void {
  const { world, club } = session;
  const purchases = unusablePurchasesOf(userAccountId, session);
  const invoiceIds = new Set(purchases.map(({ stripeInvoiceId }) => stripeInvoiceId));
  // Cancel card payments that haven’t been confirmed yet. If one has succeeded in the meantime, its invoice is marked
  // as paid.
  ledgerOf(world)(club).cancelPayments(({ stripeInvoiceId }) => invoiceIds.has(stripeInvoiceId));
  const currentPurchases = unusablePurchasesOf(userAccountId, session);
  for (const invoice of currentPurchases) {
    if (isOpenInvoice(invoice) && !isCredit(invoice)) {
      withdrawInvoice(invoice, session);
    }
  }
  reportChangesForOwnFamily(session);
  pushInvoiceChanges(session);
}

/**
 * If the club doesn’t accept somebody, deletes their unpaid invoices, and asks the treasurers to refund the paid ones.
 */
export function withdrawPaymentRequests(userAccountId: number, session: Session): void {
  withdrawOpenInvoices(userAccountId, session);
  const refundableInvoices = unusablePurchasesOf(userAccountId, session).filter(isRefundable);
  if (refundableInvoices.length) {
    askForRefund(userAccountId, refundableInvoices, session);
  }
}

/** Sends the club’s treasurers a letter about the invoices that they should refund. */
function askForRefund(userAccountId: number, paidInvoices: StoredInvoice[], session: Session): void {
  const { world, club, clubRecord } = session;
  const formatter = LocaleFormatter.of(clubRecord);
  const currency = paidInvoices[0]?.currency ?? clubRecord.currency;
  const refund = {
    member: safeName(fullName(world.personIn(club, userAccountId) ?? {})),
    invoices: paidInvoices.map((invoice) => ({
      title: invoiceName(invoice),
      reference: invoice.reference,
      amount: formatter.money(chargedAmount(invoice), invoice.currency),
    })),
    total: formatter.money(sumAmounts(paidInvoices.map(chargedAmount)), currency),
  };
  sendLetter(session, paymentManagerIdsOf(session), refundNeededLetter, refund);
}

/** A treasurer who has undone a payment by mistake has this time to record it again. */
export const TIME_TO_CORRECT_MS = MINUTE_MS;

/** Whether the club has declined this person, or removed them from the waiting room. */
function wasDeclined({ world, club }: Session, userAccountId: number): boolean {
  const member = world.membership(club, userAccountId);
  if (member) return isDeclined(world, member);

  const formerMember = directoryOf(world).formerMembers.get(club)?.get(userAccountId);
  return !!formerMember && isWaiting(formerMember);
}

/**
 * People whom the club has declined don’t have to pay. If a treasurer undoes a payment for such a person, the invoice
 * is deleted after a minute.
 */
export function withdrawIfBuyerWasDeclined(invoice: StoredInvoice, session: Session): void {
  const buyerId = firstBuyerIdOf(invoice);
  if (!wasDeclined(session, buyerId)) return;

  runLater(TIME_TO_CORRECT_MS, () => {
    // The club may have accepted the person meanwhile.
    if (wasDeclined(session, buyerId)) {
      withdrawOpenInvoices(buyerId, session);
    }
  });
}
