import { startOf } from './events';
import { isDeepEqual } from './merge-changes';
import type { CricketScore, EventFixture, FixtureScore, MatchStatistic } from './wire/events';

export const CRICKET = 1012;

type Match = Pick<EventFixture, 'homeScore' | 'awayScore' | 'homeFixture'>;
export type Outcome = 'won' | 'lost' | 'drawn';

/** 0 is a score; an empty text is none. */
export function isScore(score: FixtureScore | undefined): score is NonNullable<FixtureScore> {
  return score !== undefined && score !== null && score !== '';
}

export function hasScore({ homeScore, awayScore }: Pick<Match, 'homeScore' | 'awayScore'>): boolean {
  return isScore(homeScore) && isScore(awayScore);
}

/** A result can be told of it. */
export const hasMatchResult = (
  event: Pick<EventFixture, 'homeScore' | 'awayScore' | 'startDate' | 'matchTime'>,
): boolean => startOf(event) < Date.now() && hasScore(event);

/** Runs, wickets and overs, which travel as JSON text. */
export function parseCricketScore(score: FixtureScore | undefined): CricketScore | undefined {
  if (typeof score !== 'string') return score && typeof score === 'object' ? score : undefined;
  try {
    const parsed: unknown = JSON.parse(score);
    return parsed && typeof parsed === 'object' ? parsed : undefined;
  } catch {
    return undefined;
  }
}

/** Whether a match was played in cricket. Its score says so: the team may have turned to another sport since. */
export function isCricketMatch(
  { homeScore, awayScore }: Pick<Match, 'homeScore' | 'awayScore'>,
  sportCodeId = -1,
): boolean {
  const known = [homeScore, awayScore].filter(isScore);
  return known.length ? known.some((score) => !!parseCricketScore(score)) : sportCodeId === CRICKET;
}

/** The sport of a match, for what can happen in it; -1 when that of its team isn't its own. */
export function sportOf(match: Pick<Match, 'homeScore' | 'awayScore'>, sportCodeId: number): number {
  if (isCricketMatch(match, sportCodeId)) return CRICKET;
  return sportCodeId === CRICKET ? -1 : sportCodeId;
}

/** "145/6", and nothing for a side that has made no runs. */
export function inningsText(score: CricketScore | undefined): string {
  return Number(score?.runs) > 0 ? `${score?.runs}/${score?.wickets ?? 0}` : '';
}

/** What one side scored: "2", and in cricket "145/6". Empty while there is no score. */
export function scoreText(score: FixtureScore | undefined): string {
  if (!isScore(score)) return '';
  const isRecord = typeof score === 'object' || String(score).startsWith('{');
  return isRecord ? inningsText(parseCricketScore(score)) : String(score);
}

/** How the match ended for the club, or undefined before it did. Count results with it, not by their words. */
export function outcomeOf(match: Match): Outcome | undefined {
  if (!hasScore(match)) return undefined;

  const override = parseCricketScore(match.homeScore)?.override;
  if (override) return ({ win: 'won', lose: 'lost' } as const)[override.result as 'win' | 'lose'] ?? 'drawn';

  const points = (score: FixtureScore) => {
    const innings = parseCricketScore(score);
    return Number(innings ? innings.runs : score);
  };
  const [home, away] = [points(match.homeScore), points(match.awayScore)];
  if (Number.isNaN(home) || Number.isNaN(away)) return undefined;

  const lead = match.homeFixture === 'Away' ? away - home : home - away;
  return lead > 0 ? 'won' : lead < 0 ? 'lost' : 'drawn';
}

/** The same match at home or away: each side keeps what it scored. */
export function withHomeOrAway(match: Match, homeFixture: Match['homeFixture']): Partial<Match> {
  const turns = (match.homeFixture === 'Away') !== (homeFixture === 'Away');
  const { homeScore, awayScore } = match;
  if (!turns || !(isScore(homeScore) || isScore(awayScore))) return { homeFixture };

  const { override, ...first } = parseCricketScore(homeScore) ?? {};
  if (!override) return { homeFixture, homeScore: awayScore, awayScore: homeScore };

  // Who won is said with the score of the first side, whichever that is. A side may not have batted before the rain.
  const turned = JSON.stringify({ ...parseCricketScore(awayScore), override });
  return { homeFixture, homeScore: turned, awayScore: JSON.stringify(first) };
}

