/*
 * Checks how a club's name becomes its short code, and how its country and the device decide its
 * time zone.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { buildShortCode, timezoneOfNewClub } from './new-club';

// "%20" has to be decoded before symbols are stripped, or "20" would stay in the code. The lone
// "%" mustn't make decoding fail.
it.each([
  ['St Brannoc’s School', 'stbrannocsschool'],
  ['Peña Ciclista', 'penaciclista'],
  ['100% Rugby', '100rugby'],
  ['Riverside%20Rovers', 'riversiderovers'],
])('creates the code %s', (title, code) => {
  expect(buildShortCode(title)).toBe(code);
});

afterEach(() => vi.restoreAllMocks());

it.each([
  ['on holiday', 'Europe/Madrid', 'gb', 'Europe/London'],
  ['on holiday, with islands at home', 'Europe/London', 'ES', 'Europe/Madrid'],
  ['on the islands', 'Atlantic/Canary', 'ES', 'Atlantic/Canary'],
  ['abroad, from a country with many time zones', 'Europe/London', 'US', 'Europe/London'],
])('uses the right time zone if a club is founded %s', (_where, ofDevice, country, timezone) => {
  // The real options are read before the spy replaces the method.
  const options = { ...Intl.DateTimeFormat().resolvedOptions(), timeZone: ofDevice };
  vi.spyOn(Intl.DateTimeFormat.prototype, 'resolvedOptions').mockReturnValue(options);
  expect(timezoneOfNewClub(country)).toBe(timezone);
});
