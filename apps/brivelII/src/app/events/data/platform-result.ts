import { outcomeOf, parseCricketScore } from '@common/scores';
import type { CricketScore, EventFixture, ResultOverride } from '@common/wire/events';
import type { CricketScorecard, Figure } from '@common/wire/scorecards';
import type { FullTimeFixtureDetail } from './full-time-page';
import { lettersAndDigits } from './platform-changes';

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
  platformMatch: CricketScorecard | FullTimeFixtureDetail,
): Partial<Result> {
  const { homeScore, awayScore, text } =
    'innings' in platformMatch ? cricketResult(platformMatch, event) : footballResult(platformMatch);
  const notes = notesWithMatchState(event.notes ?? '', text);
  const platformResult: Partial<Result> =
    homeScore && awayScore ? { homeScore, awayScore, notes } : { notes };
  const knownResult: Result = {
    homeScore: event.homeScore,
    awayScore: event.awayScore,
    notes: event.notes ?? '',
  };
  const changedFields = Object.entries(platformResult).filter(
    ([field, value]) => toComparableText(value) !== toComparableText(knownResult[field as keyof Result]),
  );
  return Object.fromEntries(changedFields);
}

/** Puts the state of the match at the beginning of the notes, in place of an earlier one. */
function notesWithMatchState(notes: string, platformText: string): string {
  const notesWithoutState = notes.replace(matchStatePattern, '');
  const state = /In Progress|Conceded/i.exec(platformText)?.[0].toLowerCase();
  if (!state) return notesWithoutState;
  return `<p>${state === 'conceded' ? 'Conceded' : 'In Progress'}</p>${notesWithoutState}`;
}

const toComparableText = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value));

function footballResult({ homeScore = '', awayScore = '', scoreText = '' }: FullTimeFixtureDetail) {
  const goalsIn = (text: string) => /^\s*(\d+)\s*$/.exec(text)?.[1] ?? '';
  return { homeScore: goalsIn(homeScore), awayScore: goalsIn(awayScore), text: scoreText };
}

function cricketResult(card: CricketScorecard, event: EventFixture) {
  const { result_description: text } = card;
  if (!card.innings.length) return { homeScore: '', awayScore: '', text };

  const homeInnings = cricketScoreOf(card.home_team_id, card);
  const homeScore = JSON.stringify(homeInnings);
  const awayScore = JSON.stringify(cricketScoreOf(card.away_team_id, card));
  const knownOverride = parseCricketScore(event.homeScore)?.override;
  const isCorrectedByPerson = !!knownOverride && !knownOverride.byPlatform;
  const override = isCorrectedByPerson
    ? knownOverride
    : overrideByPlatform(card, { homeScore, awayScore, homeFixture: event.homeFixture });
  if (!override) return { homeScore, awayScore, text };
  return { homeScore: JSON.stringify({ ...homeInnings, override }), awayScore, text };
}

function cricketScoreOf(teamId: Figure, { innings }: CricketScorecard): CricketScore {
  const inningsOfTeam = innings.filter(({ team_batting_id }) => String(team_batting_id) === String(teamId));
  const lastInnings = inningsOfTeam.at(-1);
  if (!lastInnings) return {};

  const runs = inningsOfTeam.reduce((sum, oneInnings) => sum + Number(oneInnings.runs), 0);
  return { runs, wickets: Number(lastInnings.wickets), overs: lastInnings.overs };
}

/** The result in the platform's words, if the scores alone would give another one, for example after rain. */
function overrideByPlatform(
  card: CricketScorecard,
  match: Pick<EventFixture, 'homeScore' | 'awayScore' | 'homeFixture'>,
): ResultOverride | undefined {
  const description = card.result_description.trim();
  const outcomeByScores = outcomeOf(match);
  const winner = winningSide(card);
  if (winner) {
    const clubSide = match.homeFixture === 'Away' ? 'away' : 'home';
    const hasClubWon = winner === clubSide;
    const isSameOutcome = outcomeByScores === (hasClubWon ? 'won' : 'lost');
    return isSameOutcome ? undefined : winOrLossOverride(hasClubWon, description);
  }

  if (outcomeByScores === 'drawn') return undefined;
  if (/\btied?\b/i.test(description)) return createOverride('tie', description);

  const isDraw = /\b(drawn?|abandoned|cancell?ed|no result)\b/i.test(description);
  return isDraw ? createOverride('draw', description) : undefined;
}

function winOrLossOverride(hasClubWon: boolean, description: string): ResultOverride {
  const result = hasClubWon ? 'win' : 'lose';
  const margin = /\bwon (by .*)/i.exec(description)?.[1];
  if (!margin) return createOverride(result, '');
  return createOverride(result, `${hasClubWon ? 'Won' : 'Lost'} ${margin}`);
}

const createOverride = (result: ResultOverride['result'], text: string): ResultOverride => ({
  result,
  sentence: text.slice(0, MAX_RESULT_TEXT_LENGTH),
  byPlatform: true,
});

/**
 * Reads the winner from a text such as "Oxley CC - Won by 5 runs". If both sides belong to one club, it also contains
 * the name of the team.
 */
function winningSide(card: CricketScorecard): 'home' | 'away' | undefined {
  const textBeforeWon = /^(.*?)\bwon\b/i.exec(card.result_description)?.[1] ?? '';
  const winner = lettersAndDigits(textBeforeWon);
  if (!winner) return undefined;

  const isWinner = (club: string, team: string) =>
    lettersAndDigits(club) === winner || lettersAndDigits(club + team) === winner;
  const isHomeNamed = isWinner(card.home_club_name, card.home_team_name);
  const isAwayNamed = isWinner(card.away_club_name, card.away_team_name);
  if (isHomeNamed === isAwayNamed) return undefined;
  return isHomeNamed ? 'home' : 'away';
}
