/*
 * Checks the date validators and the phone number validator against tables of accepted and
 * rejected values, with the clock held still so that the limits don't move.
 */
import { FormControl, type ValidatorFn } from '@angular/forms';
import { beforeEach, expect, it, vi } from 'vitest';
import { PhoneNumberValidator } from './phone-number-validator';
import { dateInRangeValidator, dateOfBirthValidator } from './validators';

// Ranges count from this moment, 15:00 included: four years earlier is 2022-06-12 at 15:00, so
// that day, read as midnight, is just too early.
beforeEach(() => void vi.useFakeTimers({ now: new Date(2026, 5, 12, 15), toFake: ['Date'] }));

/**
 * The date validators skip a pristine control, so it starts out valid whatever its value. Only
 * after it is marked dirty does the second validation judge the value.
 */
const passes = (validator: ValidatorFn, value: unknown) => {
  const control = new FormControl(value, validator);
  expect(control.valid).toBe(true);
  control.markAsDirty();
  control.updateValueAndValidity();
  return control.valid;
};

it.each([
  ['2026-06-12', true],
  ['2022-06-13', true],
  ['2022-06-12', false],
  ['2034-06-13', false],
  ['2019-13-01', false],
  ['20260612', false],
  ['2026', false],
  ['', true],
  [-1, true],
])('accepts %s as a date in the allowed range: %s', (value, valid) => {
  expect(passes(dateInRangeValidator, value)).toBe(valid);
});

it.each([
  ['29/02/2000', true],
  ['29/02/1997', false],
  ['31/04/1990', false],
  ['01121990', true],
  ['1990-1-5', true],
  ['15/06/1929', false],
  ['01/01/2025', false],
  ['01/01/2024', true],
  ['05/xx/1990', false],
  ['yesterday', false],
  [null, true],
])('accepts %s as a date of birth: %s', (value, valid) => {
  expect(passes(dateOfBirthValidator, value)).toBe(valid);
});

it('accepts only phone numbers that can receive text messages', () => {
  const errors = (internationalNumber?: string) =>
    PhoneNumberValidator(new FormControl({ internationalNumber, countryCode: 'gb' }));
  expect(errors('+44 7400 123456')).toBeNull();
  expect(errors('+44 20 7946 0018')).toEqual({ wrongNumber: 'FIXED_LINE' });
  expect(errors('12')).toBeNull();
  expect(errors()).toBeNull();
});
