/*
 * Checks the exact sign for each pair, including that an empty second text gives 1 even against
 * another empty text.
 */
import { expect, it } from 'vitest';
import { cmpStringsWithNumbers } from './natural-order';

it.each([
  ['Team 2', 'Team 10', -1],
  ['u9', 'U10', -1],
  ['b', 'A', 1],
  ['2A', 'A', -1],
  ['Item 007', 'Item 7', -1],
  ['Team 2', 'team 2', 0],
  ['', '', 1],
])('compares "%s" and "%s"', (a, b, order) => {
  expect(cmpStringsWithNumbers(a, b)).toBe(order);
});
