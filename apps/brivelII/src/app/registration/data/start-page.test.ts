/*
 * Checks the text of the junior cut-off date, with a stored date in the first table and with a
 * fixed current day in the second, so that no result depends on the real clock.
 */
import { FOOTBALL, HOCKEY } from '@common/sports';
import type { ClubRecord } from '@common/wire/session';
import { DateTime } from 'luxon';
import { expect, it } from 'vitest';
import { juniorAgeCutOff } from './start-page';

/**
 * Month 8 is September, because JavaScript counts months from zero.
 */
const date = new Date(2025, 8, 1, 12).getTime();
const format = (time: number, pattern: string) => DateTime.fromMillis(time).toFormat(pattern);

it.each([
  [FOOTBALL, date, true, '01/09/2025'],
  [FOOTBALL, date, false, undefined],
  [FOOTBALL, -1, true, undefined],
  [HOCKEY, date, false, '1 Sep 25'],
])('returns the right date for sport %i and setting %i', (sportCodeId, juniorCutOffDate, usual, expected) => {
  const club = { sportCodeId, countryCode: 'GB', registrationSettings: { juniorCutOffDate } };
  expect(juniorAgeCutOff(club as unknown as ClubRecord, usual, format)).toBe(expected);
});

// No date is stored here, so the year comes from the day: 31 July 2026 still gives 2025, 1 August
// gives 2026.
it.each([
  ['2024-12-24', '1/08/2024'],
  ['2026-07-31', '1/08/2025'],
  ['2026-08-01', '1/08/2026'],
])('calculates the age of hockey players on %s from the start of their season', (today, expected) => {
  const club = { sportCodeId: HOCKEY, countryCode: 'gb' } as ClubRecord;
  expect(juniorAgeCutOff(club, true, format, new Date(`${today}T12:00`))).toBe(expected);
});
