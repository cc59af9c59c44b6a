import type { DateTimeService } from '@app/platform/data/date-time.service';
import type { EventFixture } from '@common/wire/events';

/** A row of a calendar: an event, or a heading such as a month. */
export type CalendarRow =
  | { kind: 'event'; key: number; startDate: number; event: EventFixture }
  | { kind: 'start' | 'end' | 'today' | 'month' | 'day'; key: string; startDate: number };

/**
 * Puts the events in rows, under a heading for each month or day. A row for today divides past events from future ones.
 * `today` is the start of the day. The first and the last row lead to earlier and later events.
 */
export function calendarRows(
  events: readonly EventFixture[],
  today: number,
  dates: DateTimeService,
  headings: 'month' | 'day' = 'month',
): CalendarRow[] {
  const rows: CalendarRow[] = [{ kind: 'start', key: 'start', startDate: events[0]?.startDate ?? today }];
  let headingEndsAt = -Infinity;
  let hasTodayRow = false;
  const addTodayRowOnce = () => {
    if (hasTodayRow) return;
    rows.push({ kind: 'today', key: 'today', startDate: today });
    hasTodayRow = true;
  };

  for (const event of events) {
    const { startDate, eventFixtureId } = event;
    const needsNewHeading = startDate >= headingEndsAt;
    if (needsNewHeading) {
      const monthOrDay = dates.fromMillis(startDate).startOf(headings);
      const headingStart = monthOrDay.toMillis();
      headingEndsAt = monthOrDay.plus({ [headings]: 1 }).toMillis();
      // The row for today comes before the heading of a later day, but below the heading of its own month.
      const isMonthOfToday = headings === 'month' && headingStart === today;
      if (headingStart >= today && !isMonthOfToday) {
        addTodayRowOnce();
      }
      rows.push({ kind: headings, key: `${headings}${headingStart}`, startDate: headingStart });
    }
    if (startDate >= today) {
      addTodayRowOnce();
    }
    rows.push({ kind: 'event', key: eventFixtureId, startDate, event });
  }
  addTodayRowOnce();
  rows.push({ kind: 'end', key: 'end', startDate: events.at(-1)?.startDate ?? today });
  return rows;
}

/** The row of the first event from the given time on. If there is none, returns the row of the last event. */
export function firstEventRowFrom(rows: readonly CalendarRow[], time: number): CalendarRow | undefined {
  const eventRows = rows.filter((row) => row.kind === 'event');
  const firstRow = eventRows.find((row) => row.startDate >= time || row.event.matchTime >= time);
  return firstRow ?? eventRows.at(-1) ?? rows.at(-1);
}
