import { MINUTE_MS } from '@common/time';
import { expect, it, vi } from 'vitest';
import { assumeLink, isFresh, readAssumeLink } from './assumed-login';

it.each([
  [4 * MINUTE_MS, true],
  [6 * MINUTE_MS, false],
  // The clock of who made the link is ahead.
  [-6 * MINUTE_MS, false],
])('takes a link that is %s ms old: %s', (age, taken) => {
  vi.useFakeTimers();
  const member = { userAccountId: 7, userHash: 'a/b', lastClubCode: 'tern' };
  const read = readAssumeLink(assumeLink(member));
  expect(read).toMatchObject(member);
  vi.setSystemTime(Date.now() + age);
  expect(read && isFresh(read)).toBe(taken);
});

it('takes no link without its time', () => {
  expect(isFresh({ userAccountId: 7, userHash: 'hash', lastClubCode: '', key: '' })).toBe(false);
  expect(readAssumeLink('/app/dashboard')).toBeUndefined();
});
