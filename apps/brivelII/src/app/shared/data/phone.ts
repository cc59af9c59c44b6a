import { type CountryCode, parsePhoneNumberFromString } from 'libphonenumber-js/max';

/**
 * Formats a number for calls from this country, or for calls within its own country with "national". Other texts, such
 * as an email address that begins with a number, aren't changed.
 */
export function formatPhoneNumber(text: string, country = '', format?: string): string {
  const callerCountry = country.toUpperCase() as CountryCode;
  const phoneNumber = parsePhoneNumberFromString(text, { defaultCountry: callerCountry, extract: false });
  if (!phoneNumber) return text;

  const isInSameCountry = phoneNumber.country === callerCountry;
  if (format === 'national' || isInSameCountry) return phoneNumber.formatNational();
  return phoneNumber.format('IDD', { fromCountry: callerCountry }) || phoneNumber.formatInternational();
}
