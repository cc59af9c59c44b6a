import { computed, inject, Injectable, signal } from '@angular/core';
import { DAY_MS, MINUTE_MS } from '@common/time';
import { DateTime, type DateTimeFormatOptions, IANAZone, type ToRelativeOptions } from 'luxon';
import { LanguageService } from './language.service';

const presets = {
  DATE_SHORT: DateTime.DATE_SHORT,
  DATE_MED: DateTime.DATE_MED,
  DATE_MED_WITH_WEEKDAY: DateTime.DATE_MED_WITH_WEEKDAY,
  DATE_FULL: DateTime.DATE_FULL,
  DATE_HUGE: DateTime.DATE_HUGE,
  TIME_SIMPLE: DateTime.TIME_SIMPLE,
  DATETIME_SHORT: DateTime.DATETIME_SHORT,
  DATETIME_MED: DateTime.DATETIME_MED,
} satisfies Record<string, DateTimeFormatOptions>;
export type DatePreset = keyof typeof presets;

/** Dates in the club's time zone and the person's language. Times are milliseconds since the epoch. */
@Injectable({ providedIn: 'root' })
export class DateTimeService {
  private readonly language = inject(LanguageService);
  private readonly zone = signal('system');
  private readonly minutes = signal(0);
  private readonly clock = computed(() => {
    this.minutes();
    return Date.now();
  });
  private isTicking = false;

  /** What every text depends on, besides its time. */
  readonly conventions = computed(() => ({ zone: this.zone(), locale: this.language.locale() }));

  /** All dates follow the club's zone; without a known one, the device's. */
  setTimeZone(name: string | undefined): void {
    this.zone.set(name && IANAZone.isValidZone(name) ? name : 'system');
  }

  fromMillis(time: number): DateTime {
    return DateTime.fromMillis(time, this.conventions());
  }

  /** Now. */
  getLocal(zone?: string): DateTime {
    return DateTime.now()
      .setZone(zone || this.zone())
      .setLocale(this.language.locale());
  }

  /** A text that doesn't match gives a date that says so in `isValid`. */
  fromFormat(text: string, format: string, options: { zone?: string; locale?: string } = {}): DateTime {
    return DateTime.fromFormat(text, format, { ...this.conventions(), ...options });
  }

  fromISO(text: string): DateTime {
    return DateTime.fromISO(text, this.conventions());
  }

  toFormat(time: number, format: string): string {
    const moment = this.fromMillis(time);
    return moment.toFormat(this.inLanguage(format, moment.hour));
  }

  /** Now, to the minute, for what goes by the clock while it stands on the screen. */
  now(): number {
    this.startClock();
    return this.clock();
  }

  /** Midnight of today where the club is, also after the next midnight. */
  readonly startOfToday = computed(() => this.fromMillis(this.now()).startOf('day').toMillis());

  /** "3 days ago". What lies ahead counts as now: clocks differ. */
  toRelative(time: number, options?: ToRelativeOptions): string {
    return this.toRelativeAllowFuture(Math.min(time, Date.now()), options);
  }

  toRelativeHours(time: number, options?: ToRelativeOptions): string {
    return this.toRelative(time, { unit: 'hours', ...options });
  }

  toRelativeAllowFuture(time: number, options?: ToRelativeOptions): string {
    const away = Math.abs(Date.now() - time);
    if (away < MINUTE_MS) return this.relative(0, 'second');
    const then = this.fromMillis(time);
    // People count days by the calendar: the evening before last is two days ago, also in the morning.
    if (away < DAY_MS || options?.unit) return then.toRelative(options) ?? '';
    return then.startOf('day').toRelative({ base: this.getLocal().startOf('day'), ...options }) ?? '';
  }

  toLocaleString(time: number, preset: DatePreset = 'DATE_MED'): string {
    return this.fromMillis(time).toLocaleString(presets[preset]);
  }

  fromFormatToIso(text: string, format: string): string {
    return this.fromFormat(text, format).toISO() ?? '';
  }

