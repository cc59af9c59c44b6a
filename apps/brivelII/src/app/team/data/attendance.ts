import { isCancelled, isLiveEvent, isSelected, startOf } from '@common/events';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import { percentage } from './season-stats';

export type Presence = 'attended' | 'match' | undefined;

/** A member's row in a report: one entry for each event. */
export interface AttendanceRow {
  contact: Contact;
  eventsData: Presence[];
  selectedTotal: number;
  percentage: number;
}

/** What has taken place: trainings, and with `incSelection` matches as well. */
export function attendedEvents(
  events: readonly EventFixture[],
  incSelection: boolean,
  now = Date.now(),
): EventFixture[] {
  return events.filter(
    (event) =>
      isLiveEvent(event) &&
      !isCancelled(event) &&
      startOf(event) < now &&
      (event.eventType === 'Training' || (incSelection && event.eventType === 'Fixture')),
  );
}

export function attendanceRows(
  members: readonly Contact[],
  events: readonly EventFixture[],
  invited: ReadonlyMap<number, readonly EventUser[]>,
): AttendanceRow[] {
  const present = events.map(
    ({ eventFixtureId }) =>
      new Set(
        (invited.get(eventFixtureId) ?? []).filter(isSelected).map(({ userAccountId }) => userAccountId),
      ),
  );
  return members.map((contact) => {
    const eventsData = events.map(({ eventType }, at): Presence => {
      if (!present[at]?.has(contact.userAccountId)) return undefined;
      return eventType === 'Fixture' ? 'match' : 'attended';
    });
    const selectedTotal = eventsData.filter(Boolean).length;
    return { contact, eventsData, selectedTotal, percentage: percentage(selectedTotal, events.length) };
  });
}
