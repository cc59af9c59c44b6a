import type { Session, UntrustedId } from '../handlers';
import { defineRecordAccess, isMissingId, matchesAnyId, matchesId } from '../record-access';
import type { Member } from '../world';
import { clubAccountsOf } from './accounts/club-accounts';
import { ledgerOf, statementsOf, type StoredInvoice } from './invoices/ledger';
import { canCollectInvoice, canSeeInvoice, canSeePayments, isInOwnFamily } from './invoices/rights';
import { shopOf } from './products/shop';

const ONLY_TREASURERS_MESSAGE = 'Only treasurers can do this';
const isTreasurer = ({ canManagePayments }: Session) => canManagePayments;

export const openInvoice = defineRecordAccess(
  'invoice',
  ({ world, club }: Session, id: number): StoredInvoice | undefined => ledgerOf(world)(club).findInvoice(id),
  canSeeInvoice,
  { collect: [canCollectInvoice, 'Only people who collect money for the club can do this'] },
);

/** Finds an invoice that the signed-in person may pay, because it is for them or their family. */
export const openInvoiceToPay = defineRecordAccess(
  'payment',
  ({ world, club }, id) => ledgerOf(world)(club).findInvoice(id),
  (session, { userAccountId }) => isInOwnFamily(session, userAccountId),
);

/** Finds the member whose payments a request is about. */
export const openPayer = defineRecordAccess(
  'member',
  ({ world, club }, id): Member | undefined => world.membership(club, id),
  () => true,
  {
    seePayments: [
      (session, { userAccountId }) => canSeePayments(session, userAccountId),
      'You can’t see this',
    ],
    seeCards: [
      (session, { userAccountId }) => session.canManagePayments || session.canActFor(userAccountId),
      'You can’t see this',
    ],
  },
);

/**
 * Returns the ids of the requested members, after checking that the signed-in person may see their payments. Leaves out
 * people who have left the club, except the signed-in person’s own children.
 */
export function openPayers(session: Session, requestedIds: readonly UntrustedId[]): number[] {
  const { world, club } = session;
  const isRequested = matchesAnyId(requestedIds);
  const members = world.members(club).filter(({ userAccountId }) => isRequested(userAccountId));
  const memberIds = members.map(
    ({ userAccountId }) => openPayer(session, userAccountId, 'seePayments').userAccountId,
  );
  const uniqueIds = [...new Set(requestedIds.map(Number))];
  const formerMemberIds = uniqueIds.filter((id) => !world.membership(club, id));
  const ownChildrenWhoLeft = formerMemberIds.filter((id) => isInOwnFamily(session, id));
  return [...memberIds, ...ownChildrenWhoLeft];
}

/** Finds a product by the id of its current price. */
export const openPrice = defineRecordAccess(
  'product at this price',
  ({ world, club }, id) => shopOf(world)(club).findByPriceId(id),
  () => true,
);

export const openProduct = defineRecordAccess(
  'product',
  ({ world, club }, id) => shopOf(world)(club).products.get(id),
  (session, { clubSeasonId }) => {
    const season = shopOf(session.world)(session.club).seasons.get(clubSeasonId);
    return session.canManagePayments || season?.live !== false;
  },
  { edit: [({ rights }) => rights.canEditProducts, 'Only administrators can change what the club sells'] },
);

export const openSeason = defineRecordAccess(
  'season',
  ({ world, club }, id) => shopOf(world)(club).seasons.get(id),
  (session, { live }) => live || session.canManagePayments,
  { manage: [isTreasurer, ONLY_TREASURERS_MESSAGE] },
);

export const openProductGroup = defineRecordAccess(
  'group',
  ({ world, club }, id) => shopOf(world)(club).groups.get(id),
  () => true,
  { manage: [isTreasurer, ONLY_TREASURERS_MESSAGE] },
);

/** Finds a type of lower price, such as the one for students. */
export const openConcessionType = defineRecordAccess(
  'concession',
  ({ world, club }, id) => shopOf(world)(club).concessions.get(id),
  () => true,
  { manage: [isTreasurer, ONLY_TREASURERS_MESSAGE] },
);

export const openStatement = defineRecordAccess(
  'statement',
  ({ world, clubRecord }, id) => {
    const statement = statementsOf(world).get(id);
    const isOfClub = statement?.dravoVoucherId === clubRecord.dravoVoucherId;
    return isOfClub ? statement : undefined;
  },
  (session, { userAccountId }) => session.canManagePayments || session.canActFor(userAccountId),
  {
    dispute: [
      (session, { userAccountId }) => session.canActFor(userAccountId),
      'Only the person who pays can dispute this',
    ],
    settle: [isTreasurer, ONLY_TREASURERS_MESSAGE],
  },
);

/** Whether something belongs to the requested season. If the request names no season, this is always true. */
export const isInRequestedSeason = (
  requestedSeasonId: UntrustedId | number | undefined,
  { clubSeasonId }: { clubSeasonId: number },
): boolean => isMissingId(requestedSeasonId) || matchesId(requestedSeasonId, clubSeasonId);

/** Finds an account that receives the club’s direct debits. */
export const openDebitAccount = defineRecordAccess(
  'account',
  ({ world, club }, id) => {
    const { debitAccounts } = clubAccountsOf(world).ofClub(club);
    return debitAccounts.find((account) => account.goCardlessAccountId === id && account.deleted < 1);
  },
  () => true,
  { manage: [isTreasurer, ONLY_TREASURERS_MESSAGE] },
);

/** Finds an account that receives the club’s card payments. */
export const openCardAccount = defineRecordAccess(
  'account',
  ({ world, club }, id) => {
    const { cardAccounts } = clubAccountsOf(world).ofClub(club);
    return cardAccounts.find(
      (account) => account.stripeConnectedAccountId === id && account.deletedTimestamp === -1,
    );
  },
  () => true,
  { manage: [isTreasurer, ONLY_TREASURERS_MESSAGE] },
);
