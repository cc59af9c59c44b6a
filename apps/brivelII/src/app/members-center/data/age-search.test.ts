/*
 * Filters six people whose birthdays are counted back from today, so the expected ages hold
 * whenever the tests run.
 */
import { DateTime } from 'luxon';
import { expect, it } from 'vitest';
import { filterByAge } from './age-search';

const born = (years: number) => ({
  years,
  dob: DateTime.now().minus({ years, days: 3 }).toFormat('d/M/yyyy'),
});
const people = [7, 8, 11, 12, 18, 40].map(born);
const dayOf = (text: string) => {
  const day = DateTime.fromFormat(text, 'd/MM/yyyy');
  return day.isValid ? day.toMillis() : 0;
};
/**
 * A year ago, the person of 12 was 11, so "<11" leaves them out but keeps the one who is 11 now.
 */
const lastYear = DateTime.now().minus({ years: 1 }).toFormat('d/MM/yyyy');

it.each([
  ['', [7, 8, 11, 12, 18, 40]],
  ['12', [12]],
  ['>8 <12', [8, 11]],
  ['<12', [7, 8, 11]],
  ['>18', [18, 40]],
  [`<11 @${lastYear}`, [7, 8, 11]],
  ['Haddad', []],
])('filters by "%s"', (search, expected) => {
  expect(filterByAge(people, search, dayOf).map(({ years }) => years)).toEqual(expected);
});
