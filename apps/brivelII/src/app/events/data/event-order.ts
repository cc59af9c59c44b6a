import { eventStart } from '@common/events';
import type { EventFixture } from '@common/wire/events';

/** The oldest first, or with `latestFirst` the newest. What has no time yet stands first on its day. */
export function inCalendarOrder<Event extends Pick<EventFixture, 'startDate' | 'matchTime'>>(
  events: readonly Event[],
  latestFirst = false,
): Event[] {
  const sign = latestFirst ? -1 : 1;
  return [...events].sort((a, b) => sign * (eventStart(a) - eventStart(b)));
}
