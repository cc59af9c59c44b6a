import type { DateTimeService } from '@app/platform/data/date-time.service';
import type { EventFixture } from '@common/wire/events';

/** A row of a calendar: an event, or a heading such as a month. */
export type CalendarRow =
  | { kind: 'event'; key: number; startDate: number; event: EventFixture }
  | { kind: 'start' | 'end' | 'today' | 'month' | 'day'; key: string; startDate: number };

/**
 * Puts the events in rows, under a heading for each month or day. `today` is its midnight, and its row divides the past
 * from the future. The first and the last row lead to earlier and later events.
 */
export function calendarRows(
  events: readonly EventFixture[],
  today: number,
  dates: DateTimeService,
  headings: 'month' | 'day' = 'month',
): CalendarRow[] {
  const rows: CalendarRow[] = [{ kind: 'start', key: 'start', startDate: events[0]?.startDate ?? today }];
  let end = -Infinity;
  let isAhead = false;
  const addToday = () => {
    if (!isAhead) {
      rows.push({ kind: 'today', key: 'today', startDate: today });
    }
    isAhead = true;
  };
  for (const event of events) {
    const { startDate, eventFixtureId } = event;
    if (startDate >= end) {
      const first = dates.fromMillis(startDate).startOf(headings);
      end = first.plus({ [headings]: 1 }).toMillis();
      const startOfUnit = first.toMillis();
      // The row for today comes before the heading of a later day, but below the heading of its own month.
      if (startOfUnit >= today && !(headings === 'month' && startOfUnit === today)) {
        addToday();
      }
      rows.push({ kind: headings, key: `${headings}${startOfUnit}`, startDate: startOfUnit });
    }
    if (startDate >= today) {
      addToday();
    }
    rows.push({ kind: 'event', key: eventFixtureId, startDate, event });
  }
  addToday();
  rows.push({ kind: 'end', key: 'end', startDate: events.at(-1)?.startDate ?? today });
  return rows;
}

/** The row of the first event from the given time on, or else of the last event. */
export function firstEventRowFrom(rows: readonly CalendarRow[], time: number): CalendarRow | undefined {
  const events = rows.filter(({ kind }) => kind === 'event');
  const isFrom = (row: CalendarRow) =>
    row.startDate >= time || (row.kind === 'event' && row.event.matchTime >= time);
  return events.find(isFrom) ?? events.at(-1) ?? rows.at(-1);
}
