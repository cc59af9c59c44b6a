import type { ClubRecord } from '@common/wire/session';
import { DateTime } from 'luxon';
import { expect, it } from 'vitest';
import { cutOffDates } from './start-page';

const date = Date.UTC(2025, 8, 1, 12);
const format = (time: number, pattern: string) => DateTime.fromMillis(time).toFormat(pattern);

it.each([
  [{ sportCodeId: 1011, juniorCutOffDate: date }, true, '01/09/2025'],
  [{ sportCodeId: 1011, juniorCutOffDate: date }, false, undefined],
  [{ sportCodeId: 1011, juniorCutOffDate: -1 }, true, undefined],
  [{ sportCodeId: 1001, juniorCutOffDate: date }, false, '1 Sep 25'],
  [{ sportCodeId: 1001, juniorCutOffDate: undefined }, true, '1/08/2024'],
])('names the day of %o', ({ sportCodeId, juniorCutOffDate }, usual, expected) => {
  const club = { sportCodeId, countryCode: 'GB', registrationSettings: { juniorCutOffDate } };
  expect(cutOffDates(club as unknown as ClubRecord, usual, format)).toBe(expected);
});
