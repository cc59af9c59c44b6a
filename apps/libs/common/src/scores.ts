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

export function hasScore(match: Pick<Match, 'homeScore' | 'awayScore'>): boolean {
  return isScore(match.homeScore) && isScore(match.awayScore);
}

export const hasMatchResult = (
  event: Pick<EventFixture, 'homeScore' | 'awayScore' | 'startDate' | 'matchTime'>,
): boolean => eventStart(event) < Date.now() && hasScore(event);

/** The runs, wickets and overs of a side in cricket. The server sends them as JSON. */
export function parseCricketScore(score: FixtureScore | undefined): CricketScore | undefined {
  if (score && typeof score === 'object') return score;
  if (typeof score !== 'string') return undefined;
  try {
    const parsed: unknown = JSON.parse(score);
    return parsed && typeof parsed === 'object' ? parsed : undefined;
  } catch {
    return undefined;
  }
}

/** Whether a match was played in cricket. The score decides, because the team may play another sport by now. */
export function isCricketMatch(match: Pick<Match, 'homeScore' | 'awayScore'>, sportCodeId = -1): boolean {
  const scores = [match.homeScore, match.awayScore].filter(isScore);
  if (!scores.length) return sportCodeId === CRICKET;
  return scores.some((score) => !!parseCricketScore(score));
}

/** The sport of a match. -1 if the team plays cricket now, but this match was another sport. */
export function matchSport(match: Pick<Match, 'homeScore' | 'awayScore'>, sportCodeId: number): number {
  if (isCricketMatch(match, sportCodeId)) return CRICKET;
  return sportCodeId === CRICKET ? -1 : sportCodeId;
}

/** The runs and wickets of a side, such as "145/6". Empty if it has no runs. */
export function inningsText(score: CricketScore | undefined): string {
  const hasRuns = Number(score?.runs) > 0;
  return hasRuns ? `${score?.runs}/${score?.wickets ?? 0}` : '';
}

/** What one side scored, such as "2", or "145/6" in cricket. Empty if there is no score. */
export function scoreText(score: FixtureScore | undefined): string {
  if (!isScore(score)) return '';
  const isCricketScore = typeof score === 'object' || String(score).startsWith('{');
  return isCricketScore ? inningsText(parseCricketScore(score)) : String(score);
}

/**
 * How the match ended for the club, or undefined if there is no result. Use this to count wins, not a text that describes
 * the result.
 */
export function outcomeOf(match: Match): Outcome | undefined {
  if (!hasScore(match)) return undefined;

  const override = parseCricketScore(match.homeScore)?.override;
  if (override) return outcomeByResult[override.result] ?? 'drawn';

  const homePoints = pointsOf(match.homeScore);
  const awayPoints = pointsOf(match.awayScore);
  if (Number.isNaN(homePoints) || Number.isNaN(awayPoints)) return undefined;
  if (homePoints === awayPoints) return 'drawn';

  const hasHomeSideWon = homePoints > awayPoints;
  const isClubAway = match.homeFixture === 'Away';
  return hasHomeSideWon === isClubAway ? 'lost' : 'won';
}

const outcomeByResult: Partial<Record<string, Outcome>> = { win: 'won', lose: 'lost' };

/** Goals or runs. */
function pointsOf(score: FixtureScore): number {
  const innings = parseCricketScore(score);
  return Number(innings ? innings.runs : score);
}

/** The fields to change when a match is corrected to home or away. Each side keeps what it scored. */
export function withHomeOrAway(match: Match, homeFixture: Match['homeFixture']): Partial<Match> {
  const { homeScore, awayScore } = match;
  const wasAway = match.homeFixture === 'Away';
  const isAway = homeFixture === 'Away';
  const hasAnyScore = isScore(homeScore) || isScore(awayScore);
  if (wasAway === isAway || !hasAnyScore) return { homeFixture };

  const { override, ...homeInnings } = parseCricketScore(homeScore) ?? {};
  if (!override) return { homeFixture, homeScore: awayScore, awayScore: homeScore };

  // The home side's score also contains the result in `override`, even if this side never batted.
  const newHomeScore = JSON.stringify({ ...parseCricketScore(awayScore), override });
  return { homeFixture, homeScore: newHomeScore, awayScore: JSON.stringify(homeInnings) };
}

