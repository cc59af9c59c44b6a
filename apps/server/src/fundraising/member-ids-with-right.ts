import { Session } from '../handlers';
import type { World } from '../world';

/** The members who manage the club’s payments. With `hasRight`, another right decides who is included. */
export function memberIdsWithRight(
  world: World,
  club: string,
  hasRight = ({ canManagePayments }: Session): boolean => canManagePayments,
): number[] {
  const memberIds = world.members(club).map(({ userAccountId }) => userAccountId);
  return memberIds.filter((userAccountId) => hasRight(new Session(world, userAccountId, club)));
}
