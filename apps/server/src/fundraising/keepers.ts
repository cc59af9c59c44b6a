import { Session } from '../handlers';
import type { World } from '../world';

/** The treasurers of a club, or with `isMeant` other people with certain rights. */
export const keepersOf = (
  world: World,
  club: string,
  isMeant = ({ canManagePayments }: Session): boolean => canManagePayments,
): number[] =>
  world
    .members(club)
    .filter(({ userAccountId }) => isMeant(new Session(world, userAccountId, club)))
    .map(({ userAccountId }) => userAccountId);
