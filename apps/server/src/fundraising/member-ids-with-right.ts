import { Session } from '../handlers';
import type { World } from '../world';

/** The members who manage the club’s payments. With `isMeant`, other rights decide who is included. */
export const memberIdsWithRight = (
  world: World,
  club: string,
  isMeant = ({ canManagePayments }: Session): boolean => canManagePayments,
): number[] =>
  world
    .members(club)
    .filter(({ userAccountId }) => isMeant(new Session(world, userAccountId, club)))
    .map(({ userAccountId }) => userAccountId);
