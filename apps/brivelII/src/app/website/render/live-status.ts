import type { EventFixture } from '@common/wire/events';

/** The status of a game as a short text. */
export interface GameStatus {
  text: string;
  /** True if the game is over. */
  isResult: boolean;
}

const toPlainText = (markup: string) =>
  new DOMParser().parseFromString(markup, 'text/html').body.textContent.trim();

/** Removes the first occurrence of each text. */
const removeTexts = (line: string, texts: readonly string[]) =>
  texts.reduce((rest, text) => rest.replace(text, () => ''), line).trim();

/** Extracts the status of a game from the notes of the league's platform, without texts such as "Match In Progress". */
export function processStatus(
  { notes }: Pick<EventFixture, 'notes'>,
  suffixes: readonly string[] = [],
): GameStatus {
  const pieces = (notes ?? '').split('</p>').map(toPlainText);
  const find = (text: string) => pieces.find((piece) => piece.includes(text));
  const [won, toss, progress] = [find('- Won'), find('won the toss'), find('Match In Progress')];
  if (won) return { text: removeTexts(won, [' CCC', ...suffixes, ' Cricket']), isResult: true };

  const common = ['Match In Progress', 'Notes: Limited Overs, Standard'];
  if (toss) return { text: removeTexts(toss, [' CCC', ...common, ...suffixes, ' Cricket']), isResult: false };
  if (!progress) return { text: toPlainText(notes ?? ''), isResult: false };

  const kinds = ['Notes: Limited Overs, Standard', 'Notes: Limited Overs, Pairs'];
  return { text: removeTexts(progress, [' CCC', ...kinds, ...suffixes, ' Cricket']), isResult: false };
}

export const hasStarted = ({ matchTime }: Pick<EventFixture, 'matchTime'>): boolean =>
  matchTime > 0 && matchTime < Date.now();
const notesContain = (text: string) => (game: Pick<EventFixture, 'notes'>) => !!game.notes?.includes(text);
export const isAbandoned = notesContain('Abandoned');
export const isCalledOff = notesContain('Cancelled');
export const hasResult = notesContain('- Won');

/** Groups the games by their start. Up to ten games stay in one group. */
export function groupByStart(fixtures: readonly EventFixture[]): EventFixture[][] {
  if (fixtures.length <= 10) return [[...fixtures]];
  const blocks = new Map<number, EventFixture[]>();
  for (const game of fixtures) {
    blocks.set(game.matchTime, [...(blocks.get(game.matchTime) ?? []), game]);
  }
  return [...blocks.values()];
}
