import { DAY_MS } from '@common/time';
import { DateTime } from 'luxon';
import { Dice } from '../demo/tools';

/** A made-up league with a round every Saturday. It is always in the middle of its season. */
export interface League {
  leagueId: string;
  table: Standing[];
  results: LeagueMatch[];
  fixtures: LeagueMatch[];
}

export interface LeagueMatch {
  date: DateTime;
  home: string;
  away: string;
  /** The final score, also before the match. */
  finalScore: readonly [number, number];
  /** For example "3 - 1" or "Postponed". Undefined before the match. */
  result?: string;
}

export interface Standing {
  team: string;
  played: number;
  won: number;
  drawn: number;
  lost: number;
  goalDifference: number;
  points: number;
}

const teams = [
  'Saltmarsh Athletic',
  'Kings Ferry Nomads & District',
  'Hillside Rovers',
  'Oxley',
  'Upper Hollowood & St Brannoc’s',
  'Bramble Hill Wanderers',
  'Tolver Green',
  'Port Ellery Casuals',
];

const rounds = 4 * (teams.length - 1);

/** The league as it stands now. The number 404 always fails, to try out errors. */
export function createLeague(leagueId: string, now = DateTime.now()): League | undefined {
  if (!/^\d{1,9}$/.test(leagueId) || leagueId === '404') return undefined;

  const saturday = now.startOf('week').plus({ days: 5, hours: 14 });
  const played = 5 + (Math.floor(saturday.toMillis() / (7 * DAY_MS)) % 20);
  const games: LeagueMatch[] = [];
  for (let round = 0; round < rounds; round++) {
    const date = saturday.plus({ weeks: round - played });
    for (const [home, away] of pairs(round)) {
      const dice = new Dice(Number(leagueId) * 1000 + games.length);
      const goals = [dice.between(0, 4), dice.between(0, 3)] as const;
      const isPostponed = dice.chance(0.06);
      // Some results are corrected after three days, for example after the referee’s report.
      const corrected = dice.chance(0.1) && date.plus({ days: 3 }) < now ? 1 : 0;
      const isOver = date.plus({ hours: 2 }) < now;
      const result = isPostponed ? 'Postponed' : `${goals[0] + corrected} - ${goals[1]}`;
      games.push({ date, home, away, finalScore: goals, ...(isOver && { result }) });
    }
  }
  const results = games.filter(({ result }) => result).reverse();
  return { leagueId, results, fixtures: games.filter(({ result }) => !result), table: standings(results) };
}

/**
 * The matches of one round. All teams but the first move on by one place each round, so that everybody meets everybody.
 */
function pairs(round: number): [string, string][] {
  const [first, ...others] = teams as [string, ...string[]];
  const turn = round % others.length;
  const circle = [first, ...others.slice(turn), ...others.slice(0, turn)];
  return circle.slice(0, circle.length / 2).map((home, index) => {
    const away = circle[circle.length - 1 - index] as string;
    return (round + index) % 2 ? [away, home] : [home, away];
  });
}

function standings(results: LeagueMatch[]): Standing[] {
  const table = new Map(
    teams.map((team) => [team, { team, played: 0, won: 0, drawn: 0, lost: 0, goalDifference: 0, points: 0 }]),
  );
  for (const { home, away, result = '' } of results) {
    const [ours, theirs] = result.split(' - ').map(Number);
    if (ours === undefined || theirs === undefined) continue;
    for (const [team, difference] of [
      [home, ours - theirs],
      [away, theirs - ours],
    ] as const) {
      const row = table.get(team);
      if (!row) continue;
      row.played++;
      row.goalDifference += difference;
      if (difference > 0) {
        row.won++;
        row.points += 3;
      } else if (difference < 0) {
        row.lost++;
      } else {
        row.drawn++;
        row.points++;
      }
    }
  }
  return [...table.values()].sort((a, b) => b.points - a.points || b.goalDifference - a.goalDifference);
}
