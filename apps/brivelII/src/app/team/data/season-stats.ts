import type { CricketPlayerStats } from '@app/events/data/cricket-stats';
import type { Scorecards } from '@app/events/data/play-cricket.service';
import { eventStart, isCancelled, isExistingEvent, isSelected } from '@common/events';
import { outcomeOf } from '@common/scores';
import { CRICKET, FOOTBALL, HOCKEY, RUGBY } from '@common/sports';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { ClubSeason } from '@common/wire/payments/products';

export type CompType = 'all' | 'comps' | 'friendlies';
export type Outcome = 'won' | 'drawn' | 'lost';
export type StatType = 'batting' | 'bowling' | 'fielding';

/**
 * The season and the team whose figures to show. `team` contains the team's data from that season, such as the name
 * that it had then.
 */
export interface ChosenStats {
  season?: ClubSeason;
  team?: ContactLabel;
}

export interface ResultCounts extends Record<Outcome, number> {
  played: number;
  /** The number of past matches without a result. */
  noResult: number;
}

export const isCricket = (sportCodeId: number) => sportCodeId === CRICKET;

const isCompetitionMatch = ({ competitionId = -1 }: Pick<EventFixture, 'competitionId'>) => competitionId > 0;

/**
 * Returns the matches of the chosen kind: all, only those in competitions, or only friendlies. Cancelled matches are
 * left out.
 */
export function filterMatches(events: readonly EventFixture[], compType: CompType): EventFixture[] {
  const isIncluded = (event: EventFixture) => {
    if (compType === 'all') return true;
    return compType === 'comps' ? isCompetitionMatch(event) : !isCompetitionMatch(event);
  };
  return events.filter((event) => isExistingEvent(event) && !isCancelled(event) && isIncluded(event));
}

export const hasCompetitionMatches = (events: readonly EventFixture[]) =>
  filterMatches(events, 'comps').length > 0;

export function countResults(matches: readonly EventFixture[], now = Date.now()): ResultCounts {
  const counts: ResultCounts = { won: 0, drawn: 0, lost: 0, played: 0, noResult: 0 };
  for (const match of matches) {
    const outcome = outcomeOf(match);
    const isPast = eventStart(match) < now;
    if (outcome) {
      counts.played++;
      counts[outcome]++;
    } else if (isPast) {
      counts.noResult++;
    }
  }
  return counts;
}

/** If some scorecards couldn't be loaded, returns how many were loaded (`count`) and how many exist (`of`). */
export function incompleteScorecardCounts(
  scorecards: Scorecards | undefined,
): { count: number; of: number } | undefined {
  if (!scorecards) return undefined;

  const loadedCount = scorecards.cards.size;
  const isIncomplete = loadedCount < scorecards.availableCount;
  return isIncomplete ? { count: loadedCount, of: scorecards.availableCount } : undefined;
}

export function firstNonZeroOutcome(resultCounts: ResultCounts): Outcome | undefined {
  const outcomes: Outcome[] = ['won', 'drawn', 'lost'];
  return outcomes.find((outcome) => resultCounts[outcome] > 0);
}

/**
 * The columns for players' figures, in their order. Each value is the name that the statistics of a match use for the
 * same figure.
 */
const statisticKeys = {
  goals: 'goal',
  tries: 'try',
  conversion: 'conversion',
  penalty: 'penalty',
  assist: 'assist',
  playerOfMatch: 'playerOfTheMatch',
  greenCard: 'greenCard',
  yellowCard: 'yellowCard',
  redCard: 'redCard',
} as const;
export type StatKind = keyof typeof statisticKeys;

const cardKinds: StatKind[] = ['yellowCard', 'redCard'];
const statKindsBySport: Record<number, StatKind[]> = {
  [RUGBY]: ['tries', 'conversion', 'penalty', 'assist', 'playerOfMatch', ...cardKinds],
  [HOCKEY]: ['goals', 'assist', 'playerOfMatch', 'greenCard', ...cardKinds],
  [FOOTBALL]: ['goals', 'assist', 'playerOfMatch', ...cardKinds],
};

