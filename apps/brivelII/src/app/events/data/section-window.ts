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
  const firstDay = dates.fromMillis(from);
  const startOfMonth = firstDay.startOf('month');
  const isStartOfMonthClose = firstDay.day < 10;
  const start = isStartOfMonthClose ? startOfMonth.minus({ months: 1 }) : startOfMonth;
  return start.toMillis();
}

/** Goes forward to the end of this month. From the 19th day of a month, goes to the end of the next one. */
export function laterRangeEnd(to: number, dates: DateTimeService): number {
  const lastDay = dates.fromMillis(to);
  const isEndOfMonthClose = lastDay.day >= 19;
  const month = isEndOfMonthClose ? lastDay.startOf('month').plus({ months: 1 }) : lastDay;
  return month.endOf('month').toMillis();
}

/** The range that contains both ranges. */
export function joinRanges(range: EventRange, otherRange: EventRange | undefined): EventRange {
  if (!otherRange) return range;
  return { from: Math.min(range.from, otherRange.from), to: Math.max(range.to, otherRange.to) };
}

/** What has to be loaded so that the whole range is loaded. */
export function missingPart(range: EventRange, loadedRange: EventRange | undefined): EventRange {
  if (!loadedRange) return range;

  const beginsEarlier = range.from < loadedRange.from;
  const endsLater = range.to > loadedRange.to;
  return {
    from: beginsEarlier ? range.from : loadedRange.to,
    to: endsLater ? range.to : loadedRange.from,
  };
}
