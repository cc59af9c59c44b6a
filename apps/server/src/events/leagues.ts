import { DAY_MS } from '@common/time';
import { DateTime } from 'luxon';
import { Dice } from '../demo/tools';

/** A made-up league with a round every Saturday. It is always in the middle of its season. */
export interface League {
  leagueId: string;
  standings: Standing[];
  /** The matches that are over, with the latest first. */
  results: LeagueMatch[];
  /** The matches that are still to come. */
  fixtures: LeagueMatch[];
}

export interface LeagueMatch {
  date: DateTime;
  home: string;
  away: string;
  /** The final score. It is made up when the league is created, and published after the match. */
  finalScore: readonly [homeGoals: number, awayGoals: number];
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

/** Every team plays four times against each other team. */
const ROUNDS_PER_SEASON = 4 * (teams.length - 1);

/** No league has this id. Developers can enter it to see what the app does if it can’t find a league. */
const MISSING_LEAGUE_ID = '404';

/** Makes up a league as it stands now. The same id always gives the same league. */
export function createLeague(leagueId: string, now = DateTime.now()): League | undefined {
  const isValidId = /^\d{1,9}$/.test(leagueId);
  if (!isValidId || leagueId === MISSING_LEAGUE_ID) return undefined;

  const thisSaturday = now.startOf('week').plus({ days: 5, hours: 14 });
  const weekNumber = Math.floor(thisSaturday.toMillis() / (7 * DAY_MS));
  const currentRound = 5 + (weekNumber % 20);
  const matches: LeagueMatch[] = [];
  for (let round = 0; round < ROUNDS_PER_SEASON; round++) {
    const date = thisSaturday.plus({ weeks: round - currentRound });
    for (const [home, away] of pairTeams(round)) {
      const dice = new Dice(Number(leagueId) * 1000 + matches.length);
      matches.push(createMatch(home, away, date, now, dice));
    }
  }

  const results = matches.filter(({ result }) => result).reverse();
  const fixtures = matches.filter(({ result }) => !result);
  return { leagueId, results, fixtures, standings: calculateStandings(results) };
}

function createMatch(home: string, away: string, date: DateTime, now: DateTime, dice: Dice): LeagueMatch {
  const homeGoals = dice.between(0, 4);
  const awayGoals = dice.between(0, 3);
  const match: LeagueMatch = { date, home, away, finalScore: [homeGoals, awayGoals] };

  const isPostponed = dice.chance(0.06);
  // Some results are corrected after three days, for example after the referee’s report.
  const isCorrected = dice.chance(0.1) && date.plus({ days: 3 }) < now;
  const isOver = date.plus({ hours: 2 }) < now;
  if (isOver) {
    const publishedHomeGoals = isCorrected ? homeGoals + 1 : homeGoals;
    match.result = isPostponed ? 'Postponed' : `${publishedHomeGoals} - ${awayGoals}`;
  }
  return match;
}

/**
 * The matches of one round. So that all teams meet, the first team stays in its place, and all others move on by one
 * place each round.
 */
function pairTeams(round: number): [home: string, away: string][] {
  const [firstTeam, ...otherTeams] = teams as [string, ...string[]];
  const steps = round % otherTeams.length;
  const circle = [firstTeam, ...otherTeams.slice(steps), ...otherTeams.slice(0, steps)];
  const firstHalf = circle.slice(0, circle.length / 2);
  return firstHalf.map((team, index) => {
    const opponent = circle[circle.length - 1 - index] as string;
    const isAway = (round + index) % 2 === 1;
    return isAway ? [opponent, team] : [team, opponent];
  });
}

function calculateStandings(results: LeagueMatch[]): Standing[] {
  const standings = new Map(teams.map((team) => [team, createStanding(team)]));
  for (const { home, away, result = '' } of results) {
    const [homeGoals, awayGoals] = result.split(' - ').map(Number);
    const isPlayed = homeGoals !== undefined && awayGoals !== undefined;
    if (isPlayed) {
      countResult(standings.get(home), homeGoals - awayGoals);
      countResult(standings.get(away), awayGoals - homeGoals);
    }
  }
  return [...standings.values()].sort((a, b) => b.points - a.points || b.goalDifference - a.goalDifference);
}

const createStanding = (team: string): Standing => ({
  team,
  played: 0,
  won: 0,
  drawn: 0,
  lost: 0,
  goalDifference: 0,
  points: 0,
});

function countResult(standing: Standing | undefined, goalDifference: number): void {
  if (!standing) return;

  standing.played++;
  standing.goalDifference += goalDifference;
  if (goalDifference > 0) {
    standing.won++;
    standing.points += 3;
  } else if (goalDifference < 0) {
    standing.lost++;
  } else {
    standing.drawn++;
    standing.points++;
  }
}
