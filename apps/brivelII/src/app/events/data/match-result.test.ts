import type { EventFixture, MatchStatistic } from '@common/wire/events';
import { expect, test } from 'vitest';
import { rebased } from './event-edits';
import { noEdits, resultChange, withChange, withResult } from './match-result';

const goal = (time: number, userAccountId: number) => ({ time, userAccountId }) as MatchStatistic;
const match = (statistics: MatchStatistic[], score = ['1', '0']) =>
  ({ homeScore: score[0], awayScore: score[1], homeFixture: 'Home', statistics }) as EventFixture;

test('two people note what happened at the same time, and nothing is lost', () => {
  const mine = { ...noEdits, fields: { homeScore: '2' }, added: [goal(70, 2)], removed: [goal(12, 1)] };
  // Meanwhile somebody else noted a goal against the club, and who was carded.
  const now = match([goal(12, 1), goal(12, 1), goal(44, 3)], ['1', '1']);
  const { homeScore, awayScore, statistics } = withResult(now, mine);
  expect([homeScore, awayScore]).toEqual(['2', '1']);
  expect(statistics).toEqual([goal(12, 1), goal(44, 3), goal(70, 2)]);
});

test('a score that is being corrected in the whole event leaves the other side to who writes that', () => {
  const [seen, now] = [match([], ['1', '0']), match([], ['1', '1'])];
  expect(rebased({ homeScore: '2' }, seen, now)).toEqual({ homeScore: '2' });
});

test('a score stays with its side, wherever somebody else says meanwhile that the match was', () => {
  const seen = match([], ['0', '0']);
  const now = { ...seen, homeFixture: 'Away' } as EventFixture;
  const fields = { homeScore: '3', awayScore: '1' };
  const turned = { homeScore: '1', awayScore: '3' };
  // In the form for the result, in that of the whole event, and on a device that waits for a network.
  expect(withResult(now, { ...noEdits, fields }, seen)).toMatchObject({ ...turned, homeFixture: 'Away' });
  expect(rebased(fields, seen, now)).toEqual(turned);
  const change = resultChange(seen, { ...seen, ...fields });
  expect(withChange(now, change)).toMatchObject({ ...turned, homeFixture: 'Away' });
  // The server has it by now.
  expect(withChange({ ...now, ...turned }, change)).toMatchObject(turned);
});
