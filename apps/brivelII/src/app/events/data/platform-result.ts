import { outcomeOf, parseCricketScore } from '@common/scores';
import type { CricketScore, EventFixture, ResultOverride } from '@common/wire/events';
import type { CricketScorecard, Figure } from '@common/wire/scorecards';
import type { FullTimeFixtureDetail } from './full-time-page';

type Result = Pick<EventFixture, 'homeScore' | 'awayScore' | 'notes'>;

/** The state of a match that its score doesn't show. It is stored at the beginning of the notes. */
const matchStatePattern = /^<p>(In Progress|Conceded)<\/p>/;

/** The maximum length of the text that explains a result. */
export const MAX_RESULT_TEXT_LENGTH = 30;

/** The platform's own words if a match was postponed, cancelled or abandoned. */
export const cancellationText = (text = ''): string | undefined =>
  /postponed|cancell?ed|abandoned/i.test(text) ? text.trim() : undefined;

/** What has changed in the result on the platform. Empty if the event is up to date. */
export function changedResultFields(
  event: EventFixture,
  fetched: CricketScorecard | FullTimeFixtureDetail,
): Partial<Result> {
  const { homeScore, awayScore, text } =
    'innings' in fetched ? cricketResult(fetched, event) : footballResult(fetched);
  const found = /In Progress|Conceded/i.exec(text)?.[0].toLowerCase();
  const mark = found && `<p>${found === 'conceded' ? 'Conceded' : 'In Progress'}</p>`;
  const notes = (mark ?? '') + (event.notes ?? '').replace(matchStatePattern, '');
  const result: Partial<Result> = { ...(homeScore && awayScore && { homeScore, awayScore }), notes };
  const known = { homeScore: event.homeScore, awayScore: event.awayScore, notes: event.notes ?? '' };
  const isNew = (name: keyof Result) => toComparableText(result[name]) !== toComparableText(known[name]);
  return Object.fromEntries(Object.entries(result).filter(([name]) => isNew(name as keyof Result)));
}

const toComparableText = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value));

function footballResult({ homeScore = '', awayScore = '', scoreText = '' }: FullTimeFixtureDetail) {
  const goals = (text: string) => /^\s*(\d+)\s*$/.exec(text)?.[1] ?? '';
  return { homeScore: goals(homeScore), awayScore: goals(awayScore), text: scoreText };
}

function cricketResult(card: CricketScorecard, { homeScore: known, homeFixture }: EventFixture) {
  const { home_team_id, away_team_id, innings, result_description: text } = card;
  if (!innings.length) return { homeScore: '', awayScore: '', text };

  const [home = {}, away = {}] = [home_team_id, away_team_id].map((id): CricketScore => {
    const own = innings.filter(({ team_batting_id }) => String(team_batting_id) === String(id));
    const last = own.at(-1);
    const runs = own.reduce((sum, turn) => sum + Number(turn.runs), 0);
    return last ? { runs, wickets: Number(last.wickets), overs: last.overs satisfies Figure } : {};
  });
  const [homeScore, awayScore] = [JSON.stringify(home), JSON.stringify(away)];
  const before = parseCricketScore(known)?.override;
  // If a person has corrected the result, that correction is kept.
  const override =
    before && !before.byPlatform ? before : overrideByPlatform(card, { homeScore, awayScore, homeFixture });
  return { homeScore: override ? JSON.stringify({ ...home, override }) : homeScore, awayScore, text };
}

/** The result in the platform's words, if the scores alone would give another one, for example after rain. */
function overrideByPlatform(
  card: CricketScorecard,
  match: Pick<EventFixture, 'homeScore' | 'awayScore' | 'homeFixture'>,
): ResultOverride | undefined {
  const text = card.result_description.trim();
  const isOurs = winningSide(card) === (match.homeFixture === 'Away' ? 'away' : 'home');
  const byFigures = outcomeOf(match);
  const say = (result: ResultOverride['result'], words: string): ResultOverride => ({
    result,
    sentence: words.slice(0, MAX_RESULT_TEXT_LENGTH),
    byPlatform: true,
  });
  if (winningSide(card)) {
    if (byFigures === (isOurs ? 'won' : 'lost')) return undefined;
    const how = /\bwon (by .*)/i.exec(text)?.[1];
    const word = isOurs ? 'Won' : 'Lost';
    return say(isOurs ? 'win' : 'lose', how ? `${word} ${how}` : '');
  }
  if (byFigures === 'drawn') return undefined;
  if (/\btied?\b/i.test(text)) return say('tie', text);
  return /\b(drawn?|abandoned|cancell?ed|no result)\b/i.test(text) ? say('draw', text) : undefined;
}

/**
 * Reads the winner from a text such as "Oxley CC - Won by 5 runs". If both sides belong to one club, it also contains
 * the name of the team.
 */
function winningSide({
  home_club_name,
  home_team_name,
  away_club_name,
  away_team_name,
  result_description,
}: CricketScorecard): 'home' | 'away' | undefined {
  const plain = (text: string) => text.toLowerCase().replace(/[^\p{L}\d]/gu, '');
  const winner = plain(/^(.*?)\bwon\b/i.exec(result_description)?.[1] ?? '');
  if (!winner) return undefined;

  const isIt = (club: string, team: string) => [club, club + team].some((name) => plain(name) === winner);
  const sides = [isIt(home_club_name, home_team_name), isIt(away_club_name, away_team_name)];
  if (sides[0] === sides[1]) return undefined;
  return sides[0] ? 'home' : 'away';
}
