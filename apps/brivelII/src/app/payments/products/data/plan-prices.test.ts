/*
 * Checks that the page language decides whether a single separator before three digits marks
 * thousands or decimals.
 */
import { afterEach, expect, it } from 'vitest';
import { parseTypedNumber } from './plan-prices';

afterEach(() => document.documentElement.removeAttribute('lang'));

it.each([
  ['en', '1,200', 1200],
  ['es', '1.200', 1200],
  ['en', '1,200.50', 1200.5],
  ['es', '1,200.50', 1200.5],
  ['es', '1.200,50', 1200.5],
  ['en', '1,234,567', 1_234_567],
  ['en', '12,50', 12.5],
  ['es', '12.5', 12.5],
  ['en', '10.125', 10.125],
  ['en', '0,250', 0.25],
  ['en', '', NaN],
  ['en', '12.50.3', NaN],
])('reads a price in the usual formats: %s %s', (language, typed, amount) => {
  document.documentElement.lang = language;
  // The comparison uses Object.is, so the rows that expect NaN can match.
  expect(parseTypedNumber(typed)).toBe(amount);
});
