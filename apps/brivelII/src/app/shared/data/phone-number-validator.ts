import type { AbstractControl, ValidationErrors } from '@angular/forms';
// This file contains the number ranges of all countries and is large, so import it only when it is needed.
import { type CountryCode, parsePhoneNumberFromString } from 'libphonenumber-js/max';

/** The value of the phone field. */
export interface PhoneValue {
  internationalNumber?: string;
  countryCode?: string;
}

/**
 * Checks that a number can receive text messages. If its type is unknown, the number is accepted, and the server
 * decides.
 */
export function PhoneNumberValidator({ value }: AbstractControl<PhoneValue | null>): ValidationErrors | null {
  if (!value?.internationalNumber) return null;

  const country = value.countryCode?.toUpperCase() as CountryCode | undefined;
  const type = parsePhoneNumberFromString(value.internationalNumber, country)?.getType();
  const canReceiveTexts = !type || ['MOBILE', 'FIXED_LINE_OR_MOBILE', 'PAGER'].includes(type);
  return canReceiveTexts ? null : { wrongNumber: type };
}
