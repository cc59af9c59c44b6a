import { expect, it } from 'vitest';
import { accountAddress, accountName } from './site-address';

const root = 'https://www.instagram.com/';

it.each([
  ['saltmarsh', `${root}saltmarsh`, 'saltmarsh'],
  [' @salt.marsh ', `${root}salt.marsh`, 'salt.marsh'],
  ['instagram.com/salt.marsh', 'https://instagram.com/salt.marsh', 'salt.marsh'],
  ['https://www.instagram.com/saltmarsh/?hl=en', `${root}saltmarsh/?hl=en`, 'saltmarsh'],
  ['http://instagram.com/saltmarsh', 'http://instagram.com/saltmarsh', 'saltmarsh'],
  ['', null, ''],
])('finds the account for “%s”', (typed, address, name) => {
  expect([accountAddress(root, typed), accountName(typed)]).toEqual([address, name]);
});

it('returns no address that could run code', () => {
  // The slashes inside the quotes make `parseAccount` treat this text as an address instead of
  // encoding it as a name.
  expect(accountAddress(root, 'javascript:alert("https://")')).toBeNull();
});
