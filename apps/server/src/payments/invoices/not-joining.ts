import { amountAsked, isCredit, isOnlyFor, isOpen, isPaidInVain, soldInVain } from '@common/invoices';
import { fullName } from '@common/members';
import { sumOf } from '@common/money';
import type { Session } from '../../handlers';
import { asName, Wording, writeTo } from '../../letters';
import { shopOf } from '../products/shop';
import { withdraw } from './changing';
import { ledgerOf } from './ledger';
import { paidInVainLetter } from './letters';
import { tellOthers, whatFor } from './telling';

/**
 * Whoever isn't let in owes nothing for what they won't have. Of what was paid already, who keeps the club's
 * money reads: only they can give it back.
 */
export function endRequests(userAccountId: number, session: Session): void {
  const { world, club, clubRecord } = session;
  const ledger = ledgerOf(world)(club);
  const seasons = [...shopOf(world)(club).seasons.values()];
  const sold = () =>
    soldInVain(
      ledger.kept((one) => isOnlyFor(one, userAccountId)),
      userAccountId,
      seasons,
    );
  // Their bank may have agreed just now: then it is paid.
  const ids = new Set(sold().map(({ stripeInvoiceId }) => stripeInvoiceId));
  ledger.endPayments(({ stripeInvoiceId }) => ids.has(stripeInvoiceId));
  for (const one of sold()) if (isOpen(one) && !isCredit(one)) withdraw(one, session);
  tellOthers(session);

  const paid = sold().filter(isPaidInVain);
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
