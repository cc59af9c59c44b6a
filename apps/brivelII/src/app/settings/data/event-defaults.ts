import { isExistingEvent, isUpcoming } from '@common/events';
import type { ResponseDefaults } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';

export type EventKind = keyof ResponseDefaults;

/** Returns the upcoming events to which a manager can apply new default settings. */
export function findEventsToUpdate(
  kind: EventKind,
  events: readonly EventFixture[],
  managedLabelIds: readonly number[],
  now = Date.now(),
): EventFixture[] {
  return events.filter(
    (event) =>
      event.eventType.toLowerCase() === kind &&
      isUpcoming(event, now) &&
      isExistingEvent(event) &&
      event.contactLabelIds.some((id) => managedLabelIds.includes(id)),
  );
}
