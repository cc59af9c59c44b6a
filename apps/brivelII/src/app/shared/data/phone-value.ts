import { type CountryCode, isSupportedCountry, parsePhoneNumberFromString } from 'libphonenumber-js';

/** A phone number in the forms that the server and people use. */
export interface PhoneValue {
  /** As the server keeps it: "+447700900142" */
  number: string;
  /** "+44 7700 900142" */
  internationalNumber: string;
  /** "07700 900142" */
  nationalNumber: string;
  e164Number: string;
  formattedNumber: string;
  /** "GB" */
  countryCode: string;
  /** "+44" */
  dialCode: string;
}

/** The first of these that is a country with phones: languages may name a region, such as "419" for Latin America. */
export const phoneCountry = (codes: (string | undefined)[]): CountryCode =>
  codes.map((code = '') => code.toUpperCase()).find((code) => isSupportedCountry(code)) ?? 'GB';

/** Nothing for a text that can't be a phone number. */
export function parsePhone(text: string, country: string): PhoneValue | undefined {
  const read = parsePhoneNumberFromString(text, country.toUpperCase() as CountryCode);
  // Only its length counts: ranges that were given out lately would not be valid yet.
  if (!read?.isPossible()) return undefined;
  const countries = read.getPossibleCountries();
  const chosen = countries.find((code) => code === country.toUpperCase());
  return {
    number: read.number,
    internationalNumber: read.formatInternational(),
    nationalNumber: read.formatNational(),
    e164Number: read.number,
    formattedNumber: read.formatInternational(),
    countryCode: chosen ?? read.country ?? countries[0] ?? '',
    dialCode: `+${read.countryCallingCode}`,
  };
}
