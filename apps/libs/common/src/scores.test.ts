import { expect, it } from 'vitest';
import { mergeResult, mergeStatistics, outcomeOf, parseCricketScore, withHomeOrAway } from './scores';
import type { MatchStatistic } from './wire/events';

it.each([
  ['Home', 'Away'],
  ['Away', 'Home'],
  ['Away', 'Unknown'],
  ['Unknown', 'Home'],
] as const)('knows who won a match that was entered as %s and is put right to %s', (before, after) => {
  const match = { homeScore: '3', awayScore: '2', homeFixture: before };
  expect(outcomeOf({ ...match, ...withHomeOrAway(match, after) })).toBe(outcomeOf(match));
});

it('knows who won by another rule, and what each side made, when a match is put right to away', () => {
  const override = { result: 'win' as const, sentence: 'Won by 3 runs (DLS)' };
  const [ours, theirs] = [{ runs: 120 }, { runs: 140 }];
  const match = {
    homeScore: JSON.stringify({ ...ours, override }),
    awayScore: JSON.stringify(theirs),
    homeFixture: 'Home' as const,
  };
  const turned = { ...match, ...withHomeOrAway(match, 'Away') };
  expect(outcomeOf(turned)).toBe('won');
  expect([turned.homeScore, turned.awayScore].map(parseCricketScore)).toEqual([
    { ...theirs, override },
    ours,
  ]);
  expect({ ...turned, ...withHomeOrAway(turned, 'Home') }).toEqual(match);
});

it.each([
  // What was seen, what a colleague has made of it, what one person changes, and both.
  ['a goal of the other side', ['1', '0'], ['1', '1'], ['2', '0'], ['2', '1']],
  [
    'the second innings',
    [{ runs: 150 }, { runs: 40 }],
    [{ runs: 150 }, { runs: 98 }],
    [{ runs: 151 }, { runs: 40 }],
    [{ runs: 151 }, { runs: 98 }],
  ],
] as const)('keeps %s that a colleague has written since', (_, before, now, mine, joined) => {
  const match = (scores: readonly (string | object)[], side: 'Home' | 'Away' = 'Home') => {
    const [homeScore = '', awayScore = ''] = scores.map((one) =>
      typeof one === 'string' ? one : JSON.stringify(one),
    );
    const atHome = { homeScore, awayScore, homeFixture: 'Home' as const };
    return { ...atHome, ...withHomeOrAway(atHome, side) };
  };
  expect(mergeResult(match(now), match(before), match(mine))).toEqual(match(joined));
  // One of the two has turned home and away round besides.
  expect(mergeResult(match(now, 'Away'), match(before), match(mine))).toEqual(match(joined, 'Away'));
  expect(mergeResult(match(now), match(before), match(mine, 'Away'))).toEqual(match(joined, 'Away'));
});

it.each([
  ['1', '0', '0', '0'],
  ['0', '3', '3', '0'],
])('takes who writes down both sides at their word: %s:%s, then %s:%s', (...scores) => {
  const [none, theirs, mine] = [['', ''], scores.slice(0, 2), scores.slice(2)].map(
    ([homeScore = '', awayScore = '']) => ({ homeScore, awayScore, homeFixture: 'Home' as const }),
  );
  expect(mergeResult(theirs!, none!, mine!)).toEqual(mine);
  // It was said first, and comes late.
  expect(mergeResult(mine!, none!, theirs!)).toEqual(theirs);
});

it('keeps the result of an away match that was rained off before both sides had batted', () => {
  const override = { result: 'draw' as const, sentence: 'Abandoned' };
  const homeScore = JSON.stringify({ override });
  const match = { homeScore, awayScore: JSON.stringify({ runs: 61 }), homeFixture: 'Away' as const };
  const corrected = { ...match, awayScore: JSON.stringify({ runs: 62 }) };
  expect(mergeResult(match, match, corrected)).toEqual(corrected);
  expect(outcomeOf({ ...match, ...withHomeOrAway(match, 'Home') })).toBe('drawn');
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
  expect(mergeResult(match(now), match([null, null, 'Home']), match(mine))).toEqual(match(joined));
});

it('counts a goal once that two people write down', () => {
  const goal = { keyName: 'goal', title: 'Goal', icon: '' };
  const sami: MatchStatistic = { event: goal, time: 12, userAccountId: 7 };
  const told = { ...sami, description: 'From the halfway line' };
  const unclear: MatchStatistic = { event: goal, time: '', userAccountId: 7 };
  expect(mergeStatistics([sami], [], [sami])).toEqual([sami]);
  expect(mergeStatistics([sami], [], [told])).toEqual([told]);
  expect(mergeStatistics([told], [], [sami, { ...sami, time: 13 }])).toEqual([told, { ...sami, time: 13 }]);
  expect(mergeStatistics([unclear], [], [unclear])).toHaveLength(2);
  // Who saw the first one means another.
  expect(mergeStatistics([sami], [sami], [sami, sami])).toHaveLength(2);
});
