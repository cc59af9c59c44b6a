import type { Session, UntrustedId } from '../handlers';
import { defineRecordAccess, isMissingId, matchesAnyId, matchesId } from '../record-access';
import type { Member } from '../world';
import { clubAccountsOf } from './accounts/club-accounts';
import { statementsOf } from './accounts/statements';
import { ledgerOf, type StoredInvoice } from './invoices/ledger';
import { canCollectInvoice, canSeeInvoice, canSeePayments, isResponsibleFor } from './invoices/rights';
import { shopOf } from './products/shop';

const ONLY_TREASURERS_MESSAGE = 'Only treasurers can do this';
const isTreasurer = ({ canManagePayments }: Session) => canManagePayments;

/** Opens an invoice. */
export const openInvoice = defineRecordAccess(
  'invoice',
  ({ world, club }: Session, id: number): StoredInvoice | undefined => ledgerOf(world)(club).findInvoice(id),
  canSeeInvoice,
  { collect: [canCollectInvoice, 'Only people who collect money for the club can do this'] },
);

/** Opens an invoice for somebody who pays it, for themselves or their dependants. */
export const openInvoiceToPay = defineRecordAccess(
  'payment',
  ({ world, club }, id) => ledgerOf(world)(club).findInvoice(id),
  (session, { userAccountId }) => isResponsibleFor(session, userAccountId),
);

/** Opens a member about whose payments the person asks. */
export const openPayer = defineRecordAccess(
  'member',
  ({ world, club }, id): Member | undefined => world.membership(club, id),
  () => true,
  {
    know: [(session, { userAccountId }) => canSeePayments(session, userAccountId), 'You can’t see this'],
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
export function openPayers(session: Session, named: readonly UntrustedId[]): number[] {
  const { world, club } = session;
  const isNamed = matchesAnyId(named);
  const members = world.members(club).filter((one) => isNamed(one.userAccountId));
  const ids = members.map(({ userAccountId }) => openPayer(session, userAccountId, 'know').userAccountId);
  const others = [...new Set(named.map(Number))].filter((id) => !world.membership(club, id));
  return [...ids, ...others.filter((id) => isResponsibleFor(session, id))];
}

/** Finds the product with a current price. */
export const openPrice = defineRecordAccess(
  'product at this price',
  ({ world, club }, id) => shopOf(world)(club).findByPriceId(id),
  () => true,
);

export const openProduct = defineRecordAccess(
  'product',
  ({ world, club }, id) => shopOf(world)(club).products.get(id),
  (session, { clubSeasonId }) =>
    session.canManagePayments ||
    shopOf(session.world)(session.club).seasons.get(clubSeasonId)?.live !== false,
  { edit: [({ rights }) => rights.canEditProducts, 'Only administrators can change what the club sells'] },
);

export const openSeason = defineRecordAccess(
  'season',
  ({ world, club }, id) => shopOf(world)(club).seasons.get(id),
  (session, { live }) => live || session.canManagePayments,
  { keep: [isTreasurer, ONLY_TREASURERS_MESSAGE] },
);

export const openProductGroup = defineRecordAccess(
  'group',
  ({ world, club }, id) => shopOf(world)(club).groups.get(id),
  () => true,
  { keep: [isTreasurer, ONLY_TREASURERS_MESSAGE] },
);

/** Opens a type of lower price, such as the one for students. */
export const openConcessionType = defineRecordAccess(
  'concession',
  ({ world, club }, id) => shopOf(world)(club).concessions.get(id),
  () => true,
  { keep: [isTreasurer, ONLY_TREASURERS_MESSAGE] },
);

/** Opens a monthly statement. */
export const openStatement = defineRecordAccess(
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
    settle: [isTreasurer, ONLY_TREASURERS_MESSAGE],
  },
);

/** Whether something belongs to the requested season. -1 stands for all seasons. */
export const isInRequestedSeason = (
  asked: UntrustedId | number | undefined,
  { clubSeasonId }: { clubSeasonId: number },
) => isMissingId(asked) || matchesId(asked, clubSeasonId);

/** Opens an account that receives the club’s direct debits. */
export const openDebitAccount = defineRecordAccess(
  'account',
  ({ world, club }, id) =>
    clubAccountsOf(world)
      .ofClub(club)
      .debitAccounts.find((one) => one.goCardlessAccountId === id && one.deleted < 1),
  () => true,
  { keep: [isTreasurer, 'Only treasurers can do this'] },
);

/** Opens an account that receives the club’s card payments. */
export const openCardAccount = defineRecordAccess(
  'account',
  ({ world, club }, id) =>
    clubAccountsOf(world)
      .ofClub(club)
      .cardAccounts.find((one) => one.stripeConnectedAccountId === id && one.deletedTimestamp === -1),
  () => true,
  { keep: [isTreasurer, 'Only treasurers can do this'] },
);
