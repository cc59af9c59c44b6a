/*
 * Checks that results and match events survive corrections and edits by two people. The club's own
 * score is the home score in a home match and the away score in an away match, so several cases
 * turn a match and expect each side to keep what it scored. The merges take three states in a
 * fixed order: what is stored now, what the person saw before editing, and what they send.
 */
import { expect, it } from 'vitest';
import { mergeResult, mergeStatistics, outcomeOf, parseCricketScore, withHomeOrAway } from './scores';
import type { MatchStatistic } from './wire/events';

it.each([
  ['Home', 'Away'],
  ['Away', 'Home'],
  ['Away', 'Unknown'],
  ['Unknown', 'Home'],
] as const)('keeps the winner when a match that was entered as %s is corrected to %s', (before, after) => {
  const match = { homeScore: '3', awayScore: '2', homeFixture: before };
  expect(outcomeOf({ ...match, ...withHomeOrAway(match, after) })).toBe(outcomeOf(match));
});

it('keeps the runs and a winner by a special rule when a match is corrected to away', () => {
  // By runs alone, 120 against 140 is no win, so the expected “won” has to come from the override.
  const override = { result: 'win' as const, sentence: 'Won by 3 runs (DLS)' };
  const [ours, theirs] = [{ runs: 120 }, { runs: 140 }];
  const match = {
    homeScore: JSON.stringify({ ...ours, override }),
    awayScore: JSON.stringify(theirs),
    homeFixture: 'Home' as const,
  };
  const turned = { ...match, ...withHomeOrAway(match, 'Away') };
  expect(outcomeOf(turned)).toBe('won');
  // The runs change places, but the override stays in the home score.
  expect([turned.homeScore, turned.awayScore].map(parseCricketScore)).toEqual([
    { ...theirs, override },
    ours,
  ]);
  // The scores are compared as JSON text, so turning back has to restore the order of the keys,
  // too.
  expect({ ...turned, ...withHomeOrAway(turned, 'Home') }).toEqual(match);
});

it.each([
  // The score that a person saw, a colleague's change to it, the person's own change, and both changes together.
  ['a goal of the other side', ['1', '0'], ['1', '1'], ['2', '0'], ['2', '1']],
  [
    'the second innings',
    [{ runs: 150 }, { runs: 40 }],
    [{ runs: 150 }, { runs: 98 }],
    [{ runs: 151 }, { runs: 40 }],
    [{ runs: 151 }, { runs: 98 }],
  ],
] as const)('keeps %s that a colleague has entered since', (_, before, now, mine, joined) => {
  // Takes our score first, then theirs, and turns the match only after building it as a home
  // match.
  const match = (scores: readonly (string | object)[], side: 'Home' | 'Away' = 'Home') => {
    const [homeScore = '', awayScore = ''] = scores.map((one) =>
      typeof one === 'string' ? one : JSON.stringify(one),
    );
    const atHome = { homeScore, awayScore, homeFixture: 'Home' as const };
    return { ...atHome, ...withHomeOrAway(atHome, side) };
  };
  // In the first row, the colleague makes 1:1 out of 1:0 and the person makes 2:0, so each changed
  // a different side and 2:1 is expected.
  expect(mergeResult(match(now), match(before), match(mine))).toEqual(match(joined));
  // One of the two people has also swapped home and away.
  expect(mergeResult(match(now, 'Away'), match(before), match(mine))).toEqual(match(joined, 'Away'));
  expect(mergeResult(match(now), match(before), match(mine, 'Away'))).toEqual(match(joined, 'Away'));
});

it.each([
  ['1', '0', '0', '0'],
  ['0', '3', '3', '0'],
])('keeps the second of two complete results: %s:%s, then %s:%s', (...scores) => {
  const [none, theirs, mine] = [['', ''], scores.slice(0, 2), scores.slice(2)].map(
    ([homeScore = '', awayScore = '']) => ({ homeScore, awayScore, homeFixture: 'Home' as const }),
  );
  // Both people filled in an empty result, so the last argument wins as a whole: 0:3 and then 3:0
  // must not become 3:3.
  expect(mergeResult(theirs!, none!, mine!)).toEqual(mine);
  // The first result arrives late.
  expect(mergeResult(mine!, none!, theirs!)).toEqual(theirs);
});

it('keeps the result of an away match that was abandoned before both sides had batted', () => {
  const override = { result: 'draw' as const, sentence: 'Abandoned' };
  const homeScore = JSON.stringify({ override });
  const match = { homeScore, awayScore: JSON.stringify({ runs: 61 }), homeFixture: 'Away' as const };
  const corrected = { ...match, awayScore: JSON.stringify({ runs: 62 }) };
  expect(mergeResult(match, match, corrected)).toEqual(corrected);
  expect(outcomeOf({ ...match, ...withHomeOrAway(match, 'Home') })).toBe('drawn');
});

it.each([
  ['the score, and somebody else corrects it to away', [null, null, 'Away'], [3, 1, 'Home'], [1, 3, 'Away']],
  ['only home to away, and somebody else the score', [3, 1, 'Home'], [null, null, 'Away'], [1, 3, 'Away']],
  ['both, and somebody else has entered another score', [0, 0, 'Home'], [1, 3, 'Away'], [1, 3, 'Away']],
  ['nothing', [2, 2, 'Away'], [null, null, 'Home'], [2, 2, 'Away']],
] as const)('keeps what each side scored when one person changes %s', (_, now, mine, joined) => {
  const match = ([homeScore, awayScore, homeFixture]: typeof now | typeof mine | typeof joined) => ({
    homeScore,
    awayScore,
    homeFixture,
  });
  // The person saw an empty home match. In the first row they enter 3:1 while it becomes an away
  // match, so our 3 has to move to the away score.
  expect(mergeResult(match(now), match([null, null, 'Home']), match(mine))).toEqual(match(joined));
});

it('counts a goal once if two people enter it', () => {
  const goal = { keyName: 'goal', title: 'Goal', icon: '' };
  const sami: MatchStatistic = { event: goal, time: 12, userAccountId: 7 };
  const told = { ...sami, description: 'From the halfway line' };
  const unclear: MatchStatistic = { event: goal, time: '', userAccountId: 7 };
  expect(mergeStatistics([sami], [], [sami])).toEqual([sami]);
  expect(mergeStatistics([sami], [], [told])).toEqual([told]);
  // An entry without a description must not erase the stored one, and a goal in minute 13 is a
  // separate goal.
  expect(mergeStatistics([told], [], [sami, { ...sami, time: 13 }])).toEqual([told, { ...sami, time: 13 }]);
  // Without a time, nothing shows that two entries mean the same goal, so both stay.
  expect(mergeStatistics([unclear], [], [unclear])).toHaveLength(2);
  // Somebody who has seen the first goal means another one.
  expect(mergeStatistics([sami], [sami], [sami, sami])).toHaveLength(2);
});
