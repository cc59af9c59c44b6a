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

const OVERS = 20;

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
  const first = play(home, away, dice);
  const second = play(away, home, dice, Number(first.runs));
  const lead = Number(first.runs) - Number(second.runs);
  const won = (club: string, by: number, what: string) =>
    `${club} - Won by ${by} ${what}${by === 1 ? '' : 's'}`;
  let result_description = 'Match Tied';
  if (lead > 0) {
    result_description = won(home.club, lead, 'run');
  } else if (lead < 0) {
    result_description = won(away.club, 10 - Number(second.wickets), 'wicket');
  }
  return { ...emptyScorecard(match), result_description, innings: [first, second] };
}

function play(batting: Side, fielding: Side, dice: Dice, target = Infinity): CricketInnings {
  const bat = batting.players.map(batter);
  const bowl = fielding.players.slice(-5).map(bowler);
  const fow: CricketInnings['fow'] = [];
  const add = <Row>(row: Row, field: keyof Row, more = 1) =>
    Object.assign(row as object, { [field]: String(Number(row[field]) + more) });
  let [runs, wickets, balls] = [0, 0, 0];
  let pair = [0, 1] as [number, number];
  const isOn = () => balls < OVERS * 6 && wickets < 10 && runs <= target;

  for (let over = 0; isOn(); over++) {
    const by = bowl[over % bowl.length] as BowlingRow;
    const before = runs;
    const start = balls;
    while (isOn() && balls < start + 6) {
      const striker = bat[pair[0]] as BattingRow;
      if (dice.chance(0.04)) {
        add(by, dice.chance(0.8) ? 'wides' : 'no_balls');
        add(by, 'runs');
        runs++;
        continue;
      }
      balls++;
      add(striker, 'balls');
      if (dice.chance(0.055)) {
        wickets++;
        const how_out = dice.pick(['b', 'b', 'ct', 'ct', 'ct', 'lbw', 'run out', 'st']);
        const fielder = /ct|run out|st/.test(how_out) ? dice.pick(fielding.players) : undefined;
        Object.assign(striker, {
          how_out,
          fielder_id: String(fielder?.id ?? ''),
          fielder_name: fielder?.name ?? '',
          bowler_name: how_out === 'run out' ? '' : by.bowler_name,
        });
        if (how_out !== 'run out') {
          add(by, 'wickets');
        }
        const partner = bat[pair[1]] as BattingRow;
        fow.push({
          runs: String(runs),
          wickets: String(wickets),
          batsman_out_name: striker.batsman_name,
          batsman_in_name: partner.batsman_name,
          batsman_in_runs: partner.runs,
        });
        if (wickets < 10) {
          pair[0] = wickets + 1;
        }
        continue;
      }
      const scored = dice.pick([0, 0, 0, 1, 1, 1, 1, 2, 2, 3, 4, 4, 6]);
      add(striker, 'runs', scored);
      add(by, 'runs', scored);
      if (scored === 4) {
        add(striker, 'fours');
      }
      if (scored === 6) {
        add(striker, 'sixes');
      }
      runs += scored;
      if (scored % 2) {
        pair = [pair[1], pair[0]];
      }
    }
    pair = [pair[1], pair[0]];
    const bowled = Math.round((Number(by.overs) % 1) * 10) + Math.floor(Number(by.overs)) * 6 + balls - start;
    by.overs = overs(bowled);
    if (runs === before && balls === start + 6) {
      add(by, 'maidens');
    }
  }
  for (const row of bat) {
    // The players who are out have batted, and so have the two who were still batting at the end.
    const isIn = bat.indexOf(row) < Math.min(wickets + 2, 11);
    if (!row.how_out) {
      row.how_out = isIn ? 'not out' : 'did not bat';
    }
    if (!isIn) {
      Object.assign(row, { runs: '', balls: '', fours: '', sixes: '' });
    }
  }
  const total = { runs: String(runs), wickets: String(wickets), overs: overs(balls) };
  const bowled = bowl.filter((row) => row.overs !== '0');
  return { team_batting_id: String(batting.teamId), ...total, bat, bowl: bowled, fow };
}

/** Formats a number of balls as overs, such as "4.3" for 27 balls. */
const overs = (balls: number) => `${Math.floor(balls / 6)}${balls % 6 ? `.${balls % 6}` : ''}`;

const batter = ({ id, name }: Player): BattingRow => ({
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

const bowler = ({ id, name }: Player): BowlingRow => ({
  bowler_id: String(id),
  bowler_name: name,
  overs: '0',
  maidens: '0',
  runs: '0',
  wickets: '0',
  wides: '0',
  no_balls: '0',
});
