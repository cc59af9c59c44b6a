import { computed, inject, Service, signal } from '@angular/core';
import { websiteLanguage } from '@common/site-pages';
import { DAY_MS, MINUTE_MS } from '@common/time';
import type { ClubRecord } from '@common/wire/session';
import { DateTime, type DateTimeFormatOptions, IANAZone, type ToRelativeOptions } from 'luxon';
import { type Language, LanguageService } from './language.service';

/** Luxon's formats, by the names that templates use for them. */
const PRESETS = {
  DATE_SHORT: DateTime.DATE_SHORT,
  DATE_MED: DateTime.DATE_MED,
  DATE_MED_WITH_WEEKDAY: DateTime.DATE_MED_WITH_WEEKDAY,
  DATE_FULL: DateTime.DATE_FULL,
  DATE_HUGE: DateTime.DATE_HUGE,
  TIME_SIMPLE: DateTime.TIME_SIMPLE,
  DATETIME_SHORT: DateTime.DATETIME_SHORT,
  DATETIME_MED: DateTime.DATETIME_MED,
} satisfies Record<string, DateTimeFormatOptions>;
export type DatePreset = keyof typeof PRESETS;

/** Formats dates in the club's time zone and the person's language. Times are in milliseconds since 1970. */
@Service()
export class DateTimeService {
  private readonly language = inject(LanguageService);
  private readonly zone = signal('system');
  private readonly clockTicks = signal(0);
  private readonly currentTime = computed(() => {
    // Reading this signal makes the time update with each tick.
    this.clockTicks();
    return Date.now();
  });
  private isClockRunning = false;

  /** The time zone and the language. If one of them changes, all dates have to be formatted again. */
  readonly formatSettings = computed(() => ({ zone: this.zone(), locale: this.language.locale() }));

  /** Sets the club's time zone. If the name is missing or unknown, the device's zone is used. */
  setTimeZone(name: string | undefined): void {
    const isKnownZone = !!name && IANAZone.isValidZone(name);
    this.zone.set(isKnownZone ? name : 'system');
  }

  fromMillis(time: number): DateTime {
    return DateTime.fromMillis(time, this.formatSettings());
  }

  /** The current time, in the given time zone or the club's. */
  getLocal(zone?: string): DateTime {
    return DateTime.now()
      .setZone(zone || this.zone())
      .setLocale(this.language.locale());
  }

  /** Parses a date. If the text doesn't match the format, `isValid` of the result is false. */
  fromFormat(text: string, format: string, options: { zone?: string; locale?: string } = {}): DateTime {
    return DateTime.fromFormat(text, format, { ...this.formatSettings(), ...options });
  }

  fromISO(text: string): DateTime {
    return DateTime.fromISO(text, this.formatSettings());
  }

  /** Formats a time with Luxon's tokens, such as "d MMM yyyy". The order of the parts is adapted to the language. */
  toFormat(time: number, format: string): string {
    const dateTime = this.fromMillis(time);
    const localFormat = adaptFormatToLanguage(format, dateTime.hour, this.language.current());
    return dateTime.toFormat(localFormat);
  }

  /** Formats a time for a text that other members will read, in the language of their club. */
  toFormatForMembers(club: Pick<ClubRecord, 'countryCode'>, time: number, format: string): string {
    const clubLanguage = websiteLanguage(club);
    const dateTime = this.fromMillis(time).setLocale(clubLanguage);
    return dateTime.toFormat(adaptFormatToLanguage(format, dateTime.hour, clubLanguage));
  }

  /** The current time, updated every minute. Templates that read it are updated, too. */
  now(): number {
    this.startClock();
    return this.currentTime();
  }

  private startClock(): void {
    if (this.isClockRunning) return;

    this.isClockRunning = true;
    const updateTime = () => this.clockTicks.update((ticks) => ticks + 1);
    const waitForNextMinute = () => {
      const timeLeftInMinute = MINUTE_MS - (Date.now() % MINUTE_MS);
      setTimeout(() => {
        updateTime();
        waitForNextMinute();
      }, timeLeftInMinute);
    };
    waitForNextMinute();
    // A sleeping phone delays timers, so the time is also updated when the person returns to the app.
    document.addEventListener('visibilitychange', updateTime);
  }

  /** The start of the current day in the club's time zone. It changes at midnight. */
  readonly startOfToday = computed(() => this.fromMillis(this.now()).startOf('day').toMillis());

  /**
   * A time in the past, such as "3 days ago". A future time is shown as "now", because the device's clock may be slow.
   */
  toRelative(time: number, options?: ToRelativeOptions): string {
    return this.toRelativeAllowFuture(Math.min(time, Date.now()), options);
  }

  toRelativeHours(time: number, options?: ToRelativeOptions): string {
    return this.toRelative(time, { unit: 'hours', ...options });
  }

