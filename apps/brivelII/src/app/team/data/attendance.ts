import { eventStart, isCancelled, isExistingEvent, isSelected } from '@common/events';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import { percentage } from './season-stats';
import { GUARDIAN_ROLE, rolesInTeam } from './team-people';

export type Presence = 'attended' | 'match' | undefined;

/** A member's row in the report, with one entry for each event. */
export interface AttendanceRow {
  contact: Contact;
  eventsData: Presence[];
  selectedTotal: number;
  percentage: number;
}

/** Past trainings, and also past matches if `incSelection` is set. */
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

/** Leaves out events for which nobody has marked attendance, because everybody would seem to have been absent. */
export const eventsWithAttendance = (
  events: readonly EventFixture[],
  invited: ReadonlyMap<number, readonly EventUser[]>,
): EventFixture[] => events.filter(({ eventFixtureId }) => invited.get(eventFixtureId)?.some(isSelected));

/**
 * The members of a team in an earlier season. `team` is the team's record for that season. People who were present then
 * but have left since are included.
 */
export function membersInSeason(
  contacts: readonly Contact[],
  team: ContactLabel,
  events: readonly EventFixture[],
  invited: ReadonlyMap<number, readonly EventUser[]>,
  find: (userAccountId: number) => Contact | undefined,
): Contact[] {
  const members = new Map(
    contacts
      .filter((contact) => rolesInTeam(contact, team).some(({ clubRole }) => clubRole.name !== GUARDIAN_ROLE))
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
