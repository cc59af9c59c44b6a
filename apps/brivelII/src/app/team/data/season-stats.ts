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

const isComp = ({ competitionId = -1 }: Pick<EventFixture, 'competitionId'>) => competitionId > 0;

/** Matches that weren't cancelled. `compType` selects those in competitions, the others, or all. */
export function matchesOf(events: readonly EventFixture[], compType: CompType): EventFixture[] {
  return events.filter(
    (event) =>
      isExistingEvent(event) &&
      !isCancelled(event) &&
      (compType === 'all' || isComp(event) === (compType === 'comps')),
  );
}

export const hasComps = (events: readonly EventFixture[]) => matchesOf(events, 'comps').length > 0;

export function performanceOf(matches: readonly EventFixture[], now = Date.now()): Performance {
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

/**
 * If scorecards are missing, the number of those that exist (`count`) and of all matches that should have one (`of`).
 */
export function missingOf(scorecards: Scorecards | undefined): { count: number; of: number } | undefined {
  const { cards, of } = scorecards ?? { of: 0 };
  const count = cards?.size ?? 0;
  return count < of ? { count, of } : undefined;
}

/** The result to show first. */
export const firstOutcome = (sum: Performance): Outcome | undefined =>
  (['won', 'drawn', 'lost'] as const).find((outcome) => sum[outcome]);

/** The figures for players, each with its key in the statistics of a match. They are in the order of the columns. */
const kinds = {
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
export type StatKind = keyof typeof kinds;

const cards: StatKind[] = ['yellowCard', 'redCard'];
const ofSport: Record<number, StatKind[]> = {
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

export const statKinds = (sportCodeId: number): StatKind[] => ofSport[sportCodeId] ?? [];

/** The keys of the headings of the table. */
export function columnsOf(sportCodeId: number, statType: StatType): string[] {
  if (isCricket(sportCodeId)) return ['available', 'selected', ...cricketColumns[statType]];
  return ['available', 'selected', 'played', ...statKinds(sportCodeId)];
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
  const count = (kind: StatKind) => own.filter(({ event }) => event?.keyName === kinds[kind]).length;
  const counts = Object.fromEntries(
    Object.keys(kinds).map((kind) => [kind, count(kind as StatKind)]),
  ) as Record<StatKind, number>;
  if (sportCodeId === RUGBY) return counts;
  return { ...counts, goals: counts.goals + counts.penalty, penalty: 0 };
}

/** A member's figures, in the order of the headings. */
export interface MemberRow {
  contact: Contact;
  cells: number[];
}

/** The matches whose answers the reader may see, and those whose team they may see. */
export interface Told {
  answers: readonly EventFixture[];
  teams: readonly EventFixture[];
}

/** The columns to hide, because the reader can't see this for any match. Zeros would mean that nobody came. */
export const untold = ({ answers, teams }: Told, now = Date.now()): string[] => [
  ...(answers.length ? [] : ['available']),
  ...(teams.length ? [] : ['selected']),
  ...(teams.some((match) => eventStart(match) < now) ? [] : ['played']),
];

export function memberRows(
  members: readonly Contact[],
  matches: readonly EventFixture[],
  invited: ReadonlyMap<number, readonly EventUser[]>,
  sportCodeId: number,
  { answers, teams }: Told = { answers: matches, teams: matches },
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
        ...statKinds(sportCodeId).map((kind) => counts[kind]),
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

/** One of a player's best figures, with its place in the order. */
export interface Headline {
  type: string;
  count: number;
  rank: number;
}

/** The best figures, with the largest first. Overs are written as in a scorebook: 20.3 are 123 balls. */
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
