import type { EventFixture } from '@common/wire/events';
import type {
  BattingRow,
  BowlingRow,
  CricketInnings,
  CricketScorecard,
  Figure,
} from '@common/wire/scorecards';

/** A player's figures from several matches. A downloaded table has its columns in this order. */
export interface CricketPlayerStats {
  matches: number;
  batting: {
    innings: number;
    runs: number;
    highScore: number;
    notOuts: number;
    bowled: number;
    caught: number;
    lbw: number;
    runOut: number;
    stumped: number;
  };
  bowling: {
    overs: number;
    runs: number;
    wickets: number;
    maidens: number;
    wides: number;
    no_balls: number;
  };
  fielding: { catches: number; runOuts: number };
}

const BALLS_PER_OVER = 6;

/** How a batter's innings ended, and the field that counts it. */
const dismissalFields = {
  'not out': 'notOuts',
  b: 'bowled',
  ct: 'caught',
  lbw: 'lbw',
  'run out': 'runOut',
  st: 'stumped',
} as const;

/** Adds up the figures of one player. Overs are counted in balls, so that no part of an over gets lost. */
export class PlayerTally {
  private readonly stats: CricketPlayerStats = {
    matches: 0,
    batting: {
      innings: 0,
      runs: 0,
      highScore: 0,
      notOuts: 0,
      bowled: 0,
      caught: 0,
      lbw: 0,
      runOut: 0,
      stumped: 0,
    },
    bowling: { overs: 0, runs: 0, wickets: 0, maidens: 0, wides: 0, no_balls: 0 },
    fielding: { catches: 0, runOuts: 0 },
  };
  private balls = 0;

  addBatting({ how_out, runs }: BattingRow): void {
    const { batting } = this.stats;
    this.stats.matches++;
    if (how_out !== 'did not bat') {
      batting.innings++;
    }
    batting.runs += Number(runs);
    batting.highScore = Math.max(batting.highScore, Number(runs));
    if (Object.hasOwn(dismissalFields, how_out)) {
      const fieldName = dismissalFields[how_out as keyof typeof dismissalFields];
      batting[fieldName]++;
    }
  }

  addBowling({ overs, ...row }: BowlingRow): void {
    const { bowling } = this.stats;
    this.balls += ballCount(overs);
    for (const figure of ['runs', 'wickets', 'maidens', 'wides', 'no_balls'] as const) {
      bowling[figure] += Number(row[figure]);
    }
  }

  addFielding({ how_out }: BattingRow): void {
    if (how_out === 'ct') {
      this.stats.fielding.catches++;
    }
    if (how_out === 'run out') {
      this.stats.fielding.runOuts++;
    }
  }

  /** The player's figures. 4 overs and 3 balls are 4.3 overs, or 4.5 with `asFraction`. */
  totals(asFraction = false): CricketPlayerStats {
    const { balls, stats } = this;
    const completeOvers = Math.floor(balls / BALLS_PER_OVER);
    const remainingBalls = balls % BALLS_PER_OVER;
    const overs = asFraction ? (balls / BALLS_PER_OVER).toFixed(2) : `${completeOvers}.${remainingBalls}`;
    return { ...stats, bowling: { ...stats.bowling, overs: Number(overs) } };
  }
}

/** Converts overs to balls: 4.3 are 4 overs and 3 balls, so 27 balls. */
function ballCount(overs: Figure): number {
  const [completeOvers, remainingBalls = 0] = String(overs).split('.');
  return Number(completeOvers) * BALLS_PER_OVER + Number(remainingBalls);
}

/** The figures of one player, by their id at Play-Cricket. */
export function playerStats(memberId: number, scorecards: readonly CricketScorecard[]): CricketPlayerStats {
  const tally = new PlayerTally();
  const isPlayer = (id: Figure) => Number(id) === memberId;
  for (const innings of scorecards.flatMap((scorecard) => scorecard.innings)) {
    for (const row of innings.bat) {
      if (isPlayer(row.batsman_id)) {
        tally.addBatting(row);
      } else if (isPlayer(row.fielder_id)) {
        tally.addFielding(row);
      }
    }
    const bowlingRow = innings.bowl.find((row) => isPlayer(row.bowler_id));
    if (bowlingRow) {
      tally.addBowling(bowlingRow);
    }
  }
  return tally.totals();
}

/** Adds a match to the figures of the club's players, which are given by the players' ids. */
export function addMatchToTallies(
  scorecard: CricketScorecard,
  { homeFixture }: Pick<EventFixture, 'homeFixture'>,
  tallies: ReadonlyMap<number, PlayerTally>,
): void {
  const tallyOf = (playerId: Figure) => tallies.get(Number(playerId));
  const teamIds = { Home: scorecard.home_team_id, Away: scorecard.away_team_id, Unknown: undefined };
  const ourTeamId = String(teamIds[homeFixture]);
  for (const innings of scorecard.innings) {
    const isOurTeamBatting = String(innings.team_batting_id) === ourTeamId;
    if (isOurTeamBatting) {
      for (const row of innings.bat) {
        tallyOf(row.batsman_id)?.addBatting(row);
      }
    } else {
      for (const row of innings.bowl) {
        tallyOf(row.bowler_id)?.addBowling(row);
      }
      addOurFielding(innings, tallyOf);
    }
  }
}

/** Adds the dismissals to which a fielder of our team has contributed. */
function addOurFielding(
  { bat }: CricketInnings,
  tallyOf: (playerId: Figure) => PlayerTally | undefined,
): void {
  for (const row of bat) {
    if (row.fielder_id !== '') {
      tallyOf(row.fielder_id)?.addFielding(row);
    }
  }
}
