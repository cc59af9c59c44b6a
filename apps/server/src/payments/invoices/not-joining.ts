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
import { directoryOf, isDeclined } from '../../contacts/state';
import type { Session } from '../../handlers';
import { LocaleFormatter, safeName, sendLetter } from '../../letters';
import { shopOf } from '../products/shop';
import { withdrawInvoice } from './changing';
import { type StoredInvoice, ledgerOf } from './ledger';
import { refundNeededLetter } from './letters';
import { invoiceName, pushInvoiceChanges } from './telling';

const unusablePurchasesOf = (
  userAccountId: number,
  { world, club }: Pick<Session, 'world' | 'club'>,
): StoredInvoice[] =>
  unusablePurchases(
    ledgerOf(world)(club).findInvoicesEvenIfCancelled((one) => isOnlyFor(one, userAccountId)),
    userAccountId,
    [...shopOf(world)(club).seasons.values()],
  );

/** Deletes the open invoices of somebody who isn’t accepted into the club, for things that only members can use. */
function withdrawOpenInvoices(userAccountId: number, session: Session): void {
  const { world, club } = session;
  // If their bank has just confirmed a payment, the invoice counts as paid.
  const ids = new Set(
    unusablePurchasesOf(userAccountId, session).map(({ stripeInvoiceId }) => stripeInvoiceId),
  );
  ledgerOf(world)(club).cancelPayments(({ stripeInvoiceId }) => ids.has(stripeInvoiceId));
  for (const one of unusablePurchasesOf(userAccountId, session)) {
    if (isOpenInvoice(one) && !isCredit(one)) {
      withdrawInvoice(one, session);
    }
  }
  pushInvoiceChanges(session);
}

/**
 * Deletes the open invoices of somebody who isn’t accepted. If they have already paid something, the treasurers are
 * told, because only they can refund it.
 */
export function withdrawPaymentRequests(userAccountId: number, session: Session): void {
  withdrawOpenInvoices(userAccountId, session);
  const { world, club, clubRecord } = session;
  const paid = unusablePurchasesOf(userAccountId, session).filter(isRefundable);
  const [first] = paid;
  if (!first) return;

  const wording = LocaleFormatter.of(clubRecord);
  const keepers = world
    .members(club)
    .filter(
      (one) =>
        (one.isAdministrator || one.isTreasurer) && session.forMember(one.userAccountId).canManagePayments,
    );
  sendLetter(
    session,
    keepers.map((one) => one.userAccountId),
    refundNeededLetter,
    {
      member: safeName(fullName(world.personIn(club, userAccountId) ?? {})),
      bills: paid.map((one) => ({
        what: invoiceName(one),
        reference: one.reference,
        amount: wording.money(chargedAmount(one), one.currency),
      })),
      total: wording.money(sumAmounts(paid.map(chargedAmount)), first.currency),
    },
  );
}

/** How long a treasurer can correct a payment before an invoice is deleted. */
const CORRECTION_MS = MINUTE_MS;

/** Whether the club has declined this person, or removed them from the waiting room. */
function wasDeclined({ world, club }: Session, userAccountId: number): boolean {
  const member = world.membership(club, userAccountId);
  const left = directoryOf(world).left.get(club)?.get(userAccountId);
  return member ? isDeclined(world, member) : !!left && isWaiting(left);
}

/**
 * If a payment of somebody who wasn’t accepted is undone, they don’t owe the amount again. The invoice is deleted after
 * a minute.
 */
export function withdrawIfDeclined(invoice: StoredInvoice, session: Session): void {
  const [{ userAccountId: id = 0 } = {}] = invoice.stripeInvoiceItems;
  const buyer = id > 0 ? id : invoice.userAccountId;
  const end = () => void (wasDeclined(session, buyer) && withdrawOpenInvoices(buyer, session));
  if (wasDeclined(session, buyer)) {
    runLater(CORRECTION_MS, end);
  }
}
