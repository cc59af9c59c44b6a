import { expect, it } from 'vitest';
import { hasShortYear, withWholeYear } from './birth-years.service';

it.each([
  ['3/4/07', '3/4/2007'],
  ['03/04/50', '03/04/1950'],
  ['1/1/49', '1/1/1949'],
  ['24/12/26', '24/12/1926'],
])('gives %s its century', (dob, whole) => {
  expect(withWholeYear(dob, new Date(2026, 11, 23))).toBe(whole);
});

it.each([
  ['3/4/07', true],
  ['3/4/2007', false],
  ['2007', false],
  [null, false],
])('finds %s', (dob, isWrong) => {
  expect(hasShortYear({ dob, address: {} as never })).toBe(isWrong);
});
