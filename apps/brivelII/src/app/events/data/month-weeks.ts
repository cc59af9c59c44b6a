import type { DateTimeService } from '@app/platform/data/date-time.service';
import type { DateTime } from 'luxon';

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
  const firstDay = dates.fromMillis(time).startOf('month');
  const nextMonth = firstDay.plus({ months: 1 });
  const weeks: CalendarDay[][] = [];
  for (let monday = firstDay.startOf('week'); monday < nextMonth; monday = monday.plus({ weeks: 1 })) {
    const week = daysOfWeek(monday).map((day) => ({
      date: day.day,
      millis: day.startOf('day').toMillis(),
      longDate: day.toISODate() ?? '',
      previous: day < firstDay,
      next: day >= nextMonth,
    }));
    weeks.push(week);
  }
  return weeks;
}

const daysOfWeek = (monday: DateTime) => [0, 1, 2, 3, 4, 5, 6].map((days) => monday.plus({ days }));

/** The short names of the days from Monday to Sunday. */
export function weekdayNames(dates: DateTimeService): string[] {
  const monday = dates.getLocal().startOf('week');
  return daysOfWeek(monday).map((day) => day.toFormat('ccc'));
}

/** The events of each day, by its `longDate`. */
export function eventsByDay<Event extends { startDate: number }>(
  events: readonly Event[],
  dates: DateTimeService,
): Map<string, Event[]> {
  const eventsByDate = new Map<string, Event[]>();
  let day = { start: 0, end: -1, longDate: '' };
  for (const event of events) {
    // Most events follow others of the same day, so find out the day only if it changes.
    const isOnOtherDay = event.startDate < day.start || event.startDate >= day.end;
    if (isOnOtherDay) {
      day = dayAround(event.startDate, dates);
    }
    const eventsOfDay = eventsByDate.get(day.longDate);
    if (eventsOfDay) {
      eventsOfDay.push(event);
    } else {
      eventsByDate.set(day.longDate, [event]);
    }
  }
  return eventsByDate;
}

function dayAround(time: number, dates: DateTimeService): { start: number; end: number; longDate: string } {
  const start = dates.fromMillis(time).startOf('day');
  const end = start.plus({ days: 1 });
  return { start: start.toMillis(), end: end.toMillis(), longDate: start.toISODate() ?? '' };
}
