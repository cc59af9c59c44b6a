/*
 * Checks that a member's data survives being written into a link and read back, and that the link
 * expires.
 */
import { MINUTE_MS } from '@common/time';
import { expect, it, vi } from 'vitest';
import { createAssumedLoginLink, isLinkStillValid, parseAssumedLoginLink } from './assumed-login';

it.each([
  [4 * MINUTE_MS, true],
  [6 * MINUTE_MS, false],
  // The clock of the device that created the link was fast.
  [-6 * MINUTE_MS, false],
])('accepts a link that is %s ms old: %s', (age, taken) => {
  // The clock stands still, so the age is exact: 4 minutes is below the limit of 5, while 6 is too
  // much in either direction.
  vi.useFakeTimers();
  const member = { userAccountId: 7, userHash: 'a/b', lastClubCode: 'tern' };
  const read = parseAssumedLoginLink(createAssumedLoginLink(member));
  expect(read).toMatchObject(member);
  vi.setSystemTime(Date.now() + age);
  expect(read && isLinkStillValid(read)).toBe(taken);
});

it('rejects a link without a time', () => {
  expect(isLinkStillValid({ userAccountId: 7, userHash: 'hash', lastClubCode: '', key: '' })).toBe(false);
  expect(parseAssumedLoginLink('/app/dashboard')).toBeUndefined();
});
