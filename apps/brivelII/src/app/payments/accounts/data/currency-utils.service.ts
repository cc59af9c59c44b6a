import { Injectable } from '@angular/core';
import type { CountrySpecs } from './payment-availability';

/** The money of the world. Loaded when a club sets up its payments. */
@Injectable({ providedIn: 'root' })
export class CurrencyUtilsService {
  /** Codes in capitals. */
  async getStripeCountrySpecs(): Promise<string[]> {
    return (await import('./country-specs')).cardCountries;
  }

  async getOtherCountrySpecs(): Promise<CountrySpecs[]> {
    return (await import('./country-specs')).countrySpecs;
  }
}
