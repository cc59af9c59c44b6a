/*
 * Checks which page opens after the start, for sign-in links and for stored unknown addresses.
 */
import { expect, it } from 'vitest';
import { storeUnknownAddress, takePendingPath } from './pending-path';

it.each([
  ['/?logMeIn=/app/events/open/7?day=1', '/app/events/open/7?day=1'],
  ['/welcome?logMeIn=app/chats', '/app/chats'],
  ['/?logMeIn=//evil.example/app', undefined],
  ['/?logMeIn=https://evil.example', undefined],
  ['/?logMeIn=/\\evil.example', undefined],
])('reads the target of %s as %s', (address, path) => {
  expect(takePendingPath(address)).toEqual({ path, logMeIn: true });
  expect(localStorage.getItem('newPath')).toBe(path ?? null);
});

it('tries an unknown address again, but only once', () => {
  expect(storeUnknownAddress('/web/mkII/app/new?team=3')).toBe(true);
  expect(takePendingPath('/')).toEqual({ path: '/app/new?team=3', logMeIn: false });
  // The retry above has kept the path under a second key, so the same address now counts as the
  // second try and both keys are removed.
  expect(storeUnknownAddress('/web/mkII/app/new?team=3')).toBe(false);
  expect(takePendingPath('/')).toEqual({ logMeIn: false });
  expect(localStorage.length).toBe(0);
});

it('ignores the unknown address if the person opens another link', () => {
  storeUnknownAddress('/app/nowhere');
  expect(takePendingPath('https://brivel.example/mkII/app/events/open/7?day=1')).toEqual({ logMeIn: false });
  // The link above isn't home, so it has already discarded the stored address, and the dashboard
  // finds nothing to retry.
  expect(takePendingPath('https://brivel.example/mkII/app/dashboard')).toEqual({ logMeIn: false });
});
