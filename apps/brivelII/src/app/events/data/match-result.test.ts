import type { EventFixture, MatchStatistic } from '@common/wire/events';
import { expect, test } from 'vitest';
import { noEdits, withResult } from './match-result';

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
