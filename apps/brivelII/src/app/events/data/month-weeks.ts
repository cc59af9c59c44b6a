import type { DateTimeService } from '@app/platform/data/date-time.service';

export interface CalendarDay {
  /** The day of the month. */
  date: number;
  /** Midnight in the club's time zone. */
  millis: number;
  /** For example "2026-12-23". */
  longDate: string;
  /** Whether this is a day of the previous month, in the first week. */
  previous: boolean;
  /** Whether this is a day of the next month, in the last week. */
  next: boolean;
}

/** The weeks of a month, from Monday to Sunday. */
export function weeksOfMonth(time: number, dates: DateTimeService): CalendarDay[][] {
  const first = dates.fromMillis(time).startOf('month');
  const end = first.plus({ months: 1 });
  const weeks: CalendarDay[][] = [];
  for (let monday = first.startOf('week'); monday < end; monday = monday.plus({ weeks: 1 })) {
    weeks.push(
      [0, 1, 2, 3, 4, 5, 6].map((days) => {
        const day = monday.plus({ days });
        return {
          date: day.day,
          millis: day.startOf('day').toMillis(),
          longDate: day.toISODate() ?? '',
          previous: day < first,
          next: day >= end,
        };
      }),
    );
  }
  return weeks;
}

/** The short names of the days from Monday to Sunday. */
export function weekdayNames(dates: DateTimeService): string[] {
  const monday = dates.getLocal().startOf('week');
  return [0, 1, 2, 3, 4, 5, 6].map((days) => monday.plus({ days }).toFormat('ccc'));
}

/** The events of each day, by its `longDate`. */
export function eventsByDay<Event extends { startDate: number }>(
  events: readonly Event[],
  dates: DateTimeService,
): Map<string, Event[]> {
  const days = new Map<string, Event[]>();
  let [start, end, day] = [0, -1, ''];
  for (const event of events) {
    if (event.startDate < start || event.startDate >= end) {
      const date = dates.fromMillis(event.startDate).startOf('day');
      [start, end, day] = [date.toMillis(), date.plus({ days: 1 }).toMillis(), date.toISODate() ?? ''];
    }
    const known = days.get(day);
    if (known) {
      known.push(event);
    } else {
      days.set(day, [event]);
    }
  }
  return days;
}
