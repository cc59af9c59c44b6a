/*
 * Checks the tables, names and counts that come out of a list of check-ins. `row` and `match`
 * build the input, and `dates` formats with real Luxon in one fixed zone, so the expected texts
 * don't depend on the machine's zone. The table cases compare whole rows, which makes the order
 * and number of the cells part of the check.
 */
import type { CheckInReportRow, VenueEvent } from '@common/wire/check-in';
import { DateTime } from 'luxon';
import { expect, it } from 'vitest';
import { createReportName, createTrackTraceTable, findUniquePeople } from './check-in-report';

const zone = 'Europe/London';
const at = (text: string) => DateTime.fromISO(text, { zone }).toMillis();
const fromMillis = (time: number) => DateTime.fromMillis(time, { zone });
const dates = {
  fromMillis,
  toFormat: (time: number, format: string) => fromMillis(time).toFormat(format),
  toISO: (time: number) => fromMillis(time).toISO() ?? '',
};
const texts = { noEvent: 'No event', noTime: 'N/A', noLocation: 'No Location' };

/**
 * With these defaults a row has no event, because its `eventFixtureId` is 0. An id other than 0
 * without an `eventFixture` stands for a deleted event, and that row has to end after the check-in
 * time.
 */
const row = (fields: Partial<CheckInReportRow>): CheckInReportRow => ({
  userAccountId: 0,
  name: 'Ann Lee',
  email: 'ann@club.example',
  number: '1',
  mobileNumber: '+44 1',
  checkInTime: at('2021-05-01T10:05'),
  eventFixtureId: 0,
  venueName: '',
  selfCheckIn: true,
  managerCheckIn: false,
  checkInType: 'WEB',
  ...fields,
});
/**
 * The match time is midnight in `zone`, so the start time must come out as "N/A" rather than
 * "0:00". As a "Fixture" with a team, the event is named "Firsts vs Oxley".
 */
const match = {
  eventFixtureId: 7,
  eventType: 'Fixture',
  title: 'vs Oxley',
  startDate: at('2021-05-01'),
  matchTime: at('2021-05-01T00:00'),
  matchLocation: 'Pitch 2',
  locationAddress: { venueName: 'Park' },
  contactLabels: [{ name: 'Firsts' }],
} as unknown as VenueEvent;
const time = '2021-05-01T10:05:00.000+01:00';

it.each([
  [
    'one venue',
    { club: 'sm', venueName: 'Park' },
    row({ eventFixtureId: 7, eventFixture: match }),
    [
      'sm',
      'Park',
      'Ann Lee',
      '+44 1',
      'ann@club.example',
      time,
      'Fixture',
      'Firsts vs Oxley',
      '1 May 21',
      'N/A',
      'Pitch 2',
    ],
  ],
  [
    'all venues, without an event',
    { club: 'sm', venueName: undefined },
    row({}),
    ['sm', 'Ann Lee', '+44 1', 'ann@club.example', time, '', 'No event', '', '', 'No Location', ''],
  ],
  [
    'the hockey body, which gets no way to reach anybody',
    { club: 'sm', venueName: undefined, kind: 'forEH' as const },
    row({ venueName: 'Gate' }),
    ['sm', 'Ann Lee', time, '', 'No event', '', '', 'Gate', ''],
  ],
  [
    'an event that is gone',
    { club: 'sm', venueName: 'Park' },
    row({ eventFixtureId: 9 }),
    ['sm', 'Park', 'Ann Lee', '+44 1', 'ann@club.example', time],
  ],
])('writes a row for %s', (_, of, checkIn, expected) => {
  expect(createTrackTraceTable([checkIn], of, dates, texts).rows).toEqual([expected]);
});

// Rows one and three have the same name, number and email, so they count once, while Tom differs
// by name alone. Account 4 counts once although its name changes. That makes two visitors and one
// member.
it('counts each person in a family that shares a phone, but each member only once', () => {
  const { everyone, members, visitors } = findUniquePeople([
    row({}),
    row({ name: 'Tom Lee' }),
    row({}),
    row({ userAccountId: 4 }),
    row({ userAccountId: 4, name: 'Ann' }),
  ]);
  expect([everyone.length, members.length, visitors.length]).toEqual([3, 1, 2]);
});

it('names a file after the venue and the period', () => {
  expect(createReportName('trackTrace', 'Main Pitch', '1 May 21', '31 May 21')).toBe(
    'trackTrace-Main_Pitch-1_May_21-31_May_21',
  );
});
