/*
 * Checks sortByMinute with two empty times, whose equal Infinity values would otherwise subtract
 * to NaN.
 */
import { expect, it } from 'vitest';
import { sortByMinute } from './fixture-form';

it('sorts the events of a match by time, with those without a time at the end', () => {
  const times = [77, '', 12, '', 40] as const;
  expect(sortByMinute(times.map((time) => ({ time }))).map(({ time }) => time)).toEqual([12, 40, 77, '', '']);
});
