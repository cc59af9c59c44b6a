/*
 * Checks that scorecard rows add up to the right figures, for one player over several matches and
 * for a club's players in one match. Small builders make the rows and the scorecard, with the
 * fields that the tallies read, and one shared match serves both kinds of test. Overs have a table
 * of their own, because they add up in balls and not as decimals.
 */
import type { EventFixture } from '@common/wire/events';
import type { BattingRow, BowlingRow, CricketScorecard } from '@common/wire/scorecards';
import { describe, expect, it } from 'vitest';
import { addMatchToTallies, playerStats, PlayerTally } from './cricket-stats';

const [us, them] = ['10', '20'];
const bat = (batsman_id: string, how_out: string, runs = '', fielder_id = '') =>
  ({ batsman_id, how_out, runs, fielder_id }) as BattingRow;
const bowl = (bowler_id: string, overs: string, runs = '12', wickets = '1') =>
  ({ bowler_id, overs, runs, wickets, maidens: '0', wides: '2', no_balls: '' }) as BowlingRow;
const match = (innings: [string, BattingRow[], BowlingRow[]][]) =>
  ({
    home_team_id: us,
    away_team_id: them,
    innings: innings.map(([team_batting_id, batting, bowling]) => ({
      team_batting_id,
      bat: batting,
      bowl: bowling,
    })),
  }) as unknown as CricketScorecard;

const game = match([
  [us, [bat('7', 'ct', '34', '91'), bat('8', 'did not bat')], [bowl('91', '4')]],
  [them, [bat('91', 'run out', '12', '7'), bat('92', 'ct', '3', '8')], [bowl('7', '3.4'), bowl('8', '2.2')]],
]);

describe('the figures of one player', () => {
  it('include batting, bowling and catches', () => {
    // The same match is given twice: 3.4 overs are 22 balls, and 44 balls make 7.2 overs, where a
    // decimal sum would give 6.8.
    expect(playerStats(7, [game, game])).toEqual({
      matches: 2,
      batting: {
        innings: 2,
        runs: 68,
        highScore: 34,
        notOuts: 0,
        bowled: 0,
        caught: 2,
        lbw: 0,
        runOut: 0,
        stumped: 0,
      },
      bowling: { overs: 7.2, runs: 24, wickets: 2, maidens: 0, wides: 4, no_balls: 0 },
      fielding: { catches: 0, runOuts: 2 },
    });
    // Being listed counts as a match even without batting, and the empty runs become 0.
    expect(playerStats(8, [game])).toMatchObject({ matches: 1, batting: { innings: 0, runs: 0 } });
  });

  // 3.4 and 2.2 overs are 22 and 14 balls, so 6 overs. An empty spell adds no balls.
  it.each([
    [['3.4', '2.2'], 6, 6],
    [['2.2', '2.2', '2.2'], 7, 7],
    [['2.1', '2.1', '2.1', '2.1', '2.1', '2.1'], 13, 13],
    [['4.3'], 4.3, 4.5],
    [['3.1', ''], 3.1, 3.17],
  ])('count the spells %j as %d overs', (spells, overs, asFraction) => {
    const tally = new PlayerTally();
    for (const spell of spells) {
      tally.addBowling(bowl('7', spell));
    }
    expect(tally.totals().bowling.overs).toBe(overs);
    expect(tally.totals(true).bowling.overs).toBe(asFraction);
  });
});

// The figures are matches, catches, overs and run-outs. With "Unknown", neither innings counts as
// our batting, so nobody gets a match, but bowling and fielding count for both sides.
it.each([
  ['Home', { 7: [1, 0, 3.67, 1], 91: [0, 0, 0, 0] }],
  ['Away', { 7: [0, 0, 0, 0], 91: [1, 1, 4, 0] }],
  ['Unknown', { 7: [0, 0, 3.67, 1], 91: [0, 1, 4, 0] }],
] as const)('adds up the figures of a club’s players when it plays %s', (homeFixture, expected) => {
  const tallies = new Map([7, 91].map((id) => [id, new PlayerTally()]));
  addMatchToTallies(game, { homeFixture } as EventFixture, tallies);
  const figures = [...tallies].map(([id, tally]) => {
    const { matches, bowling, fielding } = tally.totals(true);
    return [id, [matches, fielding.catches, bowling.overs, fielding.runOuts]];
  });
  expect(Object.fromEntries(figures)).toEqual(expected);
});
