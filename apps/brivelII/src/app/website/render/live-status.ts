import type { EventFixture } from '@common/wire/events';

/** The status of a game as a short text. */
export interface GameStatus {
  text: string;
  /** True if the game is over. */
  isResult: boolean;
}

const toPlainText = (html: string): string =>
  new DOMParser().parseFromString(html, 'text/html').body.textContent.trim();

/** Removes the first occurrence of each text. */
const removeTexts = (line: string, texts: readonly string[]): string =>
  texts.reduce((remainingText, text) => remainingText.replace(text, () => ''), line).trim();

/** Extracts the status of a game from the notes of the league's platform, without texts such as "Match In Progress". */
export function processStatus(
  { notes }: Pick<EventFixture, 'notes'>,
  suffixes: readonly string[] = [],
): GameStatus {
  const lines = (notes ?? '').split('</p>').map(toPlainText);
  const findLine = (text: string) => lines.find((line) => line.includes(text));
  const resultLine = findLine('- Won');
  if (resultLine) {
    return { text: removeTexts(resultLine, [' CCC', ...suffixes, ' Cricket']), isResult: true };
  }

  const tossLine = findLine('won the toss');
  if (tossLine) {
    const uselessTexts = [' CCC', 'Match In Progress', 'Notes: Limited Overs, Standard'];
    return { text: removeTexts(tossLine, [...uselessTexts, ...suffixes, ' Cricket']), isResult: false };
  }

  const progressLine = findLine('Match In Progress');
  if (progressLine) {
    const uselessTexts = [' CCC', 'Notes: Limited Overs, Standard', 'Notes: Limited Overs, Pairs'];
    return { text: removeTexts(progressLine, [...uselessTexts, ...suffixes, ' Cricket']), isResult: false };
  }

  return { text: toPlainText(notes ?? ''), isResult: false };
}

export function hasStarted({ matchTime }: Pick<EventFixture, 'matchTime'>): boolean {
  const hasTime = matchTime > 0;
  return hasTime && matchTime < Date.now();
}
const notesContain = (text: string) => (game: Pick<EventFixture, 'notes'>) => !!game.notes?.includes(text);
export const isAbandoned = notesContain('Abandoned');
export const isCalledOff = notesContain('Cancelled');
export const hasResult = notesContain('- Won');

const MAX_GAMES_IN_ONE_GROUP = 10;

/** Groups the games by their start. Up to ten games stay in one group. */
export function groupByStart(games: readonly EventFixture[]): EventFixture[][] {
  if (games.length <= MAX_GAMES_IN_ONE_GROUP) return [[...games]];

  const groups = new Map<number, EventFixture[]>();
  for (const game of games) {
    const group = groups.get(game.matchTime) ?? [];
    groups.set(game.matchTime, [...group, game]);
  }
  return [...groups.values()];
}
