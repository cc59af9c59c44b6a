import type { DateTimeService } from '@app/platform/data/date-time.service';

/** The part of a calendar that was loaded: from a midnight to the end of a day. */
export interface EventWindow {
  from: number;
  to: number;
}

/** At first the months around today. */
export function firstWindow(now: number, dates: DateTimeService): EventWindow {
  const month = dates.fromMillis(now).startOf('month');
  return {
    from: month.minus({ months: 1 }).toMillis(),
    to: month.plus({ months: 1 }).endOf('month').toMillis(),
  };
}

/** A month further back, or what is left of this one when that is long enough. */
export function earlierStart(from: number, dates: DateTimeService): number {
  const date = dates.fromMillis(from);
  const month = date.startOf('month');
  return (date.day < 10 ? month.minus({ months: 1 }) : month).toMillis();
}

export function laterEnd(to: number, dates: DateTimeService): number {
  const date = dates.fromMillis(to);
  const month = date.day < 19 ? date : date.startOf('month').plus({ months: 1 });
  return month.endOf('month').toMillis();
}
