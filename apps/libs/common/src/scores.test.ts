import { expect, it } from 'vitest';
import { outcomeOf, playedAt } from './scores';

it.each([
  ['Home', 'Away'],
  ['Away', 'Home'],
  ['Away', 'Unknown'],
  ['Unknown', 'Home'],
] as const)('knows who won a match that was entered as %s and is put right to %s', (before, after) => {
  const match = { homeScore: '3', awayScore: '2', homeFixture: before };
  expect(outcomeOf({ ...match, ...playedAt(match, after) }, 1)).toBe(outcomeOf(match, 1));
});
