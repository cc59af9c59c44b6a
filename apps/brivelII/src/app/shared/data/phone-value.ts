import { type CountryCode, isSupportedCountry, parsePhoneNumberFromString } from 'libphonenumber-js';

/** A phone number in several formats. */
export interface PhoneValue {
  /** The format that the server stores, such as "+447700900142". */
  number: string;
  /** For example "+44 7700 900142". */
  internationalNumber: string;
  /** For example "07700 900142". */
  nationalNumber: string;
  e164Number: string;
  formattedNumber: string;
  /** For example "GB". */
  countryCode: string;
  /** For example "+44". */
  dialCode: string;
}

/**
 * Returns the first code that is a country with phone numbers. Some codes are regions, such as "419" for Latin America.
 */
export const phoneCountry = (codes: (string | undefined)[]): CountryCode =>
  codes.map((code = '') => code.toUpperCase()).find((code) => isSupportedCountry(code)) ?? 'GB';

/** Returns undefined if the text can't be a phone number. */
export function parsePhone(text: string, country: string): PhoneValue | undefined {
  const read = parsePhoneNumberFromString(text, country.toUpperCase() as CountryCode);
  // Only check the length, because the library doesn't know the newest number ranges.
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
