/*
 * Checks dates against a clock that stands still at noon in London on 7 August 2024. The service
 * formats with the club's zone and the person's language, so the tests change one of them and
 * format the same moments again.
 */
import { TestBed } from '@angular/core/testing';
import { DAY_MS, HOUR_MS } from '@common/time';
import { provideTranslateService } from '@ngx-translate/core';
import { beforeEach, expect, it, vi } from 'vitest';
import { DateTimeService } from './date-time.service';
import { LanguageService } from './language.service';

let dates: DateTimeService;
/**
 * Months count from 0, so 7 is August. London is then one hour ahead of UTC.
 */
const noonInLondon = Date.UTC(2024, 7, 7, 11);

beforeEach(() => {
  // Only `Date` is faked, so real timers and promises keep working while the language loads.
  vi.useFakeTimers({ now: noonInLondon, toFake: ['Date'] });
  TestBed.configureTestingModule({ providers: [provideTranslateService({ lang: 'en' })] });
  dates = TestBed.inject(DateTimeService);
  dates.setTimeZone('Europe/London');
});

it("uses the club's time zone for days and weeks", () => {
  const lateInLondon = Date.UTC(2024, 7, 4, 22, 30);
  expect(dates.toFormat(lateInLondon, 'ccc d MMM HH:mm')).toBe('Sun 4 Aug 23:30');
  // Weeks start on Monday, so this Sunday still belongs to the week of 29 July.
  expect(dates.toFormat(dates.fromMillis(lateInLondon).startOf('week').toMillis(), 'd')).toBe('29');

  expect(dates.toFormat(lateInLondon, 'hh.mm a')).toBe('11.30 PM');

  dates.setTimeZone('Pacific/Auckland');
  expect(dates.toFormat(lateInLondon, 'h:mm a')).toBe('10:30 AM');
  expect(dates.toFormat(lateInLondon, 'ccc d MMM HH:mm')).toBe('Mon 5 Aug 10:30');
  // Midnight in Auckland, 12 hours ahead, is noon UTC on the day before.
  expect(dates.fromFormat('05/08/2024', 'dd/MM/yyyy').toMillis()).toBe(Date.UTC(2024, 7, 4, 12));
  expect(dates.fromFormat('31/02/2023', 'dd/MM/yyyy').isValid).toBe(false);
});

it('shows a new entry under "Today", even if the device\'s clock is slow', () => {
  expect(dates.dayDivider(noonInLondon + DAY_MS)).toBe('Today');
});

it('changes to Spanish as soon as the person chooses it', async () => {
  // A function, because the texts have to be formatted again after the language changes.
  const words = () => [
    dates.toFormat(noonInLondon, 'cccc dd LLLL yyyy'),
    dates.toRelative(noonInLondon - 3 * DAY_MS),
    dates.dayDivider(noonInLondon - DAY_MS),
    dates.toFormat(noonInLondon, 'd MMM, yy @ HH:mm'),
    dates.toFormat(noonInLondon + HOUR_MS, 'h:mm a, dd/MM/yy'),
  ];
  expect(words()).toEqual([
    'Wednesday 07 August 2024',
    '3 days ago',
    'Yesterday',
    '7 Aug, 24 @ 12:00',
    '1:00 PM, 07/08/24',
  ]);
  await TestBed.inject(LanguageService).choose('es');
  // The club's country decides here, so a British club keeps English although the person now reads
  // Spanish.
  const formatForMembers = (countryCode: string) =>
    dates.toFormatForMembers({ countryCode }, noonInLondon, 'cccc d LLLL');
  expect([formatForMembers('GB'), formatForMembers('ES')]).toEqual([
    'Wednesday 7 August',
    'miércoles 7 de agosto',
  ]);
  expect(words()).toEqual([
    'miércoles 7 de agosto de 2024',
    'hace 3 días',
    'Ayer',
    '7 ago 24, 12:00',
    '13:00, 07/08/24',
  ]);
});

it('calculates how far away a day is', () => {
  expect(dates.diffDays(noonInLondon - 50 * HOUR_MS)).toBeCloseTo(2.083, 2);
  // This is 2:00 in London, only 14 hours away but already the next calendar day.
  expect(dates.daysLeft(Date.UTC(2024, 7, 8, 1))).toBe(1);
  expect(dates.daysLeft(noonInLondon - DAY_MS)).toBe(0);
  expect(dates.toRelative(noonInLondon + DAY_MS)).toBe('now');
  // From noon to the evening two days before, and to last night.
  expect(dates.toRelative(noonInLondon - 41 * HOUR_MS)).toBe('2 days ago');
  // Less than a day counts in hours, even across midnight. The 41 hours above go by calendar days,
  // from the 5th to the 7th.
  expect(dates.toRelative(noonInLondon - 14 * HOUR_MS)).toBe('14 hours ago');
});
