/*
 * Checks the usage statistics and the choice of members to remind, using small made-up members and
 * a fixed current time. Activity is given in days before that time, so the limits of the ranges
 * can be tested exactly. The expectations about reminders build on each other, as the first member
 * gets a child halfway through.
 */
import { signedMemberIds } from '@app/registration/data/signed-forms.service';
import { DAY_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
import { expect, it } from 'vitest';
import { membersToRemind } from './chase-forms.service';
import { appVersionsReport, dataFromMembers } from './club-usage';

/**
 * Large enough that a member who was active 400 days ago still has a positive timestamp, as only
 * those are counted.
 */
const now = 1_000 * DAY_MS;
let next = 1;
const active = (days: number, appVersions?: Record<string, string>) =>
  ({
    userAccountId: next++,
    deleted: -1,
    address: { deleted: -1 },
    brivelSettings: { appVersions },
    lastActiveTimestamp: days < 0 ? -1 : now - days * DAY_MS,
  }) as unknown as Contact;

it('counts everybody once, except people who have never used the app', () => {
  const members = [0.1, 2.5, 3, 8.9, 12, 13, 21, 400, -1].map((days) => active(days));
  // Days are rounded down, so 2.5 belongs to the first range and 8.9 to the third. The member with
  // -1 is left out, which leaves 8 of 9.
  expect(dataFromMembers(members, now).map(({ value }) => value)).toEqual([2, 1, 1, 1, 1, 2]);
});

it('compares each part of a version as a number', () => {
  const members = [
    active(1, { iPhone: '2.3.1', web: '2.10.0' }),
    active(1, { iPhone: '2.0.1' }),
    active(1, { iPhone: 'something-else', web: '' }),
    active(21.3, { iPhone: '1.0.0' }),
  ];
  const report = appVersionsReport(members, '2.10.0', now);
  // The first member counts once, with 2.10.0, as 10 is more than 3. "something-else" is too long
  // for a version, and 21.3 days is too long ago.
  expect([...report.data.keys()]).toEqual(['2.0.1', '2.10.0']);
  expect(report.usersWithVersionsLess).toBe(1);
});

it('reminds people who were active lately and haven’t signed', () => {
  const signed = signedMemberIds([
    { userAccountId: 1, booleanValue: true, userValue: 1 },
    { userAccountId: 2, booleanValue: false, userValue: 0 },
  ]);
  // The id must come after the spread, because `active` assigns its own ids.
  const members = [1, 2, 3].map((userAccountId, at) => ({
    ...active([2, 30.4, 31][at] ?? 0),
    userAccountId,
  }));
  const chased = (isAsked: (member: Contact, answering: Contact) => boolean) =>
    membersToRemind(members, signed, isAsked, now).map(({ userAccountId }) => userAccountId);
  // Member 1 has signed, and member 3 reaches the limit of 31 days.
  expect(chased(() => true)).toEqual([2]);
  // This parent has nothing to sign for themselves, but has to sign for the child.
  Object.assign(members[0]!, { addressBookId: 5, dependants: { 5: { 3: { guardian: true } } } });
  expect(chased(({ userAccountId }) => userAccountId === 3)).toEqual([1]);
  // Some declarations can only be signed by adults, and others only concern new members.
  expect(chased((member, answering) => member !== answering)).toEqual([1]);
  expect(chased((member, answering) => member === answering)).toEqual([2]);
  expect(chased(() => false)).toEqual([]);
});
