import type { BattingRow, BowlingRow, CricketInnings, CricketScorecard } from '@common/wire/scorecards';
import { DateTime } from 'luxon';
import type { Dice } from '../demo/tools';
import type { PlatformMatch } from './platform-matches';

export interface Side {
  clubId: number;
  teamId: number;
  club: string;
  team: string;
  /** Eleven players in the order in which they bat. */
  players: Player[];
}

export interface Player {
  id: number;
  name: string;
}

const MAX_OVERS = 20;
const BALLS_PER_OVER = 6;
/** An innings ends when ten of the eleven players are out, because two players always bat together. */
const MAX_WICKETS = 10;
const BOWLERS_PER_TEAM = 5;

/** The scorecard of a match that hasn’t begun. */
export function emptyScorecard({
  home,
  away,
  league,
  ground,
  start,
  timezone,
}: PlatformMatch): CricketScorecard {
  return {
    home_team_id: String(home.teamId),
    away_team_id: String(away.teamId),
    home_club_name: home.club,
    away_club_name: away.club,
    home_team_name: home.team,
    away_team_name: away.team,
    away_club_id: String(away.clubId),
    match_date: DateTime.fromMillis(start, { zone: timezone }).toFormat('dd/MM/yyyy'),
    league_name: league,
    competition_name: 'Division 2',
    ground_name: ground,
    result_description: '',
    game_type: 'Standard',
    innings: [],
  };
}

/** Makes up the scorecard of a finished match, ball by ball. */
export function createDemoScorecard(match: PlatformMatch, dice: Dice): CricketScorecard {
  const { home, away } = match;
  const homeInnings = new SimulatedInnings(home, away, dice).play();
  const awayInnings = new SimulatedInnings(away, home, dice, Number(homeInnings.runs)).play();
  return {
    ...emptyScorecard(match),
    result_description: describeResult(match, homeInnings, awayInnings),
    innings: [homeInnings, awayInnings],
  };
}

/** A team that bats first wins by runs, and one that bats second by the wickets that it still has. */
function describeResult(
  { home, away }: PlatformMatch,
  homeInnings: CricketInnings,
  awayInnings: CricketInnings,
): string {
  const homeLead = Number(homeInnings.runs) - Number(awayInnings.runs);
  if (homeLead === 0) return 'Match Tied';
  if (homeLead > 0) return `${home.club} - Won by ${countOf(homeLead, 'run')}`;

  const wicketsLeft = MAX_WICKETS - Number(awayInnings.wickets);
  return `${away.club} - Won by ${countOf(wicketsLeft, 'wicket')}`;
}

const countOf = (count: number, noun: string) => `${count} ${noun}${count === 1 ? '' : 's'}`;

/** Plays one innings, and writes down what happens in the rows of the scorecard. */
class SimulatedInnings {
  private readonly batters: BattingRow[];
  private readonly bowlers: BowlingRow[];
  private readonly fallOfWickets: CricketInnings['fow'] = [];
  private runs = 0;
  private wickets = 0;
  private balls = 0;
  /** The two players who are batting, as indexes into `batters`. The striker faces the next ball. */
  private strikerIndex = 0;
  private partnerIndex = 1;

  constructor(
    private readonly battingSide: Side,
    private readonly fieldingSide: Side,
    private readonly dice: Dice,
    /** The runs of the other team, if it has already batted. The innings ends when it is overtaken. */
    private readonly runsToBeat = Infinity,
  ) {
    this.batters = battingSide.players.map(createBattingRow);
    this.bowlers = fieldingSide.players.slice(-BOWLERS_PER_TEAM).map(createBowlingRow);
  }

  play(): CricketInnings {
    for (let over = 0; !this.isOver; over++) {
      this.playOver(this.bowlers[over % this.bowlers.length] as BowlingRow);
    }
    this.completeBattingRows();
    return {
      team_batting_id: String(this.battingSide.teamId),
      runs: String(this.runs),
      wickets: String(this.wickets),
      overs: formatOvers(this.balls),
      bat: this.batters,
      bowl: this.bowlers.filter((bowler) => bowler.overs !== '0'),
      fow: this.fallOfWickets,
    };
  }

  private get isOver(): boolean {
    const isEverybodyOut = this.wickets >= MAX_WICKETS;
    const isLastOverPlayed = this.balls >= MAX_OVERS * BALLS_PER_OVER;
    return isEverybodyOut || isLastOverPlayed || this.runs > this.runsToBeat;
  }

  private playOver(bowler: BowlingRow): void {
    const runsBefore = this.runs;
    const ballsBefore = this.balls;
    while (!this.isOver && this.balls < ballsBefore + BALLS_PER_OVER) {
      this.playBall(bowler);
    }
    // The next over is bowled from the other end of the pitch, so the other batter faces it.
    this.swapBatters();

    const ballsInOver = this.balls - ballsBefore;
    bowler.overs = formatOvers(parseOvers(String(bowler.overs)) + ballsInOver);
    const isMaiden = this.runs === runsBefore && ballsInOver === BALLS_PER_OVER;
    if (isMaiden) {
      increase(bowler, 'maidens');
    }
  }

