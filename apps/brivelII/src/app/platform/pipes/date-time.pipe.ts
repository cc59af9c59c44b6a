import { inject, Pipe, type PipeTransform } from '@angular/core';
import type { ToRelativeOptions } from 'luxon';
import { type DatePreset, DateTimeService } from '../data/date-time.service';

/** In templates, a field of a missing record can be null. */
type Time = number | null | undefined;

/**
 * Formats a time in the club's time zone: `event().startDate | dateTime: 'toFormat' : 'd MMM'`. It returns an empty
 * text if there is no time. The pipe isn't pure, so that the text changes with the language and the club.
 */
@Pipe({ name: 'dateTime', pure: false })
export class DateTimePipe implements PipeTransform {
  private readonly dates = inject(DateTimeService);
  private seen: unknown[] = [];
  private text: string | number = '';

  transform(
    value: Time,
    mode: 'toRelative' | 'toRelativeHours' | 'toRelativeAllowFuture',
    options?: ToRelativeOptions,
  ): string;
  transform(value: Time, mode: 'toFormat', format: string): string;
  transform(value: string, mode: 'fromFormatToIso', format: string): string;
  transform(value: Time, mode?: 'toLocaleString', preset?: DatePreset): string;
  transform(value: Time, mode: TextMode): string;
  transform(value: number, mode: 'diffDays' | 'daysLeft'): number;
  transform(value: number | string | null | undefined, mode = 'toLocaleString', argument?: unknown) {
    const now = passing.has(mode) ? this.dates.now() : 0;
    const seen = [value, mode, argument, this.dates.conventions(), now];
    if (seen.some((part, at) => part !== this.seen[at])) {
      this.seen = seen;
      // `toLocaleString` also exists on every object, so only the object's own keys may be read.
      const operation = Object.hasOwn(operations, mode) ? operations[mode] : undefined;
      const write = this.dates[operation ?? 'toLocaleString'] as (...needs: unknown[]) => string | number;
      this.text = (value ?? undefined) === undefined ? '' : write.call(this.dates, value, argument);
    }
    return this.text;
  }
}

type TextMode =
  'weekDayShort' | 'monthShort' | 'birthday' | 'moreDays' | 'toISO' | 'dayDivider' | 'dayWithYear';

/** The results of these modes change as time passes. */
const passing = new Set([
  'toRelative',
  'toRelativeHours',
  'toRelativeAllowFuture',
  'diffDays',
  'daysLeft',
  'moreDays',
  'dayDivider',
]);

const operations: Record<string, keyof DateTimeService> = {
  toRelative: 'toRelative',
  toRelativeHours: 'toRelativeHours',
  toRelativeAllowFuture: 'toRelativeAllowFuture',
  fromFormatToIso: 'fromFormatToIso',
  toFormat: 'toFormat',
  weekDayShort: 'getWeekDayShort',
  monthShort: 'getMonthShort',
  birthday: 'dobToBirthday',
  diffDays: 'diffDays',
  daysLeft: 'daysLeft',
  moreDays: 'moreDays',
  toISO: 'toISO',
  dayDivider: 'dayDivider',
  dayWithYear: 'dayWithYear',
};