const cricketColumns: Record<StatType, string[]> = {
  batting: [
    'innings',
    'runs',
    'highScore',
    'notOuts',
    'bowled',
    'caught',
    'lbw',
    'runOut',
    'stumped',
    'average',
  ],
  bowling: ['overs', 'runs', 'wickets', 'maidens', 'wides', 'noBalls', 'average', 'strikeRate'],
  fielding: ['catches', 'runOuts'],
};

export const statKindsOf = (sportCodeId: number): StatKind[] => statKindsBySport[sportCodeId] ?? [];

/** The translation keys of the table's headings. */
export function columnKeys(sportCodeId: number, statType: StatType): string[] {
  if (isCricket(sportCodeId)) return ['available', 'selected', ...cricketColumns[statType]];
  return ['available', 'selected', 'played', ...statKindsOf(sportCodeId)];
}

/** Counts a player's goals and other statistics in these matches. */
export function countStats(
  matches: readonly EventFixture[],
  userAccountId: number,
  sportCodeId: number,
): Record<StatKind, number> {
  const allStatistics = matches.flatMap(({ statistics }) => statistics ?? []);
  const playerStatistics = allStatistics.filter((statistic) => statistic.userAccountId === userAccountId);
  const counts = {} as Record<StatKind, number>;
  for (const kind of Object.keys(statisticKeys) as StatKind[]) {
    const key = statisticKeys[kind];
    counts[kind] = playerStatistics.filter(({ event }) => event?.keyName === key).length;
  }
  const arePenaltiesGoals = sportCodeId !== RUGBY;
  return arePenaltiesGoals ? { ...counts, goals: counts.goals + counts.penalty, penalty: 0 } : counts;
}

/** A member's row in the table. The cells are in the order of the headings. */
export interface MemberRow {
  contact: Contact;
  cells: number[];
}

/** The matches of which the signed-in person may see the details. */
export interface VisibleMatches {
  /** The matches for which they may see who is available. */
  withVisibleAnswers: readonly EventFixture[];
  /** The matches for which they may see who was selected. */
  withVisibleTeam: readonly EventFixture[];
}

/**
 * Returns the columns for which the signed-in person can't see any data. They are hidden, because a zero would look
 * like a real result.
 */
export function findHiddenColumns(
  { withVisibleAnswers, withVisibleTeam }: VisibleMatches,
  now = Date.now(),
): string[] {
  const columns: string[] = [];
  if (!withVisibleAnswers.length) {
    columns.push('available');
  }
  if (!withVisibleTeam.length) {
    columns.push('selected');
  }
  const hasPastTeam = withVisibleTeam.some((match) => eventStart(match) < now);
  if (!hasPastTeam) {
    columns.push('played');
  }
  return columns;
}

/**
 * Returns a row for each member: how often they were available, selected and playing, and their figures from the
 * matches.
 */
export function createMemberRows(
  members: readonly Contact[],
  matches: readonly EventFixture[],
  invitedByMatch: ReadonlyMap<number, readonly EventUser[]>,
  sportCodeId: number,
  { withVisibleAnswers, withVisibleTeam }: VisibleMatches = {
    withVisibleAnswers: matches,
    withVisibleTeam: matches,
  },
  now = Date.now(),
): MemberRow[] {
  const isPast = (match: EventFixture) => eventStart(match) < now;
  const pastMatches = matches.filter(isPast);
  const matchesWithPastTeam = withVisibleTeam.filter(isPast);
  return members.map((contact) => {
    const { userAccountId } = contact;
    const findInvitation = ({ eventFixtureId }: EventFixture) =>
      invitedByMatch.get(eventFixtureId)?.find((user) => user.userAccountId === userAccountId);
    const wasAvailable = (match: EventFixture) => findInvitation(match)?.responseType === 'Yes';
    const wasSelected = (match: EventFixture) => isSelected(findInvitation(match));
    const cells = [
      withVisibleAnswers.filter(wasAvailable).length,
      withVisibleTeam.filter(wasSelected).length,
    ];
    if (!isCricket(sportCodeId)) {
      const playedCount = matchesWithPastTeam.filter(wasSelected).length;
      cells.push(percentage(playedCount, matchesWithPastTeam.length));
    }
    const counts = countStats(pastMatches, userAccountId, sportCodeId);
    const statCells = statKindsOf(sportCodeId).map((kind) => counts[kind]);
    return { contact, cells: [...cells, ...statCells] };
  });
}

