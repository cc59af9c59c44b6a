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

/** The chosen season, and the team as it was then. It may have had another name. */
export interface ChosenStats {
  season?: ClubSeason;
  team?: ContactLabel;
}

export interface Performance extends Record<Outcome, number> {
  played: number;
  /** The number of past matches without a result. */
  noResult: number;
}

export const isCricket = (sportCodeId: number) => sportCodeId === CRICKET;

const isCompetitionMatch = ({ competitionId = -1 }: Pick<EventFixture, 'competitionId'>) => competitionId > 0;

/** Leaves out cancelled matches. `compType` selects matches in competitions, friendlies, or all. */
export function filterMatches(events: readonly EventFixture[], compType: CompType): EventFixture[] {
  return events.filter(
    (event) =>
      isExistingEvent(event) &&
      !isCancelled(event) &&
      (compType === 'all' || isCompetitionMatch(event) === (compType === 'comps')),
  );
}

export const hasCompetitionMatches = (events: readonly EventFixture[]) =>
  filterMatches(events, 'comps').length > 0;

export function countResults(matches: readonly EventFixture[], now = Date.now()): Performance {
  const sum: Performance = { won: 0, drawn: 0, lost: 0, played: 0, noResult: 0 };
  for (const match of matches) {
    const outcome = outcomeOf(match);
    if (outcome) {
      sum.played++;
      sum[outcome]++;
    } else if (eventStart(match) < now) {
      sum.noResult++;
    }
  }
  return sum;
}

/** If some scorecards couldn't be loaded: the number of those that were loaded (`count`), and of all (`of`). */
export function incompleteScorecardCounts(
  scorecards: Scorecards | undefined,
): { count: number; of: number } | undefined {
  const { cards, availableCount } = scorecards ?? { availableCount: 0 };
  const count = cards?.size ?? 0;
  return count < availableCount ? { count, of: availableCount } : undefined;
}

export const firstNonZeroOutcome = (sum: Performance): Outcome | undefined =>
  (['won', 'drawn', 'lost'] as const).find((outcome) => sum[outcome]);

/** The columns for players, in their order. Each has the key of its entries in the statistics of a match. */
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

