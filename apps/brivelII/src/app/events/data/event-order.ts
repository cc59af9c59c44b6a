import { eventStart } from '@common/events';
import type { EventFixture } from '@common/wire/events';

/**
 * Sorts events by their time, with the newest first if `latestFirst` is set. An event without a time counts as the
 * start of its day.
 */
export function inCalendarOrder<Event extends Pick<EventFixture, 'startDate' | 'matchTime'>>(
  events: readonly Event[],
  latestFirst = false,
): Event[] {
  const sign = latestFirst ? -1 : 1;
  return [...events].sort((a, b) => sign * (eventStart(a) - eventStart(b)));
}
