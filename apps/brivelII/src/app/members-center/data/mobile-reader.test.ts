/*
 * Checks that numbers without a country code are read as British or Spanish mobiles, while
 * landlines and plain words give undefined.
 */
import { expect, test } from 'vitest';
import { createMobileReader } from './mobile-reader';

test.each([
  ['07700 900142', '+447700900142'],
  ['7700900142', '+447700900142'],
  ['+34 612 34 56 78', '+34612345678'],
  ['612 34 56 78', '+34612345678'],
  ['91 234 56 78', undefined],
  ['020 7946 0000', undefined],
  ['none', undefined],
])('reads %s in a Spanish club whose administrator has a British number', async (text, number) => {
  // Calling code 44 is tried before ES, so "612 34 56 78" is only accepted on the second try.
  const read = await createMobileReader('+447700900101', 'ES');
  expect(read(text)).toBe(number);
});
