import { type CountryCode, parsePhoneNumberFromString } from 'libphonenumber-js/max';

/**
 * A number as it is dialled from the country, or with "national" as people at home write it. What is no number stays as
 * it is, such as an email address that begins with one.
 */
export function phone(number: string, country = '', form?: string): string {
  const from = country.toUpperCase() as CountryCode;
  const read = parsePhoneNumberFromString(number, { defaultCountry: from, extract: false });
  if (!read) return number;
  if (form === 'national' || read.country === from) return read.formatNational();
  return read.format('IDD', { fromCountry: from }) || read.formatInternational();
}
