import { expect, it } from 'vitest';
import { typedNumber } from './plan-prices';

it.each([
  ['1,200', 1200],
  ['1.200', 1200],
  ['1,200.50', 1200.5],
  ['1.200,50', 1200.5],
  ['1,234,567', 1_234_567],
  ['12,50', 12.5],
  ['12.5', 12.5],
  ['0.250', 0.25],
  ['', NaN],
  ['12.50.3', NaN],
])('reads “%s” as people write it in either language', (typed, amount) => {
  expect(typedNumber(typed)).toBe(amount);
});
