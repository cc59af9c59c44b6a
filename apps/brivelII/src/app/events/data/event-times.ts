import type { DateTimeService } from '@app/platform/data/date-time.service';
import type { EventFixture } from '@common/wire/events';

const timeFields = ['matchTime', 'endDate', 'meetTime'] as const;

/**
 * Puts the times of an event on the day of its start. Each keeps its hour in the club's time zone, even if the clocks
 * change between the two days. With `marksCorrection`, a corrected event gets the field `dateCorrected`.
 */
export function withTimesOnStartDay<Event extends Pick<EventFixture, 'startDate'> & Partial<EventFixture>>(
  event: Event,
  dates: DateTimeService,
  { marksCorrection = false } = {},
): Event {
  const hasStartDay = event.startDate > 0;
  if (!hasStartDay) return event;

  const { year, month, day } = dates.fromMillis(event.startDate);
  const correctedTimes: Partial<EventFixture> = {};
  for (const field of timeFields) {
    const time = event[field];
    if (time && time > 0) {
      const timeOnStartDay = dates.fromMillis(time).set({ year, month, day }).toMillis();
      if (timeOnStartDay !== time) {
        correctedTimes[field] = timeOnStartDay;
      }
    }
  }
  const isCorrected = Object.keys(correctedTimes).length > 0;
  if (!isCorrected) return event;
  return { ...event, ...correctedTimes, ...(marksCorrection && { dateCorrected: true }) };
}
