import type { World } from '../world';

/**
 * The ids of a member’s family: the member, their guardians, their children, and everybody else who is a guardian of
 * these children. So this includes the other parent.
 */
export function relativeIdsOf(world: World, club: string, userId: number): ReadonlySet<number> {
  const ownAndChildren = world
    .members(club)
    .filter(({ userAccountId, guardianIds }) => userAccountId === userId || guardianIds.includes(userId));
  return new Set(ownAndChildren.flatMap(({ userAccountId, guardianIds }) => [userAccountId, ...guardianIds]));
}
