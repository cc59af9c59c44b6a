import { canManagePayments, canSetUpClub } from '@common/rights';
import { refuseUnless, type Session } from '../handlers';
import { relativeIdsOf } from '../protection/relatives';
import { Contacts } from './records';

export const administratorIdsOf = ({ world, club }: Pick<Session, 'world' | 'club'>): number[] =>
  world
    .members(club)
    .filter(({ isAdministrator }) => isAdministrator)
    .map(({ userAccountId }) => userAccountId);

/** The ids of the members who manage the money of the whole club. */
export function paymentManagerIdsOf({ world, club }: Session): number[] {
  const contacts = new Contacts(world, club);
  return world
    .members(club)
    .filter(({ isAdministrator, isTreasurer, waiting }) => (isAdministrator || isTreasurer) && !waiting)
    .filter((member) => canManagePayments(contacts.contactOf(member)))
    .map(({ userAccountId }) => userAccountId);
}

/** Whether this member is the only one who can set up the club. Without them, nobody could give that right to others. */
export function isLastAdministrator({ world, club }: Session, userAccountId: number): boolean {
  const contacts = new Contacts(world, club);
  const fullAdministrators = world
    .members(club)
    .filter((member) => !member.waiting && canSetUpClub(contacts.contactOf(member)));
  return fullAdministrators.length === 1 && fullAdministrators[0]?.userAccountId === userAccountId;
}

/**
 * Refuses to let an administrator remove the other parent of their child, as long as somebody else can decide about it.
 * Otherwise, when two parents separate, the one who runs the club could keep the other away from the child’s matches and
 * chats.
 */
export function refuseToRemoveOtherParent(session: Session, userAccountId: number): void {
  const { world, club, actingUserId } = session;
  const haveCommonChild = world
    .members(club)
    .some(({ guardianIds }) => [actingUserId, userAccountId].every((id) => guardianIds.includes(id)));
  if (userAccountId === actingUserId || !haveCommonChild) return;

  const familyIds = relativeIdsOf(world, club, actingUserId);
  refuseUnless(
    !new Contacts(world, club).hasAdministratorOutside(familyIds),
    'This is about your own family. Please ask another administrator to do it.',
  );
}
