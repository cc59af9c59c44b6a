import { eventStart, isExistingEvent } from '@common/events';
import { isLive } from '@common/members';
import type { FamilyEvent, MiniUser } from '@common/wire/home';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

export interface PersonEvents {
  person: MiniUser;
  events: FamilyEvent[];
}

/**
 * The next events of a family, by club and person. A club counts for the person themselves only where they play or
 * manage; for their dependants always.
 */
export function eventsByClub(
  clubs: ClubRecord[],
  { miniUsers, events }: { miniUsers: MiniUser[]; events: FamilyEvent[] },
  { userAccountId }: Pick<CurrentUser, 'userAccountId'>,
): Map<number, PersonEvents[]> {
  const inOrder = events.filter(isExistingEvent).sort((one, other) => eventStart(one) - eventStart(other));
  const people = miniUsers.filter((person) => person.userAccountId !== userAccountId || takesPart(person));
  return new Map(
    clubs.map(({ addressBookId, voucherAdmin }) => [
      addressBookId,
      people
        .filter((person) => person.addressBookId === addressBookId)
        .map((person) => ({
          person,
          events: inOrder.filter(
            (event) =>
              event.addressBookId === addressBookId &&
              event.eventUser.userAccountId === person.userAccountId &&
              (!event.publishOptions?.draftEvent || voucherAdmin || manages(person, event)),
          ),
        })),
    ]),
  );
}

/** Drafts are for those who make them. */
function manages({ addressLabels }: MiniUser, { contactLabelIds }: FamilyEvent): boolean {
  return addressLabels.some(
    (place) =>
      isLive(place) &&
      place.clubRole.isManager &&
      contactLabelIds.includes(place.contactLabel.contactLabelId),
  );
}

function takesPart({ addressLabels }: MiniUser): boolean {
  return addressLabels.some(
    (label) => isLive(label) && (label.clubRole.isManager || label.clubRole.isPlayer),
  );
}
