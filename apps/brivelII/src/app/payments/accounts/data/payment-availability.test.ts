/*
 * Runs the lookup against the app's own country tables instead of made-up ones, and checks that
 * those tables cover the shared list of countries.
 */
import { countries } from '@common/countries';
import { expect, it } from 'vitest';
import { countriesWithCardPayments, countrySpecs } from './country-specs';
import { getPaymentAvailability } from './payment-availability';

// Codes go in as lower case and must come back unchanged. Jersey and an unknown code both find no
// country, so they get the non-European fees.
it.each([
  ['gb', 'GBP', true, true, '1.5%', '20p'],
  ['ie', 'EUR', true, true, '1.5%', '€0.25'],
  ['us', 'USD', true, false, '2.9%', '30¢'],
  ['je', undefined, false, false, '2.9%', '30¢'],
  ['zz', undefined, false, false, '2.9%', '30¢'],
])('knows the types of payment and their fees in %s', (code, currency, cards, debits, share, fee) => {
  expect(getPaymentAvailability(code, countriesWithCardPayments, countrySpecs)).toMatchObject({
    countryChecked: code,
    currency,
    stripeAvailable: cards,
    goCardlessAvailable: debits,
    stripePercentage: share,
    fixedRate: fee,
  });
});

it('knows the currency of every country in the list of countries', () => {
  const known = countrySpecs.map(({ cca2 }) => cca2);
  // A set drops repeats, so the sizes differ if a code is listed twice.
  expect(new Set(known).size).toBe(known.length);
  const missing = countries.filter(({ code }) => !known.includes(code)).map(({ code }) => code);
  expect(missing).toEqual([]);
});