  /** A time in the past or in the future, such as "3 days ago" or "in 2 hours". */
  toRelativeAllowFuture(time: number, options?: ToRelativeOptions): string {
    const difference = Math.abs(Date.now() - time);
    if (difference < MINUTE_MS) return this.formatRelative(0, 'second');

    const dateTime = this.fromMillis(time);
    if (difference < DAY_MS || options?.unit) return dateTime.toRelative(options) ?? '';

    // Days are counted by the calendar: in the morning, the evening before yesterday is already "2 days ago".
    const today = this.getLocal().startOf('day');
    return dateTime.startOf('day').toRelative({ base: today, ...options }) ?? '';
  }

  toLocaleString(time: number, preset: DatePreset = 'DATE_MED'): string {
    return this.fromMillis(time).toLocaleString(PRESETS[preset]);
  }

  fromFormatToIso(text: string, format: string): string {
    return this.fromFormat(text, format).toISO() ?? '';
  }

  toISO(time: number): string {
    return this.fromMillis(time).toISO() ?? '';
  }

  /** The days since a time, with a fraction. */
  diffDays(time: number): number {
    return (Date.now() - time) / DAY_MS;
  }

  getWeekDayShort(time: number): string {
    return this.toFormat(time, 'ccc');
  }

  getMonthShort(time: number): string {
    return this.toFormat(time, 'LLL');
  }

  /** The day and the month: "6 August". */
  dobToBirthday(dob: number): string {
    return this.fromMillis(dob).toLocaleString({ day: 'numeric', month: 'long' });
  }

  /** The number of days until a date: 1 for tomorrow, and 0 for today and for past days. */
  daysLeft(time: number): number {
    return Math.max(0, this.daysAhead(time));
  }

  /** The days that are left until a date: "5 more days". */
  moreDays(time: number): string {
    return this.language.text('platform.moreDays', { days: this.daysLeft(time) });
  }

  /** The heading for the entries of one day: "Today", "Yesterday" or "Tuesday 6 August". */
  dayDivider(time: number): string {
    // If the device's clock is slow, a new entry can seem to be from tomorrow. It belongs to today.
    const daysFromToday = Math.min(0, this.daysAhead(time));
    if (daysFromToday >= -1) return capitalise(this.formatRelative(daysFromToday, 'day'));

    const isThisYear = this.fromMillis(time).hasSame(this.getLocal(), 'year');
    const format = isThisYear ? 'cccc d MMMM' : 'cccc d MMMM yyyy';
    return capitalise(this.toFormat(time, format));
  }

  /** A day such as "Friday 7 Jan", with the year if it is more than half a year away. */
  dayWithYear(time: number): string {
    const format = this.needsYear(time) ? 'cccc d LLL yyyy' : 'cccc d LLL';
    return this.toFormat(time, format);
  }

  /** Whether a date is so far away that it would be unclear without the year. */
  needsYear(time: number): boolean {
    return Math.abs(this.diffDays(time)) > 180;
  }

  /** The time of a Facebook post, from its `created_time`. */
  socialFormat(text: string): number {
    return DateTime.fromISO(text).toMillis();
  }

  /** The time of an Instagram post, from its `timestamp`. */
  instaSocialFormat(text: string): number {
    return DateTime.fromISO(text).toMillis();
  }

  monthsAgoMills(months: number): number {
    return this.getLocal().minus({ months }).toMillis();
  }

  /** How many days a date is after today. It is negative for past days. */
  private daysAhead(time: number): number {
    const today = this.getLocal().startOf('day');
    const startOfDay = this.fromMillis(time).startOf('day');
    const { days } = startOfDay.diff(today, 'days');
    // On the day when the clocks change, the difference has a fraction.
    return Math.round(days);
  }

  /** Writes an amount of time in words if possible: -1 day becomes "yesterday". */
  private formatRelative(amount: number, unit: Intl.RelativeTimeFormatUnit): string {
    const formatter = new Intl.RelativeTimeFormat(this.language.locale(), { numeric: 'auto' });
    return formatter.format(amount, unit);
  }
}

/** Makes the first letter a capital, for headings. Spanish months and weekdays begin with a small letter. */
export function capitalise(text: string): string {
  return text.charAt(0).toLocaleUpperCase() + text.slice(1);
}

/** Adapts a format to a language. English gets "2:00 PM", and Spanish "6 ago" and "6 de agosto de 2014". */
function adaptFormatToLanguage(format: string, hour: number, language: Language): string {
  if (language === 'en') {
    const amOrPm = hour < 12 ? "'AM'" : "'PM'";
    return format.replace(/\ba\b/, amOrPm);
  }
  return format
    .replace(/, (yyyy|yy)\b/, ' $1')
    .replace(' @ ', ', ')
    .replace(/\bhh?(.mm) a\b/, 'H$1')
    .replace(/\b(LLL|MMM) (dd?)\b/, '$2 $1')
    .replace(/\bdd? (LLLL|MMMM)\b/, "d 'de' $1")
    .replace(/\b(LLLL|MMMM) (yyyy|y)\b/, "$1 'de' $2");
}
