import type { EventFixture } from '@common/wire/events';
import type {
  BattingRow,
  BowlingRow,
  CricketInnings,
  CricketScorecard,
  Figure,
} from '@common/wire/scorecards';

/** A player's figures from several matches. Downloads contain them in this order. */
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
      batting[dismissalFields[how_out as keyof typeof dismissalFields]]++;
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

  /** Writes 4 overs and 3 balls as 4.3, or as 4.5 with `asFraction`. */
  totals(asFraction = false): CricketPlayerStats {
    const { balls, stats } = this;
    const overs = asFraction ? (balls / 6).toFixed(2) : `${Math.floor(balls / 6)}.${balls % 6}`;
    return { ...stats, bowling: { ...stats.bowling, overs: Number(overs) } };
  }
}

function ballCount(overs: Figure): number {
  const [whole, more] = String(overs).split('.');
  return Number(whole) * 6 + Number(more ?? 0);
}

/** The figures of one player, by their id at Play-Cricket. */
export function playerStats(memberId: number, scorecards: readonly CricketScorecard[]): CricketPlayerStats {
  const tally = new PlayerTally();
  const isPlayer = (id: Figure) => Number(id) === memberId;
  for (const { bat, bowl } of scorecards.flatMap(({ innings }) => innings)) {
    for (const row of bat) {
      if (isPlayer(row.batsman_id)) {
        tally.addBatting(row);
      } else if (isPlayer(row.fielder_id)) {
        tally.addFielding(row);
      }
    }
    const spell = bowl.find(({ bowler_id }) => isPlayer(bowler_id));
    if (spell) {
      tally.addBowling(spell);
    }
  }
  return tally.totals();
}

/** Adds a match to the figures of the club's players. */
export function addMatchToTallies(
  { innings, ...scorecard }: CricketScorecard,
  { homeFixture }: Pick<EventFixture, 'homeFixture'>,
  tallies: ReadonlyMap<number, PlayerTally>,
): void {
  const tallyOf = (id: Figure) => tallies.get(Number(id));
  const side = { Home: scorecard.home_team_id, Away: scorecard.away_team_id, Unknown: undefined }[
    homeFixture
  ];
  const isOurs = ({ team_batting_id }: CricketInnings) => String(team_batting_id) === String(side);
  for (const turn of innings) {
    if (isOurs(turn)) {
      for (const row of turn.bat) {
        tallyOf(row.batsman_id)?.addBatting(row);
      }
      continue;
    }
    for (const row of turn.bowl) {
      tallyOf(row.bowler_id)?.addBowling(row);
    }
    for (const row of turn.bat) {
      if (row.fielder_id !== '') {
        tallyOf(row.fielder_id)?.addFielding(row);
      }
    }
  }
}
