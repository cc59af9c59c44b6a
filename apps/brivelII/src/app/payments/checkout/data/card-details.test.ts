/*
 * Tests the helpers for card numbers and expiry dates with tables of input and expected output.
 * Checks that depend on today's date get a fixed one.
 */
import { expect, it } from 'vitest';
import {
  findInvalidCardFields,
  formatCardNumber,
  formatTypedExpiry,
  hasExpired,
  parseExpiry,
} from './card-details';

it.each([
  ['4242424242424242', '4242 4242 4242 4242'],
  ['4242-4', '4242 4'],
  ['3782 822463 10005', '3782 8224 6310 005'],
])('writes a card number in groups: %s', (typed, shown) => expect(formatCardNumber(typed)).toBe(shown));

// Each step is the whole text of the field after a change. In the last row, "04" follows "04/", so
// the slash counts as deleted and isn't added again.
it.each([
  [['0', '04', '04/2', '04/29'], '04/29'],
  [['4', '04/2', '04/29'], '04/29'],
  [['1', '1/', '01/3', '01/30'], '01/30'],
  [['1', '12', '12/3', '12/30'], '12/30'],
  [['04/2029'], '04/29'],
  [['04', '04/', '04', '0'], '0'],
])('formats a date while it is typed: %j', (steps, shown) => {
  let text = '';
  for (const step of steps) {
    text = formatTypedExpiry(step, text);
  }
  expect(text).toBe(shown);
});

// Month 11 is December, so "12/26" is still valid and "11/26" isn't. The order of the faults
// matters to `toEqual`.
it.each([
  ['4242424242424242', '12/26', '123', []],
  ['4242424242424241', '12/26', '123', ['number']],
  ['4242', '11/26', '12', ['cvc', 'number', 'expiry']],
  ['4242424242424242', '13/28', '1234', ['expiry']],
  ['4242424242424242', '', '1234', ['expiry']],
])('finds the mistakes in %s, %s, %s', (number, expiry, cvc, faults) => {
  const card = { number, ...parseExpiry(expiry), cvc };
  expect(findInvalidCardFields(card, new Date(2026, 11, 23))).toEqual(faults);
});

it.each([
  ['11/2026', true],
  ['12/2026', false],
  ['01/2030', false],
  ['', false],
])('knows whether a card valid until %s has expired', (expiry, isOver) =>
  expect(hasExpired(expiry, new Date(2026, 11, 31))).toBe(isOver),
);
