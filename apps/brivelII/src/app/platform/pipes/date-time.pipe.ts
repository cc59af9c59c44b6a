import { inject, Pipe, type PipeTransform } from '@angular/core';
import type { ToRelativeOptions } from 'luxon';
import { type DatePreset, DateTimeService } from '../data/date-time.service';

/** Templates pass null if the record with the time is missing. */
type OptionalTime = number | null | undefined;

/**
 * Formats a time in the club's time zone: `event().startDate | dateTime: 'toFormat' : 'd MMM'`. It returns an empty
 * text if there is no time. The pipe isn't pure, so that the text changes with the language and the club.
 */
@Pipe({ name: 'dateTime', pure: false })
export class DateTimePipe implements PipeTransform {
  private readonly dates = inject(DateTimeService);
  private lastInputs: unknown[] = [];
  private lastResult: string | number = '';

  transform(
    value: OptionalTime,
    mode: 'toRelative' | 'toRelativeHours' | 'toRelativeAllowFuture',
    options?: ToRelativeOptions,
  ): string;
  transform(value: OptionalTime, mode: 'toFormat', format: string): string;
  transform(value: string, mode: 'fromFormatToIso', format: string): string;
  transform(value: OptionalTime, mode?: 'toLocaleString', preset?: DatePreset): string;
  transform(value: OptionalTime, mode: TextMode): string;
  transform(value: number, mode: 'diffDays' | 'daysLeft'): number;
  transform(value: number | string | null | undefined, mode = 'toLocaleString', argument?: unknown) {
    const now = TIME_DEPENDENT_MODES.has(mode) ? this.dates.now() : 0;
    const inputs = [value, mode, argument, this.dates.formatSettings(), now];
    const hasChanged = inputs.some((input, index) => input !== this.lastInputs[index]);
    if (hasChanged) {
      this.lastInputs = inputs;
      this.lastResult = this.format(value, mode, argument);
    }
    return this.lastResult;
  }

  private format(
    value: number | string | null | undefined,
    mode: string,
    argument: unknown,
  ): string | number {
    if (value === null || value === undefined) return '';

    // `toLocaleString` also exists on every object, so only the object's own keys may be read.
    const methodName = Object.hasOwn(METHOD_BY_MODE, mode) ? METHOD_BY_MODE[mode] : undefined;
    const method = this.dates[methodName ?? 'toLocaleString'] as (...inputs: unknown[]) => string | number;
    return method.call(this.dates, value, argument);
  }
}

type TextMode =
  'weekDayShort' | 'monthShort' | 'birthday' | 'moreDays' | 'toISO' | 'dayDivider' | 'dayWithYear';

/** The results of these modes change as time passes. */
const TIME_DEPENDENT_MODES = new Set([
  'toRelative',
  'toRelativeHours',
  'toRelativeAllowFuture',
  'diffDays',
  'daysLeft',
  'moreDays',
  'dayDivider',
]);

/** The methods of `DateTimeService` for the modes in templates. All other modes use `toLocaleString`. */
const METHOD_BY_MODE: Record<string, keyof DateTimeService> = {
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
