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

/** Past trainings, and also past matches if `includesMatches` is set. */
export function findPastEvents(
  events: readonly EventFixture[],
  { includesMatches, now = Date.now() }: { includesMatches: boolean; now?: number },
): EventFixture[] {
  const hasTakenPlace = (event: EventFixture) =>
    isExistingEvent(event) && !isCancelled(event) && eventStart(event) < now;
  const isIncluded = ({ eventType }: EventFixture) =>
    eventType === 'Training' || (includesMatches && eventType === 'Fixture');
  return events.filter((event) => hasTakenPlace(event) && isIncluded(event));
}

/** Leaves out events for which nobody has marked attendance, because everybody would seem to have been absent. */
export function eventsWithAttendance(
  events: readonly EventFixture[],
  invitedByEvent: ReadonlyMap<number, readonly EventUser[]>,
): EventFixture[] {
  return events.filter(({ eventFixtureId }) => invitedByEvent.get(eventFixtureId)?.some(isSelected));
}

/**
 * The members of a team in an earlier season. `team` has to contain the team's data from that season. People who have
 * left the team since then are included if they were present at one of its events.
 */
export function membersInSeason(
  contacts: readonly Contact[],
  team: ContactLabel,
  events: readonly EventFixture[],
  invitedByEvent: ReadonlyMap<number, readonly EventUser[]>,
  findContact: (userAccountId: number) => Contact | undefined,
): Contact[] {
  const isInTeam = (contact: Contact) =>
    rolesInTeam(contact, team).some(({ clubRole }) => clubRole.name !== GUARDIAN_ROLE);
  const teamMembers = contacts.filter(isInTeam);
  const members = new Map(teamMembers.map((contact) => [contact.userAccountId, contact]));
  const attendees = events.flatMap(({ eventFixtureId }) => attendeesOf(eventFixtureId, invitedByEvent));
  for (const { userAccountId } of attendees) {
    const contact = members.get(userAccountId) ?? findContact(userAccountId);
    if (contact) {
      members.set(userAccountId, contact);
    }
  }
  return [...members.values()];
}

function attendeesOf(
  eventFixtureId: number,
  invitedByEvent: ReadonlyMap<number, readonly EventUser[]>,
): EventUser[] {
  const invitedUsers = invitedByEvent.get(eventFixtureId) ?? [];
  return invitedUsers.filter(isSelected);
}

export function createAttendanceRows(
  members: readonly Contact[],
  events: readonly EventFixture[],
  invitedByEvent: ReadonlyMap<number, readonly EventUser[]>,
): AttendanceRow[] {
  const attendeeIdsOfEvents = events.map(({ eventFixtureId }) => {
    const attendees = attendeesOf(eventFixtureId, invitedByEvent);
    return new Set(attendees.map(({ userAccountId }) => userAccountId));
  });
  return members.map((contact) => {
    const eventsData = events.map(({ eventType }, index): Presence => {
      const wasPresent = attendeeIdsOfEvents[index]?.has(contact.userAccountId);
      if (!wasPresent) return undefined;
      return eventType === 'Fixture' ? 'match' : 'attended';
    });
    const selectedTotal = eventsData.filter(Boolean).length;
    return { contact, eventsData, selectedTotal, percentage: percentage(selectedTotal, events.length) };
  });
}
