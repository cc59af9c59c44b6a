import type { BattingRow, BowlingRow, CricketScorecard, Figure } from '@common/wire/scorecards';

const isNonZero = (figure: Figure) => figure !== '' && Number(figure) !== 0;
const formatRatio = (above: Figure, below: Figure, factor = 1) =>
  isNonZero(above) && isNonZero(below) ? ((Number(above) / Number(below)) * factor).toFixed(2) : '0.00';

/** A batting row in words and figures. The figures are empty for somebody who didn't bat. */
export function battingFigures({ how_out, fielder_name, bowler_name, ...row }: BattingRow) {
  const batted = how_out !== 'did not bat';
  const caught = how_out === 'b' ? '' : [how_out, fielder_name].filter(Boolean).join(' ');
  // Nobody has bowled a player who retired.
  const isBowled =
    !['run out', 'not out', 'did not bat'].includes(how_out) && (bowler_name || how_out === 'b');
  const bowled = isBowled ? `b ${bowler_name}`.trim() : '';
  const count = (figure: Figure) => (batted ? (figure === '' ? 0 : figure) : '');
  return {
    name: row.batsman_name,
    dismissal: [caught, bowled].filter(Boolean).join(' '),
    figures: [count(row.runs), count(row.balls), count(row.fours), count(row.sixes)],
    strikeRate: formatRatio(row.runs, row.balls, 100),
  };
}

export function economyRate({ runs, overs }: BowlingRow): string {
  return formatRatio(runs, overs);
}

/**
 * The score of a side, such as "180 - 4 (20)". `net` is the score in a game of pairs, where each wicket costs runs.
 * Undefined if the side hasn't batted yet.
 */
export function sideTotal({ innings, game_type }: CricketScorecard, teamId: Figure) {
  const isSide = ({ team_batting_id }: { team_batting_id: Figure }) =>
    String(team_batting_id) === String(teamId);
  const own = innings.find(isSide);
  if (!own) return undefined;
  const net = game_type === 'Pairs' ? Number(own.runs) + 200 - 5 * Number(own.wickets) : undefined;
  return { text: `${own.runs} - ${own.wickets} (${own.overs})`, net };
}
