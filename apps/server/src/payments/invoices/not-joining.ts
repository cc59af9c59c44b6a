import { amountAsked, isCredit, isOnlyFor, isOpen, isPaidInVain, soldInVain } from '@common/invoices';
import { fullName, isWaiting } from '@common/members';
import { sumOf } from '@common/money';
import { later } from '../../aside';
import { directoryOf, isDeclined } from '../../contacts/state';
import type { Session } from '../../handlers';
import { asName, Wording, writeTo } from '../../letters';
import { areaState } from '../../world';
import { shopOf } from '../products/shop';
import { askAgain, withdraw } from './changing';
import { type KeptInvoice, ledgerOf } from './ledger';
import { paidAfterAllLetter, paidInVainLetter } from './letters';
import { tellOthers, whatFor } from './telling';

/** What the club no longer asks of people whom it has declined. */
const withdrawn = areaState(() => new Map<number, number[]>());

/** Whose money the club was asked to give back. */
const toGiveBack = areaState(() => new Set<number>());

/** Who was taken off the list and registers once more begins anew. 0 for who isn't in the club. */
const keyOf = ({ world, club }: Session, userAccountId: number) =>
  world.membership(club, userAccountId)?.addressId ?? 0;

const soldTo = (userAccountId: number, { world, club }: Pick<Session, 'world' | 'club'>): KeptInvoice[] =>
  soldInVain(
    ledgerOf(world)(club).kept((one) => isOnlyFor(one, userAccountId)),
    userAccountId,
    [...shopOf(world)(club).seasons.values()],
  );

/** Whoever isn't let in owes nothing for what they won't have. */
function withdrawRequests(userAccountId: number, session: Session): void {
  const { world, club } = session;
  // Their bank may have agreed just now: then it is paid.
  const ids = new Set(soldTo(userAccountId, session).map(({ stripeInvoiceId }) => stripeInvoiceId));
  ledgerOf(world)(club).endPayments(({ stripeInvoiceId }) => ids.has(stripeInvoiceId));
  const open = soldTo(userAccountId, session).filter((one) => isOpen(one) && !isCredit(one));
  for (const one of open) withdraw(one, session);
  const key = keyOf(session, userAccountId);
  const earlier = withdrawn(world).get(key) ?? [];
  withdrawn(world).set(key, [...earlier, ...open.map(({ stripeInvoiceId }) => stripeInvoiceId)]);
  tellOthers(session);
}

/** Of what was paid already, who keeps the club's money reads: only they can give it back. */
export function endRequests(userAccountId: number, session: Session): void {
  withdrawRequests(userAccountId, session);
  if (writeToKeepers(paidInVainLetter, userAccountId, session))
    toGiveBack(session.world).add(keyOf(session, userAccountId));
}

/** About what somebody has paid who isn't in the club. False when there is nothing. */
function writeToKeepers(letter: typeof paidInVainLetter, userAccountId: number, session: Session): boolean {
  const { world, club, clubRecord } = session;
  const paid = soldTo(userAccountId, session).filter(isPaidInVain);
  const [first] = paid;
  if (!first) return false;
  const wording = Wording.of(clubRecord);
  const keepers = world
    .members(club)
    .filter((one) => (one.administrator || one.treasurer) && session.as(one.userAccountId).treasurer);
  writeTo(
    session,
    keepers.map((one) => one.userAccountId),
    letter,
    {
      member: asName(fullName(world.personIn(club, userAccountId) ?? {})),
      bills: paid.map((one) => ({
        what: whatFor(one),
        reference: one.reference,
        amount: wording.money(amountAsked(one), one.currency),
      })),
      total: wording.money(sumOf(paid.map(amountAsked)), first.currency),
    },
  );
  return true;
}

/** So long a treasurer may correct how something was paid. */
const CORRECTED = 60_000;

/** Declined, or taken off the list of those who wait. */
function isTurnedAway({ world, club }: Session, userAccountId: number): boolean {
  const member = world.membership(club, userAccountId);
  const left = directoryOf(world).left.get(club)?.get(userAccountId);
  return member ? isDeclined(world, member) : !!left && isWaiting(left);
}

/** Whose money was given back since the club had turned them away owes it no more than before. */
export function endOwedAgain(invoice: KeptInvoice, session: Session): void {
  const [{ userAccountId: id = 0 } = {}] = invoice.stripeInvoiceItems;
  const buyer = id > 0 ? id : invoice.userAccountId;
  const end = () => void (isTurnedAway(session, buyer) && withdrawRequests(buyer, session));
  if (isTurnedAway(session, buyer)) later(CORRECTED, end);
}

/** Whoever may join after all owes it again, or a plan whose first part is paid would be theirs for that alone. */
export function renewRequests(userAccountId: number, session: Session): void {
  const { world, club } = session;
  const ledger = ledgerOf(world)(club);
  const key = keyOf(session, userAccountId);
  const gone = (withdrawn(world).get(key) ?? []).flatMap((id) => ledger.latest(id) ?? []);
  const seasons = [...shopOf(world)(club).seasons.values()];
  for (const { stripeInvoiceId } of soldInVain(gone, userAccountId, seasons))
    askAgain(stripeInvoiceId, session);
  withdrawn(world).delete(key);
  if (toGiveBack(world).delete(key)) writeToKeepers(paidAfterAllLetter, userAccountId, session);
}