/**
 * Combines one person's change to a result with those of others. `before` is the result that this person saw, and `now`
 * is what others have saved since. For each side, the score of the person who changed it is used.
 */
export function mergeResult(now: Match, before: Match, mine: Match): Match {
  const [nowAtHome, beforeAtHome, mineAtHome] = [asHomeMatch(now), asHomeMatch(before), asHomeMatch(mine)];
  const mergeScore = (side: 'homeScore' | 'awayScore') => {
    const isUnchanged = isDeepEqual(comparableScore(mineAtHome[side]), comparableScore(beforeAtHome[side]));
    return isUnchanged ? nowAtHome[side] : mineAtHome[side];
  };
  const merged: Match = {
    homeScore: mergeScore('homeScore'),
    awayScore: mergeScore('awayScore'),
    homeFixture: 'Home',
  };

  const isPlaceUnchanged = mine.homeFixture === before.homeFixture;
  const homeFixture = isPlaceUnchanged ? now.homeFixture : mine.homeFixture;
  return { ...merged, ...withHomeOrAway(merged, homeFixture) };
}

const asHomeMatch = (match: Match): Match => ({ ...match, ...withHomeOrAway(match, 'Home') });
const comparableScore = (score: FixtureScore) =>
  parseCricketScore(score) ?? (isScore(score) ? String(score) : '');

/** The score of a side as the server expects it. If all figures were removed, there is no score. */
export function stringifyInnings(score: CricketScore): string {
  const json = JSON.stringify(score);
  const isEmpty = json === '{}';
  return isEmpty ? '' : json;
}

/** Sorts the events of a match by time. Those without a minute come last. */
export function sortByMinute(statistics: readonly MatchStatistic[]): MatchStatistic[] {
  const minuteOf = ({ time }: MatchStatistic) => (time === '' ? Infinity : Number(time));
  return [...statistics].sort((a, b) => minuteOf(a) - minuteOf(b));
}

/** Whether somebody scored for their own side. */
export function isGoal(statistic: Pick<MatchStatistic, 'event'>): boolean {
  const goals = ['goal', 'penalty', 'try', 'conversion', 'dropGoal'];
  return goals.includes(statistic.event?.keyName ?? '');
}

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
  const removedByPerson = withoutEntries(before, after);
  const addedByPerson = withoutEntries(after, before);
  const merged = withoutEntries(now, removedByPerson);
  const addedByOthers = withoutEntries(merged, seen);

  for (const entry of addedByPerson) {
    const index = addedByOthers.findIndex((other) => isSameMoment(other, entry));
    const [sameEntry] = index >= 0 ? addedByOthers.splice(index, 1) : [];
    if (!sameEntry) {
      merged.push(entry);
    } else if (entry.description) {
      merged[merged.indexOf(sameEntry)] = entry;
    }
  }
  return sortByMinute(merged);
}

/**
 * Whether two people entered the same event. Events without a minute or player never count as the same, nor do those with
 * different descriptions.
 */
function isSameMoment(statistic: MatchStatistic, other: MatchStatistic): boolean {
  const isSameMinute = statistic.time !== '' && statistic.time === other.time;
  const person = statistic.userAccountId || statistic.opposition;
  const isSamePerson = !!person && person === (other.userAccountId || other.opposition);
  const isSameKind = !!statistic.event && statistic.event.keyName === other.event?.keyName;

  const descriptions = [statistic.description, other.description].filter(Boolean);
  const hasConflictingDescriptions = new Set(descriptions).size > 1;
  return isSameMinute && isSamePerson && isSameKind && !hasConflictingDescriptions;
}

/** Removes entries from a list. If an entry is in the list twice and only one is to be removed, the other stays. */
function withoutEntries(
  entries: readonly MatchStatistic[],
  entriesToRemove: readonly MatchStatistic[],
): MatchStatistic[] {
  const remaining = [...entriesToRemove];
  return entries.filter((entry) => {
    const index = remaining.findIndex((other) => isDeepEqual(other, entry));
    const isRemoved = index >= 0;
    if (isRemoved) {
      remaining.splice(index, 1);
    }
    return !isRemoved;
  });
}
