import { Service } from '@angular/core';
import type { CountrySpecs } from './payment-availability';

/** Loads the lists of countries and currencies when they are needed. */
@Service()
export class CurrencyUtilsService {
  /** The codes of the countries with card payments, in capital letters. */
  async getStripeCountrySpecs(): Promise<string[]> {
    const { countriesWithCardPayments } = await import('./country-specs');
    return countriesWithCardPayments;
  }

  async getOtherCountrySpecs(): Promise<CountrySpecs[]> {
    const { countrySpecs } = await import('./country-specs');
    return countrySpecs;
  }
}
