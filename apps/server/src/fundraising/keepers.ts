import { Session } from '../handlers';
import type { World } from '../world';

/** Who keeps the club's money, and so hears from who collects more of it. */
export const keepersOf = (world: World, club: string): number[] =>
  world
    .members(club)
    .filter(({ userAccountId }) => new Session(world, userAccountId, club).treasurer)
    .map(({ userAccountId }) => userAccountId);
