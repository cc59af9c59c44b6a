import { amountAsked, isCredit, isInVain, isOnlyFor, isOpen, paidInVain } from '@common/invoices';
import { fullName } from '@common/members';
import { sumOf } from '@common/money';
import type { Session } from '../../handlers';
import { asName, Wording, writeTo } from '../../letters';
import { withdraw } from './changing';
import { ledgerOf } from './ledger';
import { paidInVainLetter } from './letters';
import { tellOthers, whatFor } from './telling';

/**
 * Whoever isn't let in owes nothing for what they won't have. Of what was paid since they asked to join, who keeps the club's
 * money reads: only they can give it back.
 */
export function endRequests(userAccountId: number, since: number, session: Session): void {
  const { world, club, clubRecord } = session;
  const ledger = ledgerOf(world)(club);
  const asked = ledger.kept((one) => isOnlyFor(one, userAccountId));
  const ids = new Set(asked.map(({ stripeInvoiceId }) => stripeInvoiceId));
  // Their bank may have agreed just now: then it is paid.
  ledger.endPayments((one) => ids.has(one.stripeInvoiceId));
  for (const id of ids) {
    // One may have gone with another.
    const invoice = ledger.known(id);
    if (invoice && isOpen(invoice) && isInVain(invoice) && !isCredit(invoice)) withdraw(invoice, session);
  }
  tellOthers(session);

  const paid = paidInVain(ledger.live(), userAccountId, since);
  if (!paid.length) return;
  const wording = Wording.of(clubRecord);
  const keepers = world
    .members(club)
    .filter((one) => (one.administrator || one.treasurer) && session.as(one.userAccountId).treasurer);
  writeTo(
    session,
    keepers.map((one) => one.userAccountId),
    paidInVainLetter,
    {
      member: asName(fullName(world.personIn(club, userAccountId) ?? {})),
      bills: paid.map((one) => ({
        what: whatFor(one),
        reference: one.reference,
        amount: wording.money(amountAsked(one), one.currency),
      })),
      total: wording.money(sumOf(paid.map(amountAsked)), clubRecord.currency),
    },
  );
}