export function percentage(part: number, whole: number): number {
  return whole ? Math.round((part / whole) * 100) : 0;
}

function ratioWithTwoDecimals(dividend: number, divisor: number): number {
  return divisor > 0 ? Math.round((dividend / divisor) * 100) / 100 : 0;
}

const BALLS_PER_OVER = 6;

/**
 * Returns a player's figures in the order of the table. Overs are decimal numbers, so four overs and three balls are
 * 4.5.
 */
export function createCricketCells(
  { batting, bowling, fielding }: CricketPlayerStats,
  statType: StatType,
): number[] {
  if (statType === 'fielding') return Object.values(fielding);

  if (statType === 'batting') {
    const timesOut = batting.innings - batting.notOuts;
    const battingAverage = ratioWithTwoDecimals(batting.runs, timesOut);
    return [...Object.values(batting), battingAverage];
  }

  const { overs, runs, wickets } = bowling;
  const bowlingAverage = ratioWithTwoDecimals(runs, wickets);
  const strikeRate = ratioWithTwoDecimals(overs * BALLS_PER_OVER, wickets);
  return [...Object.values(bowling), bowlingAverage, strikeRate];
}

/** One of a player's most important figures. The `rank` says how large it is compared to the others. */
export interface Headline {
  type: string;
  count: number;
  rank: number;
}

/**
 * Returns a player's most important figures, with the largest first. Overs are written as in a scorebook, so 20 overs
 * and 3 balls are 20.3.
 */
export function findHeadlines(stats: CricketPlayerStats, statType: StatType): Headline[] {
  const figures = importantFigures(stats, statType);
  figures.sort((a, b) => b.count - a.count);
  // Equal figures have the same rank.
  return figures.map(({ type, count }) => {
    const firstIndex = figures.findIndex((figure) => figure.count === count);
    return { type, count, rank: firstIndex + 1 };
  });
}

function importantFigures(
  { batting, bowling, fielding }: CricketPlayerStats,
  statType: StatType,
): { type: string; count: number }[] {
  if (statType === 'batting') {
    const timesOut = batting.innings - batting.notOuts;
    return [
      { type: 'Innings', count: batting.innings },
      { type: 'Runs', count: batting.runs },
      { type: 'Average', count: wholeRatio(batting.runs, timesOut) },
    ];
  }
  if (statType === 'bowling') {
    const completeOvers = Math.floor(bowling.overs);
    const ballsOfLastOver = Math.round((bowling.overs % 1) * 10);
    const balls = completeOvers * BALLS_PER_OVER + ballsOfLastOver;
    return [
      { type: 'Overs', count: bowling.overs },
      { type: 'Wickets', count: bowling.wickets },
      { type: 'Average', count: wholeRatio(bowling.runs, bowling.wickets) },
      { type: 'SR', count: wholeRatio(balls, bowling.wickets) },
    ];
  }
  return [
    { type: 'Catches', count: fielding.catches },
    { type: 'RunOuts', count: fielding.runOuts },
  ];
}

function wholeRatio(dividend: number, divisor: number): number {
  return divisor > 0 ? Math.round(dividend / divisor) : 0;
}
