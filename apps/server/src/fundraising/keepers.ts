import { Session } from '../handlers';
import type { World } from '../world';

/** Who keeps the club's money, and so hears from who collects more of it. */
export const keepersOf = (
  world: World,
  club: string,
  isMeant = ({ treasurer }: Session): boolean => treasurer,
): number[] =>
  world
    .members(club)
    .filter(({ userAccountId }) => isMeant(new Session(world, userAccountId, club)))
    .map(({ userAccountId }) => userAccountId);
