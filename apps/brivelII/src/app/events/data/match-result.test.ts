import type { EventFixture, MatchStatistic } from '@common/wire/events';
import { expect, test } from 'vitest';
import { editsForNewerVersion } from './event-edits';
import { applyResultChange, applyResultEdits, noResultEdits, resultChange } from './match-result';

const goal = (time: number, userAccountId: number) => ({ time, userAccountId }) as MatchStatistic;
const match = (statistics: MatchStatistic[], score = ['1', '0']) =>
  ({ homeScore: score[0], awayScore: score[1], homeFixture: 'Home', statistics }) as EventFixture;

test('keeps everything when two people record a match at the same time', () => {
  const mine = { ...noResultEdits, fields: { homeScore: '2' }, added: [goal(70, 2)], removed: [goal(12, 1)] };
  // In the meantime, somebody else has recorded an opponent's goal and another entry.
  const now = match([goal(12, 1), goal(12, 1), goal(44, 3)], ['1', '1']);
  const { homeScore, awayScore, statistics } = applyResultEdits(now, mine);
  expect([homeScore, awayScore]).toEqual(['2', '1']);
  expect(statistics).toEqual([goal(12, 1), goal(44, 3), goal(70, 2)]);
});

test('changes only one side’s score when somebody corrects it in the event’s form', () => {
  const [seen, now] = [match([], ['1', '0']), match([], ['1', '1'])];
  expect(editsForNewerVersion({ homeScore: '2' }, seen, now)).toEqual({ homeScore: '2' });
});

test('keeps each score with its team when somebody else changes who played at home', () => {
  const seen = match([], ['0', '0']);
  const now = { ...seen, homeFixture: 'Away' } as EventFixture;
  const fields = { homeScore: '3', awayScore: '1' };
  const turned = { homeScore: '1', awayScore: '3' };
  // If home and away are swapped, each team keeps its score. This holds for the form of the result, for the event's
  // form, and for changes that wait for a network.
  expect(applyResultEdits(now, { ...noResultEdits, fields }, seen)).toMatchObject({
    ...turned,
    homeFixture: 'Away',
  });
  expect(editsForNewerVersion(fields, seen, now)).toEqual(turned);
  const change = resultChange(seen, { ...seen, ...fields });
  expect(applyResultChange(now, change)).toMatchObject({ ...turned, homeFixture: 'Away' });
  // The change is applied only once, even if the server already has it.
  expect(applyResultChange({ ...now, ...turned }, change)).toMatchObject(turned);
});
