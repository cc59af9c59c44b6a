/*
 * Checks when events count as over or upcoming, and which ones are only for groups. The tests of
 * times pass their own clock as an argument, in hours after the midnight that begins `today`, so
 * results don't depend on when they run.
 */
import { expect, test } from 'vitest';
import { hasEnded, isForGroupsOnly, isUpcoming } from './events';
import { DAY_MS, HOUR_MS } from './time';
import type { ContactLabel } from './wire/contacts';

const today = 100 * DAY_MS;

// The number in each row is the current hour, and the last value says whether the event is over.
// The party that starts at 20:00 has its end stored as 01:00 of the same day. That lies before the
// start, so `eventEnd` moves it on a day to hour 25, and at 24.5 the event is still on.
test.each([
  ['has only a day, until midnight', { startDate: today, matchTime: -1 }, 23, false],
  ['began this morning and has no end', { startDate: today, matchTime: today + 9 * HOUR_MS }, 20, false],
  [
    'is still on',
    { startDate: today, matchTime: today + 9 * HOUR_MS, endDate: today + 11 * HOUR_MS },
    10,
    false,
  ],
  [
    'has ended',
    { startDate: today, matchTime: today + 9 * HOUR_MS, endDate: today + 11 * HOUR_MS },
    12,
    true,
  ],
  [
    'ends after midnight',
    { startDate: today, matchTime: today + 20 * HOUR_MS, endDate: today + HOUR_MS },
    24.5,
    false,
  ],
  [
    'began late yesterday and may go on',
    { startDate: today - DAY_MS, matchTime: today - HOUR_MS / 2 },
    1,
    false,
  ],
  ['began late yesterday, hours ago', { startDate: today - DAY_MS, matchTime: today - HOUR_MS / 2 }, 3, true],
  ['was yesterday', { startDate: today - DAY_MS, matchTime: -1, endDate: -1 }, 1, true],
])('an event that %s', (_, event, at, over) => {
  expect(hasEnded(event, today, today + at * HOUR_MS)).toBe(over);
});

test('an event is upcoming until it starts, or until its day is over if it has no time', () => {
  const event = { startDate: today, matchTime: today + 19 * HOUR_MS };
  expect([18, 20].map((at) => isUpcoming(event, today + at * HOUR_MS))).toEqual([true, false]);
  const unset = { startDate: today, matchTime: -1 };
  // Without a time, the limit is the end of the day at hour 24, so 18 is before it and 25 after.
  expect([18, 25].map((at) => isUpcoming(unset, today + at * HOUR_MS))).toEqual([true, false]);
});

// True means hidden from visitors. One group that is visible on the website is enough to make it
// false.
test.each<[string, Partial<ContactLabel>[], boolean]>([
  ['a committee', [{ displayManagement: true }], true],
  ['a group that members join with a code', [{ openGroup: true }], true],
  ['two groups, one of which is on the website', [{}, { sitesData: { public: true } }], true],
  ['a team and a committee', [{ displayTeam: true }, { displayManagement: true }], false],
  ['a group with a calendar on the website', [{}, { sitesData: { public: true, hasCalendar: true } }], false],
  ['the whole club', [{ displayAddressBook: true }], false],
])('decides whether visitors may see a party of %s: %#', (_, groups, isHidden) => {
  // The index serves as the id, which keeps ids unique within a row. Flags that a row leaves out
  // stay undefined and count as not set.
  const labels = groups.map((group, contactLabelId) => ({ ...group, contactLabelId }) as ContactLabel);
  const event = { contactLabelIds: labels.map((one) => one.contactLabelId) };
  expect(isForGroupsOnly(event, labels)).toBe(isHidden);
});
