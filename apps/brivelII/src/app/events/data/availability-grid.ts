import { isDraftSelected, isSelected } from '@common/events';
import { isLive, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';

/** A member in the table of dates, with their place in each event, in the order of the dates. */
export interface AvailabilityRow {
  contact: Contact;
  /** An item is undefined if the member isn't invited to that event. */
  eventsData: (EventUser | undefined)[];
}

/** How the table of dates changes the draft team of one event. */
export interface DraftChange {
  removeFromDraft: { contact: Contact; eventUser: EventUser }[];
  addToDraft: { eventUser: EventUser }[];
}

/**
 * The members in the table: the players of the teams, others who are invited to `event` as players, and everybody who
 * is selected or `ticked` for it.
 */
export function availabilityRows(
  contacts: readonly Contact[],
  dates: readonly EventFixture[],
  invited: ReadonlyMap<number, EventUser[]>,
  event: EventFixture,
  ticked: readonly number[] = [],
): AvailabilityRow[] {
  const byDate = dates.map(
    ({ eventFixtureId }) =>
      new Map((invited.get(eventFixtureId) ?? []).map((place) => [place.userAccountId, place])),
  );
  const now = new Map((invited.get(event.eventFixtureId) ?? []).map((place) => [place.userAccountId, place]));
  const plays = ({ userAccountId, addressLabels }: Contact) =>
    now.get(userAccountId)?.player ??
    addressLabels.some(
      (place) =>
        isLive(place) && place.clubRole.isPlayer && event.contactLabelIds.includes(place.contactLabelId),
    );
  const isPicked = ({ userAccountId }: Contact) => {
    const place = now.get(userAccountId);
    return ticked.includes(userAccountId) || isSelected(place) || isDraftSelected(place);
  };
  const isIn = (contact: Contact) => !isWaiting(contact) && (plays(contact) || isPicked(contact));
  return contacts.filter(isIn).map((contact) => ({
    contact,
    eventsData: byDate.map((places) => places.get(contact.userAccountId)),
  }));
}

/**
 * Compares the ticks with the draft team: who has to be added, and who removed. Members who are already selected stay
 * in the team.
 */
export function draftTeamChange(
  members: readonly AvailabilityRow[],
  place: (member: AvailabilityRow) => EventUser | undefined,
  checked: ReadonlySet<number>,
): DraftChange {
  const change: DraftChange = { removeFromDraft: [], addToDraft: [] };
  for (const member of members) {
    const eventUser = place(member);
    if (!eventUser || isSelected(eventUser)) continue;
    const isTicked = checked.has(eventUser.userAccountId);
    if (isTicked && !isDraftSelected(eventUser)) {
      change.addToDraft.push({ eventUser });
    }
    if (!isTicked && isDraftSelected(eventUser)) {
      change.removeFromDraft.push({ contact: member.contact, eventUser });
    }
  }
  return change;
}
