/*
 * Turns each country and currency pair into a record with a region, once when the module loads,
 * and keeps a separate list of countries for card payments.
 */
import { currenciesByCountry } from '@common/currencies';
import type { CountrySpecs } from './payment-availability';

const europeanCountries = new Set(
  `AD AL AT AX BA BE BG BY CH CY CZ DE DK EE ES FI FO FR GB GG GI GR HR HU IE IM IS IT JE LI LT LU LV MC MD ME MK MT
   NL NO PL PT RO RS RU SE SI SJ SK SM UA VA XK`.split(/\s+/),
);

/**
 * A code missing from `europeanCountries` falls into 'Elsewhere': `FR` gives 'Europe', `US`
 * doesn't.
 */
export const countrySpecs: CountrySpecs[] = [...currenciesByCountry].map(([cca2, currency]) => ({
  cca2,
  currency: [currency],
  region: europeanCountries.has(cca2) ? 'Europe' : 'Elsewhere',
}));

/** The countries in which clubs can open an account for card payments. */
export const countriesWithCardPayments =
  `AE AT AU BE BG BR CA CH CY CZ DE DK EE ES FI FR GB GI GR HK HR HU IE IT JP LI LT LU LV
  MT MX MY NL NO NZ PL PT RO SE SG SI SK TH US`.split(/\s+/);
