import { expect, it } from 'vitest';
import { byMinute } from './fixture-form';

it('puts what happened in the order of the match, and what has no time at its end', () => {
  const times = [77, '', 12, '', 40] as const;
  expect(byMinute(times.map((time) => ({ time }))).map(({ time }) => time)).toEqual([12, 40, 77, '', '']);
});