/**
 * How a match ended, as one person changed it: `before` is what they saw, `now` what others have made of that meanwhile. They
 * are right about each side that they changed. Whoever puts right where the club played changes nothing of what each side
 * scored, and the other way round.
 */
export function mergeResult(now: Match, before: Match, mine: Match): Match {
  const [latest, seen, own] = [atHome(now), atHome(before), atHome(mine)];
  const { homeFixture } = mine.homeFixture === before.homeFixture ? now : mine;
  const join = (side: 'homeScore' | 'awayScore') =>
    isDeepEqual(comparable(own[side]), comparable(seen[side])) ? latest[side] : own[side];
  const match: Match = { homeScore: join('homeScore'), awayScore: join('awayScore'), homeFixture: 'Home' };
  return { ...match, ...withHomeOrAway(match, homeFixture) };
}

const atHome = (match: Match): Match => ({ ...match, ...withHomeOrAway(match, 'Home') });
const comparable = (score: FixtureScore) => parseCricketScore(score) ?? (isScore(score) ? String(score) : '');

/** As it travels. A side whose figures were all taken out has no score. */
export function inningsRecord(score: CricketScore): string {
  const text = JSON.stringify(score);
  return text === '{}' ? '' : text;
}

/** In the order of the match; what has no minute comes last. */
export function sortByMinute(statistics: readonly MatchStatistic[]): MatchStatistic[] {
  const minute = ({ time }: MatchStatistic) => (time === '' ? Infinity : Number(time));
  return [...statistics].sort((a, b) => minute(a) - minute(b) || 0);
}

/** Somebody scored, for their own side. */
export const isGoal = ({ event }: Pick<MatchStatistic, 'event'>): boolean =>
  ['goal', 'penalty', 'try', 'conversion', 'dropGoal'].includes(event?.keyName ?? '');

/**
 * What happened in a match, as one person changed it: `before` is what they began with, `seen` all that they knew. What others
 * noted meanwhile stays, and a goal that two people wrote down is one.
 */
export function mergeStatistics(
  now: readonly MatchStatistic[],
  before: readonly MatchStatistic[],
  after: readonly MatchStatistic[],
  seen = before,
): MatchStatistic[] {
  const joined = without(now, without(before, after));
  const meanwhile = without(joined, seen);
  for (const entry of without(after, before)) {
    const twin = meanwhile.findIndex((other) => isSameMoment(other, entry));
    const [other] = twin >= 0 ? meanwhile.splice(twin, 1) : [];
    if (!other) {
      joined.push(entry);
    } else if (entry.description) {
      joined[joined.indexOf(other)] = entry;
    }
  }
  return sortByMinute(joined);
}

/** Without a minute or a name nobody can tell, and what both described each in their own words stays. */
function isSameMoment(one: MatchStatistic, other: MatchStatistic): boolean {
  const [who, text] = [one.userAccountId || one.opposition, one.description];
  return (
    one.time !== '' &&
    one.time === other.time &&
    !!who &&
    who === (other.userAccountId || other.opposition) &&
    !!one.event &&
    one.event.keyName === other.event?.keyName &&
    (!text || !other.description || text === other.description)
  );
}

/** Of two that are the same one stays when only one is taken out. */
function without(entries: readonly MatchStatistic[], gone: readonly MatchStatistic[]): MatchStatistic[] {
  const left = [...gone];
  return entries.filter((entry) => {
    const place = left.findIndex((other) => isDeepEqual(other, entry));
    if (place >= 0) {
      left.splice(place, 1);
    }
    return place < 0;
  });
}
