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

/** Which season is shown, and the team as it was then, which may be called otherwise. */
export interface ChosenStats {
  season?: ClubSeason;
  team?: ContactLabel;
}

export interface Performance extends Record<Outcome, number> {
  played: number;
  /** Past matches of which nobody wrote down the result. */
  noResult: number;
}

export const isCricket = (sportCodeId: number) => sportCodeId === CRICKET;

const isComp = ({ competitionId = -1 }: Pick<EventFixture, 'competitionId'>) => competitionId > 0;

/** Matches that count, and of these those of a competition, or the others. */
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

/** Of how many scorecards a season's figures are made, when some are missing. */
export function missingOf(scorecards: Scorecards | undefined): { count: number; of: number } | undefined {
  const { cards, of } = scorecards ?? { of: 0 };
  const count = cards?.size ?? 0;
  return count < of ? { count, of } : undefined;
}

/** What is worth to be seen first. */
export const firstOutcome = (sum: Performance): Outcome | undefined =>
  (['won', 'drawn', 'lost'] as const).find((outcome) => sum[outcome]);

/** What players did in a match, by the keys of its statistics, in the order of the columns. */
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

/** The keys of a table's headings. */
export function columnsOf(sportCodeId: number, statType: StatType): string[] {
  if (isCricket(sportCodeId)) return ['available', 'selected', ...cricketColumns[statType]];
  return ['available', 'selected', 'played', ...statKinds(sportCodeId)];
}

/** How often each of these things is written down for somebody. Only in rugby a penalty is something else than a goal. */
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

/** The matches of which the reader knows what people answered, and who was picked. */
export interface Told {
  answers: readonly EventFixture[];
  teams: readonly EventFixture[];
}

/** What can't be told of any match: figures would say that nobody came. */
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

/** A player's figures as a table lists them. Its overs are fractions: 4.5 are four and three balls. */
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

/** One of a player's best figures, and its place among them. */
export interface Headline {
  type: string;
  count: number;
  rank: number;
}

/** The largest first. Here overs are written as in a scorebook: 20.3 are 123 balls. */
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
