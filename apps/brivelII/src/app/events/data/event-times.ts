import type { DateTimeService } from '@app/platform/data/date-time.service';
import type { EventFixture } from '@common/wire/events';

const timeFields = ['matchTime', 'endDate', 'meetTime'] as const;

/**
 * Puts the times of an event on the day of its start. They keep their hour in the club's time zone, even if the clocks
 * change. Unless `quietly` is set, a corrected event is marked with `dateCorrected`.
 */
export function withTimesOnStartDay<Event extends Pick<EventFixture, 'startDate'> & Partial<EventFixture>>(
  event: Event,
  dates: DateTimeService,
  quietly = false,
): Event {
  if (!(event.startDate > 0)) return event;

  const { year, month, day } = dates.fromMillis(event.startDate);
  const moved: Partial<EventFixture> = {};
  for (const field of timeFields) {
    const time = event[field] ?? -1;
    const onDay = time > 0 ? dates.fromMillis(time).set({ year, month, day }).toMillis() : time;
    if (onDay !== time) {
      moved[field] = onDay;
    }
  }
  if (!Object.keys(moved).length) return event;
  return { ...event, ...moved, ...(!quietly && { dateCorrected: true }) };
}
