import type { Session, UntrustedId } from '../handlers';
import { defineRecordAccess, isMissingId, matchesAnyId, matchesId } from '../record-access';
import type { Member } from '../world';
import { clubAccountsOf } from './accounts/club-accounts';
import { statementsOf } from './accounts/statements';
import { ledgerOf, type KeptInvoice } from './invoices/ledger';
import { answersFor, mayCollect, maySee, seesInvoice } from './invoices/rights';
import { shopOf } from './products/shop';

const onlyTreasurers = 'Only treasurers can do this';
const isTreasurer = ({ treasurer }: Session) => treasurer;

/** What somebody was asked to pay. */
export const bill = defineRecordAccess(
  'invoice',
  ({ world, club }: Session, id: number): KeptInvoice | undefined => ledgerOf(world)(club).known(id),
  seesInvoice,
  { collect: [mayCollect, 'Only those who collect the club’s money can do this'] },
);

/** The same for who pays it, for themselves or their children. */
export const due = defineRecordAccess(
  'payment',
  ({ world, club }, id) => ledgerOf(world)(club).known(id),
  (session, { userAccountId }) => answersFor(session, userAccountId),
);

/** Somebody of whose money who asks may know. */
export const payer = defineRecordAccess(
  'member',
  ({ world, club }, id): Member | undefined => world.membership(club, id),
  () => true,
  {
    know: [(session, { userAccountId }) => maySee(session, userAccountId), 'You may not see this'],
    cards: [
      (session, { userAccountId }) => session.treasurer || session.canActFor(userAccountId),
      'You may not see this',
    ],
  },
);

/**
 * Those of them who are in the club: the app may not have heard yet that one has left. What an own child owed then is still to
 * be paid.
 */
export function payers(session: Session, named: readonly UntrustedId[]): number[] {
  const { world, club } = session;
  const isNamed = matchesAnyId(named);
  const members = world.members(club).filter((one) => isNamed(one.userAccountId));
  const ids = members.map(({ userAccountId }) => payer(session, userAccountId, 'know').userAccountId);
  const others = [...new Set(named.map(Number))].filter((id) => !world.membership(club, id));
  return [...ids, ...others.filter((id) => answersFor(session, id))];
}

/** What stands for sale at a price as it is now. */
export const price = defineRecordAccess(
  'product at this price',
  ({ world, club }, id) => shopOf(world)(club).priced(id),
  () => true,
);

export const product = defineRecordAccess(
  'product',
  ({ world, club }, id) => shopOf(world)(club).products.get(id),
  (session, { clubSeasonId }) =>
    session.treasurer || shopOf(session.world)(session.club).seasons.get(clubSeasonId)?.live !== false,
  { edit: [({ rights }) => rights.canEditProducts, 'Only administrators change what the club sells'] },
);

export const season = defineRecordAccess(
  'season',
  ({ world, club }, id) => shopOf(world)(club).seasons.get(id),
  (session, { live }) => live || session.treasurer,
  { keep: [isTreasurer, onlyTreasurers] },
);

export const productGroup = defineRecordAccess(
  'group',
  ({ world, club }, id) => shopOf(world)(club).groups.get(id),
  () => true,
  { keep: [isTreasurer, onlyTreasurers] },
);

/** A reason to ask for less. */
export const concession = defineRecordAccess(
  'concession',
  ({ world, club }, id) => shopOf(world)(club).concessions.get(id),
  () => true,
  { keep: [isTreasurer, onlyTreasurers] },
);

/** A month of somebody's payments. */
export const statement = defineRecordAccess(
  'statement',
  ({ world, clubRecord }, id) => {
    const found = statementsOf(world).get(id);
    return found?.dravoVoucherId === clubRecord.dravoVoucherId ? found : undefined;
  },
  (session, { userAccountId }) => session.treasurer || session.canActFor(userAccountId),
  {
    object: [
      (session, { userAccountId }) => session.canActFor(userAccountId),
      'Only the person who pays can object',
    ],
    settle: [isTreasurer, onlyTreasurers],
  },
);

/** Whether something is of the season that was asked for; -1 stands for all. */
export const isOfSeason = (
  asked: UntrustedId | number | undefined,
  { clubSeasonId }: { clubSeasonId: number },
) => isMissingId(asked) || matchesId(asked, clubSeasonId);

/** Where the club's direct debits go. */
export const debitAccount = defineRecordAccess(
  'account',
  ({ world, club }, id) =>
    clubAccountsOf(world)
      .of(club)
      .debits.find((one) => one.goCardlessAccountId === id && one.deleted < 1),
  () => true,
  { keep: [isTreasurer, 'Only treasurers may do this'] },
);

/** Where its card payments go. */
export const cardAccount = defineRecordAccess(
  'account',
  ({ world, club }, id) =>
    clubAccountsOf(world)
      .of(club)
      .cards.find((one) => one.stripeConnectedAccountId === id && one.deletedTimestamp === -1),
  () => true,
  { keep: [isTreasurer, 'Only treasurers may do this'] },
);
