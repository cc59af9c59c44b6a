import { expect, it } from 'vitest';
import { joinResult, joinStatistics, outcomeOf, playedAt } from './scores';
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

it.each([
  ['a score, and the other side by somebody else', [null, null, 'Away'], [3, 1, 'Home'], [1, 3, 'Away']],
  ['only the side, and the score by somebody else', [3, 1, 'Home'], [null, null, 'Away'], [1, 3, 'Away']],
  ['both, over a later score', [0, 0, 'Home'], [1, 3, 'Away'], [1, 3, 'Away']],
  ['nothing', [2, 2, 'Away'], [null, null, 'Home'], [2, 2, 'Away']],
] as const)('keeps what each side scored when one person changes %s', (_, now, mine, joined) => {
  const match = ([homeScore, awayScore, homeFixture]: typeof now | typeof mine | typeof joined) => ({
    homeScore,
    awayScore,
    homeFixture,
  });
  expect(joinResult(match(now), match([null, null, 'Home']), match(mine))).toEqual(match(joined));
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
