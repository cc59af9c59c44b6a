import type { Session, UntrustedId } from '../handlers';
import { defineRecordAccess, isMissingId, matchesAnyId, matchesId } from '../record-access';
import type { Member } from '../world';
import { clubAccountsOf } from './accounts/club-accounts';
import { statementsOf } from './accounts/statements';
import { ledgerOf, type KeptInvoice } from './invoices/ledger';
import { answersFor, mayCollect, maySee, seesInvoice } from './invoices/rights';
import { shopOf } from './products/shop';

const onlyTreasurers = 'Only treasurers can do this';
const isTreasurer = ({ canManagePayments }: Session) => canManagePayments;

/** Opens an invoice. */
export const bill = defineRecordAccess(
  'invoice',
  ({ world, club }: Session, id: number): KeptInvoice | undefined => ledgerOf(world)(club).known(id),
  seesInvoice,
  { collect: [mayCollect, 'Only people who collect money for the club can do this'] },
);

/** Opens an invoice for somebody who pays it, for themselves or their dependants. */
export const due = defineRecordAccess(
  'payment',
  ({ world, club }, id) => ledgerOf(world)(club).known(id),
  (session, { userAccountId }) => answersFor(session, userAccountId),
);

/** Opens a member about whose payments the person asks. */
export const payer = defineRecordAccess(
  'member',
  ({ world, club }, id): Member | undefined => world.membership(club, id),
  () => true,
  {
    know: [(session, { userAccountId }) => maySee(session, userAccountId), 'You can’t see this'],
    cards: [
      (session, { userAccountId }) => session.canManagePayments || session.canActFor(userAccountId),
      'You can’t see this',
    ],
  },
);

/**
 * Returns the people among these ids about whose payments the person may know. People who have left the club are
 * ignored, except for the person’s own children, whose invoices are still due.
 */
export function payers(session: Session, named: readonly UntrustedId[]): number[] {
  const { world, club } = session;
  const isNamed = matchesAnyId(named);
  const members = world.members(club).filter((one) => isNamed(one.userAccountId));
  const ids = members.map(({ userAccountId }) => payer(session, userAccountId, 'know').userAccountId);
  const others = [...new Set(named.map(Number))].filter((id) => !world.membership(club, id));
  return [...ids, ...others.filter((id) => answersFor(session, id))];
}

/** Finds the product with a current price. */
export const price = defineRecordAccess(
  'product at this price',
  ({ world, club }, id) => shopOf(world)(club).priced(id),
  () => true,
);

export const product = defineRecordAccess(
  'product',
  ({ world, club }, id) => shopOf(world)(club).products.get(id),
  (session, { clubSeasonId }) =>
    session.canManagePayments ||
    shopOf(session.world)(session.club).seasons.get(clubSeasonId)?.live !== false,
  { edit: [({ rights }) => rights.canEditProducts, 'Only administrators can change what the club sells'] },
);

export const season = defineRecordAccess(
  'season',
  ({ world, club }, id) => shopOf(world)(club).seasons.get(id),
  (session, { live }) => live || session.canManagePayments,
  { keep: [isTreasurer, onlyTreasurers] },
);

export const productGroup = defineRecordAccess(
  'group',
  ({ world, club }, id) => shopOf(world)(club).groups.get(id),
  () => true,
  { keep: [isTreasurer, onlyTreasurers] },
);

/** Opens a type of lower price, such as the one for students. */
export const concession = defineRecordAccess(
  'concession',
  ({ world, club }, id) => shopOf(world)(club).concessions.get(id),
  () => true,
  { keep: [isTreasurer, onlyTreasurers] },
);

/** Opens a monthly statement. */
export const statement = defineRecordAccess(
  'statement',
  ({ world, clubRecord }, id) => {
    const found = statementsOf(world).get(id);
    return found?.dravoVoucherId === clubRecord.dravoVoucherId ? found : undefined;
  },
  (session, { userAccountId }) => session.canManagePayments || session.canActFor(userAccountId),
  {
    object: [
      (session, { userAccountId }) => session.canActFor(userAccountId),
      'Only the person who pays can dispute this',
    ],
    settle: [isTreasurer, onlyTreasurers],
  },
);

/** Whether something belongs to the requested season. -1 stands for all seasons. */
export const isOfSeason = (
  asked: UntrustedId | number | undefined,
  { clubSeasonId }: { clubSeasonId: number },
) => isMissingId(asked) || matchesId(asked, clubSeasonId);

/** Opens an account that receives the club’s direct debits. */
export const debitAccount = defineRecordAccess(
  'account',
  ({ world, club }, id) =>
    clubAccountsOf(world)
      .of(club)
      .debits.find((one) => one.goCardlessAccountId === id && one.deleted < 1),
  () => true,
  { keep: [isTreasurer, 'Only treasurers can do this'] },
);

/** Opens an account that receives the club’s card payments. */
export const cardAccount = defineRecordAccess(
  'account',
  ({ world, club }, id) =>
    clubAccountsOf(world)
      .of(club)
      .cards.find((one) => one.stripeConnectedAccountId === id && one.deletedTimestamp === -1),
  () => true,
  { keep: [isTreasurer, 'Only treasurers can do this'] },
);
