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
export function firstPhoneCountry(codes: (string | undefined)[]): CountryCode {
  const upperCaseCodes = codes.map((code = '') => code.toUpperCase());
  return upperCaseCodes.find((code) => isSupportedCountry(code)) ?? 'GB';
}

/** Returns undefined if the text can't be a phone number. */
export function parsePhone(text: string, country: string): PhoneValue | undefined {
  const countryCode = country.toUpperCase() as CountryCode;
  const phoneNumber = parsePhoneNumberFromString(text, countryCode);
  // Only check the length, because the library doesn't know the newest number ranges.
  if (!phoneNumber?.isPossible()) return undefined;

  // Countries such as the United Kingdom and Jersey share a dialling code. Prefer the given country then.
  const possibleCountries = phoneNumber.getPossibleCountries();
  const givenCountry = possibleCountries.find((code) => code === countryCode);
  return {
    number: phoneNumber.number,
    internationalNumber: phoneNumber.formatInternational(),
    nationalNumber: phoneNumber.formatNational(),
    e164Number: phoneNumber.number,
    formattedNumber: phoneNumber.formatInternational(),
    countryCode: givenCountry ?? phoneNumber.country ?? possibleCountries[0] ?? '',
    dialCode: `+${phoneNumber.countryCallingCode}`,
  };
}
