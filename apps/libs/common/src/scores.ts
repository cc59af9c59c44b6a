import { eventStart } from './events';
import { isDeepEqual } from './merge-changes';
import { CRICKET } from './sports';
import type { CricketScore, EventFixture, FixtureScore, MatchStatistic } from './wire/events';

type Match = Pick<EventFixture, 'homeScore' | 'awayScore' | 'homeFixture'>;
export type Outcome = 'won' | 'lost' | 'drawn';

/** 0 is a score, but an empty text isn't. */
export function isScore(score: FixtureScore | undefined): score is NonNullable<FixtureScore> {
  return score !== undefined && score !== null && score !== '';
}

export function hasScore({ homeScore, awayScore }: Pick<Match, 'homeScore' | 'awayScore'>): boolean {
  return isScore(homeScore) && isScore(awayScore);
}

export const hasMatchResult = (
  event: Pick<EventFixture, 'homeScore' | 'awayScore' | 'startDate' | 'matchTime'>,
): boolean => eventStart(event) < Date.now() && hasScore(event);

/** The runs, wickets and overs of a side in cricket. The server sends them as JSON. */
export function parseCricketScore(score: FixtureScore | undefined): CricketScore | undefined {
  if (typeof score !== 'string') return score && typeof score === 'object' ? score : undefined;
  try {
    const parsed: unknown = JSON.parse(score);
    return parsed && typeof parsed === 'object' ? parsed : undefined;
  } catch {
    return undefined;
  }
}

/** Whether a match was played in cricket. The score decides, because the team may play another sport by now. */
export function isCricketMatch(
  { homeScore, awayScore }: Pick<Match, 'homeScore' | 'awayScore'>,
  sportCodeId = -1,
): boolean {
  const known = [homeScore, awayScore].filter(isScore);
  return known.length ? known.some((score) => !!parseCricketScore(score)) : sportCodeId === CRICKET;
}

/** The sport of a match. -1 if the team plays cricket now, but this match was another sport. */
export function matchSport(match: Pick<Match, 'homeScore' | 'awayScore'>, sportCodeId: number): number {
  if (isCricketMatch(match, sportCodeId)) return CRICKET;
  return sportCodeId === CRICKET ? -1 : sportCodeId;
}

/** The runs and wickets of a side, such as "145/6". Empty if it has no runs. */
export function inningsText(score: CricketScore | undefined): string {
  return Number(score?.runs) > 0 ? `${score?.runs}/${score?.wickets ?? 0}` : '';
}

/** What one side scored, such as "2", or "145/6" in cricket. Empty if there is no score. */
export function scoreText(score: FixtureScore | undefined): string {
  if (!isScore(score)) return '';
  const isRecord = typeof score === 'object' || String(score).startsWith('{');
  return isRecord ? inningsText(parseCricketScore(score)) : String(score);
}

/**
 * How the match ended for the club, or undefined if there is no result. Use this to count wins, not a text that describes
 * the result.
 */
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

/** The fields to change when a match is corrected to home or away. Each side keeps what it scored. */
export function withHomeOrAway(match: Match, homeFixture: Match['homeFixture']): Partial<Match> {
  const turns = (match.homeFixture === 'Away') !== (homeFixture === 'Away');
  const { homeScore, awayScore } = match;
  if (!turns || !(isScore(homeScore) || isScore(awayScore))) return { homeFixture };

  const { override, ...first } = parseCricketScore(homeScore) ?? {};
  if (!override) return { homeFixture, homeScore: awayScore, awayScore: homeScore };

  // The first score also says who won, even if that side never batted.
  const turned = JSON.stringify({ ...parseCricketScore(awayScore), override });
  return { homeFixture, homeScore: turned, awayScore: JSON.stringify(first) };
}

/**
 * Combines one person's change to a result with those of others. `before` is the result that this person saw, and `now` is
 * what others have saved since. For each side, the score of the person who changed it is used. A correction of home or away
 * keeps what each side scored.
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

/** The score of a side as the server expects it. If all figures were removed, there is no score. */
export function stringifyInnings(score: CricketScore): string {
  const text = JSON.stringify(score);
  return text === '{}' ? '' : text;
}

/** Sorts the events of a match by time. Those without a minute come last. */
export function sortByMinute(statistics: readonly MatchStatistic[]): MatchStatistic[] {
  const minute = ({ time }: MatchStatistic) => (time === '' ? Infinity : Number(time));
  return [...statistics].sort((a, b) => minute(a) - minute(b) || 0);
}

/** Whether somebody scored for their own side. */
export const isGoal = ({ event }: Pick<MatchStatistic, 'event'>): boolean =>
  ['goal', 'penalty', 'try', 'conversion', 'dropGoal'].includes(event?.keyName ?? '');

/**
 * Combines one person's changes to the events of a match with those of others. `before` is the list that this person started
 * with, and `seen` is everything that they had seen. Events that others added are kept, and a goal that two people entered
 * counts once.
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

/**
 * Whether two people entered the same event. Events without a minute or player never count as the same, nor do those with
 * different descriptions.
 */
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

/** Removes entries from a list. If an entry is in the list twice and only one is to be removed, the other stays. */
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
