/*
 * Checks three pipes by calling `transform()` directly, without a template. Each test builds its
 * pipe through one helper that starts in English, and two of them then switch the same injector to
 * Spanish.
 */
import { TestBed } from '@angular/core/testing';
import { provideTranslateService, TranslateService } from '@ngx-translate/core';
import { expect, it } from 'vitest';
import { DateSuffixPipe } from './date-suffix.pipe';
import { DateTimePipe } from './date-time.pipe';
import { StatementHeadingPipe } from './statement-heading.pipe';

/**
 * Call this once per test, before `TestBed.inject()`, because the test module can't be configured
 * again after its first use. The pipes call `inject()` in their fields, so `new` needs the
 * injection context.
 */
const pipe = <T>(kind: new () => T) => {
  TestBed.configureTestingModule({ providers: [provideTranslateService({ lang: 'en' })] });
  return TestBed.runInInjectionContext(() => new kind());
};

it('adds the English and the Spanish suffix to a day', () => {
  const suffix = pipe(DateSuffixPipe);
  const numbers = [1, 2, 3, 4, 11, 12, 13, 21, 22, 101, 111, '21', 'soon'];
  expect(numbers.map((number) => suffix.transform(number)).join(' ')).toBe(
    '1st 2nd 3rd 4th 11th 12th 13th 21st 22nd 101st 111th 21st soon',
  );
  expect(suffix.transform(22, true)).toBe('nd');
  TestBed.inject(TranslateService).use('es');
  expect(suffix.transform(22)).toBe('22.º');
});

it('shows the previous month as the heading of a statement', () => {
  // A date in the middle of the month gives the same heading in every time zone.
  expect(pipe(StatementHeadingPipe).transform(Date.UTC(2023, 0, 15))).toBe('December 2022');
});

it('updates a date when the language changes, and shows nothing for a missing date', () => {
  const dateTime = pipe(DateTimePipe);
  const text = () => dateTime.transform(+new Date(2024, 7, 6, 12), 'toFormat', 'cccc');
  expect(text()).toBe('Tuesday');
  TestBed.inject(TranslateService).use('es');
  // The value and format are unchanged here, so a result cached without regard to the language
  // would still be "Tuesday".
  expect(text()).toBe('martes');
  expect(dateTime.transform(undefined, 'toRelative')).toBe('');
});
