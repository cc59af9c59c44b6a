import type { DateTime } from 'luxon';

const DAYS_PER_WEEK = 7;

export interface DateCell {
  /** The start of the day. */
  millis: number;
  date: number;
  longDate: string;
  /** Whether the day is before today. */
  previous: boolean;
}

export interface DateMonth {
  start: number;
  /** The days from Monday to Sunday. A day is undefined if it belongs to another month. */
  weeks: { days: (DateCell | undefined)[] }[];
}

/** The days of several months, as a calendar shows them, in the time zone of `firstDay`. */
export function dateTable(firstDay: DateTime, monthCount: number, today: DateTime): DateMonth[] {
  const firstMonth = firstDay.startOf('month');
  const startOfToday = today.startOf('day');
  return Array.from({ length: monthCount }, (_, index) =>
    calendarMonth(firstMonth.plus({ months: index }), startOfToday),
  );
}

function calendarMonth(firstDay: DateTime, today: DateTime): DateMonth {
  const daysBefore = Array.from({ length: firstDay.weekday - 1 }, () => undefined);
  const days = Array.from({ length: firstDay.daysInMonth ?? 0 }, (_, index) => {
    const day = firstDay.plus({ days: index });
    return {
      millis: day.toMillis(),
      date: day.day,
      longDate: day.toFormat('yyyyMMdd'),
      previous: day < today,
    };
  });
  const cells: (DateCell | undefined)[] = [...daysBefore, ...days];
  while (cells.length % DAYS_PER_WEEK) {
    cells.push(undefined);
  }
  const weeks = Array.from({ length: cells.length / DAYS_PER_WEEK }, (_, index) => ({
    days: cells.slice(index * DAYS_PER_WEEK, (index + 1) * DAYS_PER_WEEK),
  }));
  return { start: firstDay.toMillis(), weeks };
}
