import { expect, it } from 'vitest';
import { joinStatistics, outcomeOf, playedAt } from './scores';
import type { MatchStatistic } from './wire/events';

it.each([
  ['Home', 'Away'],
  ['Away', 'Home'],
  ['Away', 'Unknown'],
  ['Unknown', 'Home'],
] as const)('knows who won a match that was entered as %s and is put right to %s', (before, after) => {
  const match = { homeScore: '3', awayScore: '2', homeFixture: before };
  expect(outcomeOf({ ...match, ...playedAt(match, after) })).toBe(outcomeOf(match));
});

it('counts a goal once that two people write down', () => {
  const goal = { keyName: 'goal', title: 'Goal', icon: '' };
  const sami: MatchStatistic = { event: goal, time: 12, userAccountId: 7 };
  const told = { ...sami, description: 'From the halfway line' };
  const unclear: MatchStatistic = { event: goal, time: '', userAccountId: 7 };
  expect(joinStatistics([sami], [], [sami])).toEqual([sami]);
  expect(joinStatistics([sami], [], [told])).toEqual([told]);
  expect(joinStatistics([told], [], [sami, { ...sami, time: 13 }])).toEqual([told, { ...sami, time: 13 }]);
  expect(joinStatistics([unclear], [], [unclear])).toHaveLength(2);
  // Who saw the first one means another.
  expect(joinStatistics([sami], [sami], [sami, sami])).toHaveLength(2);
});
