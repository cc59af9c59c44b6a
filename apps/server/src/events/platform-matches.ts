import { HOUR_MS } from '@common/time';
import { Dice } from '../demo/tools';
import { areaState, type World } from '../world';
import { demoScorecard, noScorecard, type Side } from './scorecards';

/** A match as its league's platform knows it, which may be more or other than what the club does. */
export interface PlatformMatch {
  start: number;
  timezone: string;
  home: Side;
  away: Side;
  /** Of football. */
  goals?: readonly [number, number];
  isPostponed?: boolean;
  league: string;
  ground: string;
}

const MATCH = 2 * HOUR_MS;

/** By the platform's number of the match. */
export const platformMatches = areaState(() => new Map<string, PlatformMatch>());

/** Puts a match on the platform and gives its number there. */
export function publishMatch(world: World, match: PlatformMatch): string {
  const fixtureId = String(24_000_000 + world.nextId('platformMatch'));
  platformMatches(world).set(fixtureId, match);
  return fixtureId;
}

export const isOver = ({ start, isPostponed }: PlatformMatch) => !isPostponed && start + MATCH < Date.now();

/** How the match stands, as Full-Time writes it. */
export function standing(match: PlatformMatch): string {
  if (match.isPostponed) return 'Postponed';
  if (match.start > Date.now()) return '';
  return isOver(match) ? 'Full time' : 'In Progress';
}

export function scorecardOf(world: World, fixtureId: string) {
  const match = platformMatches(world).get(fixtureId);
  if (!match || match.goals) return undefined;
  return isOver(match) ? demoScorecard(match, new Dice(Number(fixtureId))) : noScorecard(match);
}
