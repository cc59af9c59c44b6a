import type { DateTimeService } from '@app/platform/data/date-time.service';

/** The part of a calendar that is loaded: from the start of one day to the end of another. */
export interface EventRange {
  from: number;
  to: number;
}

/** The part that is loaded first: the months around today. */
export function initialRange(now: number, dates: DateTimeService): EventRange {
  const month = dates.fromMillis(now).startOf('month');
  return {
    from: month.minus({ months: 1 }).toMillis(),
    to: month.plus({ months: 1 }).endOf('month').toMillis(),
  };
}

/** Goes back to the start of this month. If that brings less than ten days, goes back another month. */
export function earlierRangeStart(from: number, dates: DateTimeService): number {
  const date = dates.fromMillis(from);
  const month = date.startOf('month');
  return (date.day < 10 ? month.minus({ months: 1 }) : month).toMillis();
}

export function laterRangeEnd(to: number, dates: DateTimeService): number {
  const date = dates.fromMillis(to);
  const month = date.day < 19 ? date : date.startOf('month').plus({ months: 1 });
  return month.endOf('month').toMillis();
}
