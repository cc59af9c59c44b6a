import { type CountryCode, parsePhoneNumberFromString } from 'libphonenumber-js/max';

/**
 * Formats a number for calls from this country, or for calls within its own country with "national". Other texts, such
 * as an email address that begins with a number, aren't changed.
 */
export function phone(number: string, country = '', form?: string): string {
  const from = country.toUpperCase() as CountryCode;
  const read = parsePhoneNumberFromString(number, { defaultCountry: from, extract: false });
  if (!read) return number;
  if (form === 'national' || read.country === from) return read.formatNational();
  return read.format('IDD', { fromCountry: from }) || read.formatInternational();
}
