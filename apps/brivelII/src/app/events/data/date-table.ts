import type { DateTime } from 'luxon';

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

/** The days of several months, as a calendar shows them, in the time zone of `first`. */
export function dateTable(first: DateTime, months: number, today: DateTime): DateMonth[] {
  const from = first.startOf('month');
  return Array.from({ length: months }, (_, index) =>
    calendarMonth(from.plus({ months: index }), today.startOf('day')),
  );
}

function calendarMonth(start: DateTime, today: DateTime): DateMonth {
  const before = Array.from({ length: start.weekday - 1 }, () => undefined);
  const days = Array.from({ length: start.daysInMonth ?? 0 }, (_, index) => {
    const day = start.plus({ days: index });
    return {
      millis: day.toMillis(),
      date: day.day,
      longDate: day.toFormat('yyyyMMdd'),
      previous: day < today,
    };
  });
  const cells: (DateCell | undefined)[] = [...before, ...days];
  while (cells.length % 7) {
    cells.push(undefined);
  }
  const weeks = Array.from({ length: cells.length / 7 }, (_, week) => ({
    days: cells.slice(week * 7, week * 7 + 7),
  }));
  return { start: start.toMillis(), weeks };
}
