import type { AbstractControl, ValidationErrors } from '@angular/forms';
// Knows the kinds of all numbers, and is as large: import this file when it is needed.
import { type CountryCode, parsePhoneNumberFromString } from 'libphonenumber-js/max';

/** What the international phone field holds. */
export interface PhoneValue {
  internationalNumber?: string;
  countryCode?: string;
}

/** A number that gets text messages. What can't be read passes: the server will tell. */
export function PhoneNumberValidator({ value }: AbstractControl<PhoneValue | null>): ValidationErrors | null {
  if (!value?.internationalNumber) return null;
  const country = value.countryCode?.toUpperCase() as CountryCode | undefined;
  const type = parsePhoneNumberFromString(value.internationalNumber, country)?.getType();
  const passes = !type || ['MOBILE', 'FIXED_LINE_OR_MOBILE', 'PAGER'].includes(type);
  return passes ? null : { wrongNumber: type };
}