  toISO(time: number): string {
    return this.fromMillis(time).toISO() ?? '';
  }

  /** Days from that time to now, with their fraction. */
  diffDays(time: number): number {
    return (Date.now() - time) / DAY_MS;
  }

  getWeekDayShort(time: number): string {
    return this.toFormat(time, 'ccc');
  }

  getMonthShort(time: number): string {
    return this.toFormat(time, 'LLL');
  }

  /** "6 August" */
  dobToBirthday(dob: number): string {
    return this.fromMillis(dob).toLocaleString({ day: 'numeric', month: 'long' });
  }

  /** Nights until that day: 1 for tomorrow, 0 for today and what has passed. */
  daysLeft(time: number): number {
    return Math.max(0, this.daysAhead(time));
  }

  /** "5 more days" */
  moreDays(time: number): string {
    return this.language.text('platform.moreDays', { days: this.daysLeft(time) });
  }

  /** The heading above what happened on a day: "Today", "Yesterday", "Tuesday 6 August". */
  dayDivider(time: number): string {
    // The clock of a device may be behind.
    const ahead = Math.min(0, this.daysAhead(time));
    if (ahead > -2) return capitalised(this.relative(ahead, 'day'));
    const isThisYear = this.fromMillis(time).hasSame(this.getLocal(), 'year');
    return capitalised(this.toFormat(time, isThisYear ? 'cccc d MMMM' : 'cccc d MMMM yyyy'));
  }

  /** "Friday 7 Jan", and with its year where one could take it for another's. */
  dayWithYear(time: number): string {
    return this.toFormat(time, this.needsYear(time) ? 'cccc d LLL yyyy' : 'cccc d LLL');
  }

  needsYear(time: number): boolean {
    return Math.abs(this.diffDays(time)) > 180;
  }

  /** When a Facebook post was made, from its `created_time`. */
  socialFormat(text: string): number {
    return DateTime.fromISO(text).toMillis();
  }

  /** When an Instagram post was made, from its `timestamp`. */
  instaSocialFormat(text: string): number {
    return DateTime.fromISO(text).toMillis();
  }

  monthsAgoMills(months: number): number {
    return this.getLocal().minus({ months }).toMillis();
  }

  private startClock(): void {
    if (this.isTicking) return;

    this.isTicking = true;
    const tell = () => this.minutes.update((minutes) => minutes + 1);
    const wait = () => setTimeout(() => (tell(), wait()), MINUTE_MS - (Date.now() % MINUTE_MS));
    wait();
    // Timers of a phone that sleeps come late.
    document.addEventListener('visibilitychange', tell);
  }

  private daysAhead(time: number): number {
    const today = this.getLocal().startOf('day');
    return Math.round(this.fromMillis(time).startOf('day').diff(today, 'days').days);
  }

  private relative(amount: number, unit: Intl.RelativeTimeFormatUnit): string {
    return new Intl.RelativeTimeFormat(this.language.locale(), { numeric: 'auto' }).format(amount, unit);
  }

  /** "2:00 PM" in English. Spanish puts the day first, and joins a date's words: "6 ago", "6 de agosto de 2014". */
  private inLanguage(format: string, hour: number): string {
    if (this.language.current() !== 'es') return format.replace(/\ba\b/, hour < 12 ? "'AM'" : "'PM'");
    return format
      .replace(/, (yyyy|yy)\b/, ' $1')
      .replace(' @ ', ', ')
      .replace(/\bhh?(.mm) a\b/, 'H$1')
      .replace(/\b(LLL|MMM) (dd?)\b/, '$2 $1')
      .replace(/\bdd? (LLLL|MMMM)\b/, "d 'de' $1")
      .replace(/\b(LLLL|MMMM) (yyyy|y)\b/, "$1 'de' $2");
  }
}

/** As a heading: Spanish writes months and days small. */
export function capitalised(text: string): string {
  return text.charAt(0).toLocaleUpperCase() + text.slice(1);
}
