import { HOUR_MS } from '@common/time';
import { areaState } from '../area-state';
import { Dice } from '../demo/tools';
import type { World } from '../world';
import { createDemoScorecard, emptyScorecard, type Side } from './scorecards';

/** A match on the website of its league. Its details may differ from those in the club’s calendar. */
export interface PlatformMatch {
  start: number;
  timezone: string;
  home: Side;
  away: Side;
  /** The score of a football match. */
  goals?: readonly [homeGoals: number, awayGoals: number];
  isPostponed?: boolean;
  league: string;
  ground: string;
}

const MATCH_DURATION_MS = 2 * HOUR_MS;
const FIRST_FIXTURE_ID = 24_000_000;

/** The published matches by their number on the league’s website. */
export const platformMatches = areaState(() => new Map<string, PlatformMatch>());

/** Publishes a match on the league’s website and returns its number there. */
export function publishMatch(world: World, match: PlatformMatch): string {
  const fixtureId = String(FIRST_FIXTURE_ID + world.nextId('platformMatch'));
  platformMatches(world).set(fixtureId, match);
  return fixtureId;
}

export const isFinished = ({ start, isPostponed }: PlatformMatch) =>
  !isPostponed && start + MATCH_DURATION_MS < Date.now();

/** The status of a match as Full-Time, the website of the football leagues, shows it. */
export function matchStatus(match: PlatformMatch): string {
  if (match.isPostponed) return 'Postponed';
  if (match.start > Date.now()) return '';
  return isFinished(match) ? 'Full time' : 'In Progress';
}

/** Returns the scorecard of a cricket match, or undefined if there is no such match. */
export function scorecardOf(world: World, fixtureId: string) {
  const match = platformMatches(world).get(fixtureId);
  const isFootball = !!match?.goals;
  if (!match || isFootball) return undefined;

  return isFinished(match) ? createDemoScorecard(match, new Dice(Number(fixtureId))) : emptyScorecard(match);
}
