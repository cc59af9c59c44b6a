import type { CricketScore, EventFixture } from '@common/wire/events';
import type { CricketScorecard, Figure } from '@common/wire/scorecards';
import type { FullTimeFixtureDetail } from './full-time-page';

type Result = Pick<EventFixture, 'homeScore' | 'awayScore' | 'notes'>;

/** How a match stands where its score doesn't say it. Whoever asks the platform next reads it in the notes. */
const standing = /^<p>(In Progress|Conceded)<\/p>/;

/** What the event has to learn from the platform; empty when it knows all. */
export function newResult(
  event: EventFixture,
  fetched: CricketScorecard | FullTimeFixtureDetail,
): Partial<Result> {
  const { homeScore, awayScore, text } = 'innings' in fetched ? inCricket(fetched) : inFootball(fetched);
  const found = /In Progress|Conceded/i.exec(text)?.[0].toLowerCase();
  const mark = found && `<p>${found === 'conceded' ? 'Conceded' : 'In Progress'}</p>`;
  const notes = (mark ?? '') + (event.notes ?? '').replace(standing, '');
  const result: Partial<Result> = { ...(homeScore && awayScore && { homeScore, awayScore }), notes };
  const known = { homeScore: event.homeScore, awayScore: event.awayScore, notes: event.notes ?? '' };
  const isNew = (name: keyof Result) => asText(result[name]) !== asText(known[name]);
  return Object.fromEntries(Object.entries(result).filter(([name]) => isNew(name as keyof Result)));
}

const asText = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value));

function inFootball({ homeScore = '', awayScore = '', scoreText = '' }: FullTimeFixtureDetail) {
  const goals = (text: string) => /^\s*(\d+)\s*$/.exec(text)?.[1] ?? '';
  return { homeScore: goals(homeScore), awayScore: goals(awayScore), text: scoreText };
}

function inCricket({ home_team_id, away_team_id, innings, result_description }: CricketScorecard) {
  const sides = [home_team_id, away_team_id].map((id) => {
    const own = innings.filter(({ team_batting_id }) => String(team_batting_id) === String(id));
    const last = own.at(-1);
    const runs = own.reduce((sum, turn) => sum + Number(turn.runs), 0);
    const score: CricketScore = last
      ? { runs, wickets: Number(last.wickets), overs: last.overs satisfies Figure }
      : {};
    return JSON.stringify(score);
  });
  const [homeScore, awayScore] = innings.length ? sides : ['', ''];
  return { homeScore, awayScore, text: result_description };
}
