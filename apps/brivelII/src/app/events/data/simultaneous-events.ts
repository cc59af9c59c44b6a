import { eventEnd, isCancelled, isExistingEvent } from '@common/events';
import { HOUR_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';

type EventTimes = Pick<EventFixture, 'startDate' | 'matchTime' | 'endDate'>;

/** An event without an end takes at least this long. */
const MIN_DURATION_MS = HOUR_MS;

/** The other events that take place at the same time as this one. Events without a time are left out. */
export function simultaneousEvents(event: EventFixture, events: readonly EventFixture[]): EventFixture[] {
  return events.filter((other) => {
    const isOtherEvent = other.eventFixtureId !== event.eventFixtureId;
    const takesPlace = isExistingEvent(other) && !isCancelled(other);
    return isOtherEvent && takesPlace && areAtSameTime(event, other);
  });
}

function areAtSameTime(event: EventTimes, other: EventTimes): boolean {
  const haveTimes = event.matchTime > 0 && other.matchTime > 0;
  return haveTimes && event.matchTime < likelyEnd(other) && other.matchTime < likelyEnd(event);
}

const likelyEnd = (event: EventTimes) => eventEnd(event) ?? event.matchTime + MIN_DURATION_MS;
