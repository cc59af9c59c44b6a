import type { CricketScore, FixtureScore } from './wire/events';

/** What one side scored, as people read it: "2", and in cricket "145/6". Empty while there is no score. */
export function scoreText(score: FixtureScore | undefined): string {
  if (score === null || score === undefined || score === '') return '';
  if (typeof score === 'number') return String(score);
  const cricket = typeof score === 'string' ? parse(score) : score;
  if (typeof cricket === 'string') return cricket;
  const { runs, wickets } = cricket;
  return Number(runs) > 0 ? `${runs}/${wickets ?? 0}` : '';
}

function parse(score: string): string | CricketScore {
  if (!score.startsWith('{')) return score;
  try {
    return JSON.parse(score) as CricketScore;
  } catch {
    return '';
  }
}
