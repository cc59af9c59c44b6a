import type { BattingRow, BowlingRow, CricketScorecard, Figure } from '@common/wire/scorecards';

const isNonZero = (figure: Figure) => figure !== '' && Number(figure) !== 0;
function formatRatio(dividend: Figure, divisor: Figure, factor = 1): string {
  if (!isNonZero(dividend) || !isNonZero(divisor)) return '0.00';
  return ((Number(dividend) / Number(divisor)) * factor).toFixed(2);
}

/** A batting row in words and figures. The figures are empty for somebody who didn't bat. */
export function battingFigures(row: BattingRow) {
  const hasBatted = row.how_out !== 'did not bat';
  const figureText = (figure: Figure) => {
    if (!hasBatted) return '';
    return figure === '' ? 0 : figure;
  };
  return {
    name: row.batsman_name,
    dismissal: dismissalText(row),
    figures: [row.runs, row.balls, row.fours, row.sixes].map(figureText),
    strikeRate: formatRatio(row.runs, row.balls, 100),
  };
}

/** How a player was out, such as "ct Oxley b Reed". */
function dismissalText({ how_out: reason, fielder_name: fielder, bowler_name: bowler }: BattingRow): string {
  const isBowled = reason === 'b';
  const fieldingText = isBowled ? '' : [reason, fielder].filter(Boolean).join(' ');
  // If a player has retired, the scorecard names no bowler.
  const isOutByBowler = !['run out', 'not out', 'did not bat'].includes(reason) && (!!bowler || isBowled);
  const bowlingText = isOutByBowler ? `b ${bowler}`.trim() : '';
  return [fieldingText, bowlingText].filter(Boolean).join(' ');
}

export function economyRate({ runs, overs }: BowlingRow): string {
  return formatRatio(runs, overs);
}

/**
 * The score of a side, such as "180 - 4 (20)". `net` is the score in a game of pairs, where each wicket costs runs.
 * Undefined if the side hasn't batted yet.
 */
export function sideTotal({ innings, game_type }: CricketScorecard, teamId: Figure) {
  const inningsOfSide = innings.find(({ team_batting_id }) => String(team_batting_id) === String(teamId));
  if (!inningsOfSide) return undefined;

  const { runs, wickets, overs } = inningsOfSide;
  const pairsScore = Number(runs) + PAIRS_STARTING_SCORE - PAIRS_RUNS_PER_WICKET * Number(wickets);
  return { text: `${runs} - ${wickets} (${overs})`, net: game_type === 'Pairs' ? pairsScore : undefined };
}

const PAIRS_STARTING_SCORE = 200;
const PAIRS_RUNS_PER_WICKET = 5;
