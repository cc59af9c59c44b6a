import type { AbstractControl, ValidatorFn } from '@angular/forms';
import { isMailAddress } from '@common/mail-address';
import { DateTime } from 'luxon';

/** Checks an email address. An empty field is valid. */
export const emailValidator: ValidatorFn = ({ value }: AbstractControl<string | null>) =>
  !value || isMailAddress(value.trim()) ? null : { email: true };

/**
 * Checks a date such as "2026-06-12". It may be up to four years ago or eight years ahead. An empty field and -1 are
 * valid.
 */
export const dateInRangeValidator: ValidatorFn = ({ pristine, value }) => {
  if (pristine || !value || value === -1) return null;

  const date = DateTime.fromFormat(String(value), 'yyyy-MM-dd');
  const now = DateTime.now();
  const isInRange = date >= now.minus({ years: 4 }) && date <= now.plus({ years: 8 });
  return date.isValid && isInRange ? null : { invalidDate: true };
};

/** Checks that a date is complete. People can return to a field with only half a date. */
export const completeDateValidator: ValidatorFn = ({ value }) =>
  !value || DateTime.fromFormat(String(value), 'yyyy-M-d').isValid ? null : { date: true };

/** Checks a date of birth, such as "1990-1-5", "5/1/1990" or "05011990". */
export const dateOfBirthValidator: ValidatorFn = ({ pristine, value }) => {
  if (pristine || value === undefined || value === null || value === '') return null;

  const [year = NaN, month = NaN, day = NaN] = parseBirthDate(String(value));
  // JavaScript turns 31 April into 1 May, so check whether the month has changed.
  const date = new Date(Date.UTC(2000, month - 1, day));
  date.setUTCFullYear(year, month - 1, day);
  const isRealDate = date.getUTCMonth() === month - 1 && date.getUTCDate() === day;
  const isPossibleYear = year >= 1930 && year <= new Date().getFullYear() - 2;
  return isRealDate && isPossibleYear ? null : { dateInvalid: true };
};

/** Returns the year, month and day, or an empty list if the text is no date. */
function parseBirthDate(text: string): number[] {
  const isIsoDate = /^\d{4}-\d{1,2}-\d{1,2}$/.test(text);
  if (isIsoDate) return text.split('-').map(Number);
  if (text.includes('/')) return text.split('/').map(Number).reverse();

  const hasOnlyDigits = text.length === 8;
  if (!hasOnlyDigits) return [];
  return [text.slice(4), text.slice(2, 4), text.slice(0, 2)].map(Number);
}