const cards: StatKind[] = ['yellowCard', 'redCard'];
const statKindsBySport: Record<number, StatKind[]> = {
  [RUGBY]: ['tries', 'conversion', 'penalty', 'assist', 'playerOfMatch', ...cards],
  [HOCKEY]: ['goals', 'assist', 'playerOfMatch', 'greenCard', ...cards],
  [FOOTBALL]: ['goals', 'assist', 'playerOfMatch', ...cards],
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

/** The keys of the headings of the table. */
export function columnKeys(sportCodeId: number, statType: StatType): string[] {
  if (isCricket(sportCodeId)) return ['available', 'selected', ...cricketColumns[statType]];
  return ['available', 'selected', 'played', ...statKindsOf(sportCodeId)];
}

/** Counts what a player did in these matches. Only rugby counts penalties separately from goals. */
export function countStats(
  matches: readonly EventFixture[],
  userAccountId: number,
  sportCodeId: number,
): Record<StatKind, number> {
  const own = matches
    .flatMap(({ statistics }) => statistics ?? [])
    .filter((statistic) => statistic.userAccountId === userAccountId);
  const count = (kind: StatKind) => own.filter(({ event }) => event?.keyName === statisticKeys[kind]).length;
  const counts = Object.fromEntries(
    Object.keys(statisticKeys).map((kind) => [kind, count(kind as StatKind)]),
  ) as Record<StatKind, number>;
  if (sportCodeId === RUGBY) return counts;
  return { ...counts, goals: counts.goals + counts.penalty, penalty: 0 };
}

/** A member's figures, in the order of the headings. */
export interface MemberRow {
  contact: Contact;
  cells: number[];
}

/**
 * The matches for which the signed-in person may see the answers, and those for which they may see the selected team.
 */
export interface VisibleMatches {
  answers: readonly EventFixture[];
  teams: readonly EventFixture[];
}

/**
 * The columns for which the signed-in person can't see any data. They are hidden, because zeros would mean that nobody
 * came.
 */
export const hiddenColumns = ({ answers, teams }: VisibleMatches, now = Date.now()): string[] => [
  ...(answers.length ? [] : ['available']),
  ...(teams.length ? [] : ['selected']),
  ...(teams.some((match) => eventStart(match) < now) ? [] : ['played']),
];

export function memberRows(
  members: readonly Contact[],
  matches: readonly EventFixture[],
  invited: ReadonlyMap<number, readonly EventUser[]>,
  sportCodeId: number,
  { answers, teams }: VisibleMatches = { answers: matches, teams: matches },
  now = Date.now(),
): MemberRow[] {
  const isPast = (match: EventFixture) => eventStart(match) < now;
  const past = matches.filter(isPast);
  const pastTeams = teams.filter(isPast);
  return members.map((contact) => {
    const { userAccountId } = contact;
    const placesIn = (some: readonly EventFixture[]) =>
      some.map(({ eventFixtureId }) =>
        invited.get(eventFixtureId)?.find((place) => place.userAccountId === userAccountId),
      );
    const available = placesIn(answers).filter((place) => place?.responseType === 'Yes').length;
    const selected = placesIn(teams).filter(isSelected).length;
    const played = placesIn(pastTeams).filter(isSelected).length;
    const counts = countStats(past, userAccountId, sportCodeId);
    return {
      contact,
      cells: [
        available,
        selected,
        ...(isCricket(sportCodeId) ? [] : [percentage(played, pastTeams.length)]),
        ...statKindsOf(sportCodeId).map((kind) => counts[kind]),
      ],
    };
  });
}

export const percentage = (part: number, whole: number) => (whole ? Math.round((part / whole) * 100) : 0);

const ratio = (part: number, whole: number) => (whole > 0 ? Math.round((part / whole) * 100) / 100 : 0);

/** The figures of a player in the order of the table. Overs are decimal: 4.5 are four overs and three balls. */
export function cricketCells(
  { batting, bowling, fielding }: CricketPlayerStats,
  statType: StatType,
): number[] {
  if (statType === 'batting') {
    return [...Object.values(batting), ratio(batting.runs, batting.innings - batting.notOuts)];
  }
  if (statType === 'fielding') return Object.values(fielding);
  const { overs, runs, wickets } = bowling;
  return [...Object.values(bowling), ratio(runs, wickets), ratio(overs * 6, wickets)];
}

/** One of the figures that are shown in large type, with its rank among them. */
export interface Headline {
  type: string;
  count: number;
  rank: number;
}

/**
 * A player's most important figures, with the largest first. Overs are written as in a scorebook: 20.3 are 123 balls.
 */
export function headlines(
  { batting, bowling, fielding }: CricketPlayerStats,
  statType: StatType,
): Headline[] {
  const whole = (part: number, by: number) => (by > 0 ? Math.round(part / by) : 0);
  const balls = Math.floor(bowling.overs) * 6 + Math.round((bowling.overs % 1) * 10);
  const figures: Record<StatType, [string, number][]> = {
    batting: [
      ['Innings', batting.innings],
      ['Runs', batting.runs],
      ['Average', whole(batting.runs, batting.innings - batting.notOuts)],
    ],
    bowling: [
      ['Overs', bowling.overs],
      ['Wickets', bowling.wickets],
      ['Average', whole(bowling.runs, bowling.wickets)],
      ['SR', whole(balls, bowling.wickets)],
    ],
    fielding: [
      ['Catches', fielding.catches],
      ['RunOuts', fielding.runOuts],
    ],
  };
  const sorted = figures[statType].sort(([, one], [, other]) => other - one);
  return sorted.map(([type, count]) => ({
    type,
    count,
    rank: 1 + sorted.findIndex(([, other]) => other === count),
  }));
}