  private playBall(bowler: BowlingRow): void {
    const isInvalid = this.dice.chance(0.04);
    if (isInvalid) {
      this.countInvalidBall(bowler);
      return;
    }

    const striker = this.batters[this.strikerIndex] as BattingRow;
    this.balls++;
    increase(striker, 'balls');
    const isWicket = this.dice.chance(0.055);
    if (isWicket) {
      this.takeWicket(striker, bowler);
    } else {
      this.scoreRuns(striker, bowler);
    }
  }

  /** A ball that the striker can’t reach gives the team a run, and is bowled again. */
  private countInvalidBall(bowler: BowlingRow): void {
    increase(bowler, this.dice.chance(0.8) ? 'wides' : 'no_balls');
    increase(bowler, 'runs');
    this.runs++;
  }

  private takeWicket(striker: BattingRow, bowler: BowlingRow): void {
    this.wickets++;
    const howOut = this.dice.pick(['b', 'b', 'ct', 'ct', 'ct', 'lbw', 'run out', 'st']);
    const needsFielder = /ct|run out|st/.test(howOut);
    const fielder = needsFielder ? this.dice.pick(this.fieldingSide.players) : undefined;
    const isRunOut = howOut === 'run out';
    striker.how_out = howOut;
    striker.fielder_id = String(fielder?.id ?? '');
    striker.fielder_name = fielder?.name ?? '';
    striker.bowler_name = isRunOut ? '' : bowler.bowler_name;
    if (!isRunOut) {
      increase(bowler, 'wickets');
    }

    const partner = this.batters[this.partnerIndex] as BattingRow;
    this.fallOfWickets.push({
      runs: String(this.runs),
      wickets: String(this.wickets),
      batsman_out_name: striker.batsman_name,
      batsman_in_name: partner.batsman_name,
      batsman_in_runs: partner.runs,
    });
    const hasNextBatter = this.wickets < MAX_WICKETS;
    if (hasNextBatter) {
      this.strikerIndex = this.wickets + 1;
    }
  }

  private scoreRuns(striker: BattingRow, bowler: BowlingRow): void {
    const runs = this.dice.pick([0, 0, 0, 1, 1, 1, 1, 2, 2, 3, 4, 4, 6]);
    this.runs += runs;
    increase(striker, 'runs', runs);
    increase(bowler, 'runs', runs);
    if (runs === 4) {
      increase(striker, 'fours');
    }
    if (runs === 6) {
      increase(striker, 'sixes');
    }
    const haveBattersChangedEnds = runs % 2 === 1;
    if (haveBattersChangedEnds) {
      this.swapBatters();
    }
  }

  private swapBatters(): void {
    [this.strikerIndex, this.partnerIndex] = [this.partnerIndex, this.strikerIndex];
  }

  /** Completes the rows of the players who aren’t out. */
  private completeBattingRows(): void {
    // The number of players who have batted: those who are out, and the two who were still batting at the end.
    const battedCount = Math.min(this.wickets + 2, this.batters.length);
    for (const [index, batter] of this.batters.entries()) {
      const hasBatted = index < battedCount;
      if (!batter.how_out) {
        batter.how_out = hasBatted ? 'not out' : 'did not bat';
      }
      if (!hasBatted) {
        Object.assign(batter, { runs: '', balls: '', fours: '', sixes: '' });
      }
    }
  }
}

/** Adds to a number in a row. The scorecard stores all numbers as texts. */
function increase<Row extends BattingRow | BowlingRow>(row: Row, field: keyof Row, amount = 1): void {
  Object.assign(row, { [field]: String(Number(row[field]) + amount) });
}

/** Formats a number of balls as overs, such as "4.3" for 27 balls. */
function formatOvers(balls: number): string {
  const fullOvers = Math.floor(balls / BALLS_PER_OVER);
  const ballsOfLastOver = balls % BALLS_PER_OVER;
  return ballsOfLastOver ? `${fullOvers}.${ballsOfLastOver}` : `${fullOvers}`;
}

/** Reads a number of overs such as "4.3" as 27 balls. */
function parseOvers(overs: string): number {
  const [fullOvers = 0, ballsOfLastOver = 0] = overs.split('.').map(Number);
  return fullOvers * BALLS_PER_OVER + ballsOfLastOver;
}

const createBattingRow = ({ id, name }: Player): BattingRow => ({
  batsman_id: String(id),
  batsman_name: name,
  how_out: '',
  fielder_id: '',
  fielder_name: '',
  bowler_name: '',
  runs: '0',
  balls: '0',
  fours: '0',
  sixes: '0',
});

const createBowlingRow = ({ id, name }: Player): BowlingRow => ({
  bowler_id: String(id),
  bowler_name: name,
  overs: '0',
  maidens: '0',
  runs: '0',
  wickets: '0',
  wides: '0',
  no_balls: '0',
});
