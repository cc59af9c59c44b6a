import { isDraftSelected, isSelected } from '@common/events';
import { isLive, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';

/** A row in the table of dates: a member, and what the member has answered for each event. */
export interface AvailabilityRow {
  contact: Contact;
  /** The member's answers in the order of the dates. An item is undefined if the member isn't invited to that event. */
  eventsData: (EventUser | undefined)[];
}

/** The changes to an event's draft team that a manager has made in the table of dates. */
export interface DraftChange {
  removeFromDraft: { contact: Contact; eventUser: EventUser }[];
  addToDraft: { eventUser: EventUser }[];
}

/**
 * The members in the table of dates: the players of the event's teams, others who are invited to the event as players,
 * and everybody who is selected or ticked for it.
 */
export function availabilityRows(
  contacts: readonly Contact[],
  dates: readonly EventFixture[],
  invited: ReadonlyMap<number, EventUser[]>,
  event: EventFixture,
  tickedIds: readonly number[] = [],
): AvailabilityRow[] {
  const usersByDate = dates.map(({ eventFixtureId }) => usersById(invited.get(eventFixtureId)));
  const usersOfEvent = usersById(invited.get(event.eventFixtureId));
  const isPlayer = (contact: Contact) =>
    usersOfEvent.get(contact.userAccountId)?.player ?? playsInAnyTeam(contact, event.contactLabelIds);
  const isSelectedOrTicked = ({ userAccountId }: Contact) => {
    const eventUser = usersOfEvent.get(userAccountId);
    return tickedIds.includes(userAccountId) || isSelected(eventUser) || isDraftSelected(eventUser);
  };
  return contacts
    .filter((contact) => !isWaiting(contact) && (isPlayer(contact) || isSelectedOrTicked(contact)))
    .map((contact) => ({
      contact,
      eventsData: usersByDate.map((users) => users.get(contact.userAccountId)),
    }));
}

const usersById = (users: readonly EventUser[] = []) =>
  new Map(users.map((user) => [user.userAccountId, user]));

const playsInAnyTeam = ({ addressLabels }: Contact, teamIds: readonly number[]) =>
  addressLabels.some(
    (place) => isLive(place) && place.clubRole.isPlayer && teamIds.includes(place.contactLabelId),
  );

/**
 * Compares the ticked members with the draft team, and returns whom to add and whom to remove. Members who are already
 * selected stay in the team.
 */
export function draftTeamChange(
  rows: readonly AvailabilityRow[],
  eventUserOf: (row: AvailabilityRow) => EventUser | undefined,
  tickedIds: ReadonlySet<number>,
): DraftChange {
  const change: DraftChange = { removeFromDraft: [], addToDraft: [] };
  for (const row of rows) {
    const eventUser = eventUserOf(row);
    if (!eventUser || isSelected(eventUser)) continue;

    const isTicked = tickedIds.has(eventUser.userAccountId);
    const isInDraft = isDraftSelected(eventUser);
    if (isTicked && !isInDraft) {
      change.addToDraft.push({ eventUser });
    }
    if (!isTicked && isInDraft) {
      change.removeFromDraft.push({ contact: row.contact, eventUser });
    }
  }
  return change;
}
