import { Session } from '../handlers';
import type { World } from '../world';

/**
 * Returns the ids of the members who manage the club’s payments, or of those with another right if `hasRight` is given.
 */
export function memberIdsWithRight(
  world: World,
  club: string,
  hasRight = ({ canManagePayments }: Session): boolean => canManagePayments,
): number[] {
  const memberIds = world.members(club).map(({ userAccountId }) => userAccountId);
  return memberIds.filter((userAccountId) => hasRight(new Session(world, userAccountId, club)));
}
