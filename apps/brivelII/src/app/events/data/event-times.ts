import type { DateTimeService } from '@app/platform/data/date-time.service';
import type { EventFixture } from '@common/wire/events';

const times = ['matchTime', 'endDate', 'meetTime'] as const;

/**
 * The event with its times on the day of its start. They keep their hour in the club's zone, also on a day on which
 * clocks change. Marks what was moved with `dateCorrected`, unless `quietly`.
 */
export function withTimesOnStartDay<Event extends Pick<EventFixture, 'startDate'> & Partial<EventFixture>>(
  event: Event,
  dates: DateTimeService,
  quietly = false,
): Event {
  if (!(event.startDate > 0)) return event;

  const { year, month, day } = dates.fromMillis(event.startDate);
  const moved: Partial<EventFixture> = {};
  for (const field of times) {
    const time = event[field] ?? -1;
    const onDay = time > 0 ? dates.fromMillis(time).set({ year, month, day }).toMillis() : time;
    if (onDay !== time) {
      moved[field] = onDay;
    }
  }
  if (!Object.keys(moved).length) return event;
  return { ...event, ...moved, ...(!quietly && { dateCorrected: true }) };
}
