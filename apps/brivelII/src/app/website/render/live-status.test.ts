/*
 * Checks how notes are shortened to a status and when games are split into groups.
 */
import type { EventFixture } from '@common/wire/events';
import { expect, it } from 'vitest';
import { groupByStart, processStatus } from './live-status';

// Each row holds the notes, the expected text and whether the game is over. The first row also
// shows that a result takes precedence over the toss.
it.each([
  ['<p>Kent CCC won the toss</p><p>Kent CCC Lions Cricket - Won by 3 runs</p>', 'Kent - Won by 3 runs', true],
  ['<p>Match In Progress Kent CCC won the toss</p>', 'Kent won the toss', false],
  [
    '<p>Pitch 2</p><p>Notes: Limited Overs, Pairs Match In Progress: 40/2</p>',
    'Match In Progress: 40/2',
    false,
  ],
  ['<p>Bring <b>cake</b></p><p>&lt;%= 1 %&gt;</p>', 'Bring cake<%= 1 %>', false],
  [undefined, '', false],
])('describes the status of a game: %s', (notes, text, isResult) => {
  expect(processStatus({ notes }, [' Lions'])).toEqual({ text, isResult });
});

// Ten games stay together, while eleven games with three different starts form three groups.
it('groups many games by their start', () => {
  const games = (count: number) =>
    Array.from({ length: count }, (_, place) => ({ matchTime: place % 3 }) as EventFixture);
  expect([10, 11].map((count) => groupByStart(games(count)).length)).toEqual([1, 3]);
});
