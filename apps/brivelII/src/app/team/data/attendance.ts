import { eventStart, isCancelled, isExistingEvent, isSelected } from '@common/events';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import { percentage } from './season-stats';
import { GUARDIAN, placesOn } from './team-people';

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
      isExistingEvent(event) &&
      !isCancelled(event) &&
      eventStart(event) < now &&
      (event.eventType === 'Training' || (incSelection && event.eventType === 'Fixture')),
  );
}

/** Without those at which nobody marked who was there: all would seem to have stayed away. */
export const withRegister = (
  events: readonly EventFixture[],
  invited: ReadonlyMap<number, readonly EventUser[]>,
): EventFixture[] => events.filter(({ eventFixtureId }) => invited.get(eventFixtureId)?.some(isSelected));

/** Who was on a team in an earlier season: those on its copy, and who came though they have left since. */
export function membersThen(
  contacts: readonly Contact[],
  team: ContactLabel,
  events: readonly EventFixture[],
  invited: ReadonlyMap<number, readonly EventUser[]>,
  find: (userAccountId: number) => Contact | undefined,
): Contact[] {
  const members = new Map(
    contacts
      .filter((contact) => placesOn(contact, team).some(({ clubRole }) => clubRole.name !== GUARDIAN))
      .map((contact) => [contact.userAccountId, contact]),
  );
  for (const { userAccountId } of events.flatMap(
    ({ eventFixtureId }) => invited.get(eventFixtureId)?.filter(isSelected) ?? [],
  )) {
    const contact = members.get(userAccountId) ?? find(userAccountId);
    if (contact) {
      members.set(userAccountId, contact);
    }
  }
  return [...members.values()];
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
