/*
 * Checks how birthdays are completed, recognised as too short, and parsed, with 23 December 2026
 * as the current day wherever the result depends on it.
 */
import { expect, it } from 'vitest';
import { hasTwoDigitBirthYear } from './birth-years.service';
import { expandBirthYear, parseBirthday } from './birthday';

it.each([
  ['3/4/07', '3/4/2007'],
  ['03/04/50', '03/04/1950'],
  ['1/1/49', '1/1/1949'],
  ['24/12/26', '24/12/1926'],
])('adds the right century to %s', (dob, whole) => {
  // "24/12/26" becomes 24 December 2026 at first. That is one day after this date, so 100 years
  // are subtracted.
  expect(expandBirthYear(dob, new Date(2026, 11, 23))).toBe(whole);
});

it.each([
  ['3/4/07', true],
  ['3/4/2007', false],
  ['2007', false],
  ['0/0/0', false],
  [null, false],
])('recognises whether the year in %s is too short', (dob, isWrong) => {
  expect(hasTwoDigitBirthYear({ dob })).toBe(isWrong);
});

it.each([
  ['12.5.98', '12/05/1998'],
  ['1998-05-12', '12/05/1998'],
  ['12/05/1998 00:00', '12/05/1998'],
  ['29 2 2012', '29/02/2012'],
  ['12-May-98', '12/05/1998'],
  ['1 de enero de 2012', '01/01/2012'],
  ['1 Tern 2012', undefined],
  ['31/02/2010', undefined],
  ['24/12/2026', undefined],
  ['5/1998', undefined],
  ['13', undefined],
])('reads the birthday %s', (text, dob) => {
  // "31/02/2010" fails because the date rolls over into March, and "1 Tern 2012" because "ter" is
  // no known month.
  expect(parseBirthday(text, false, new Date(2026, 11, 23))).toBe(dob);
});
