import { eventStart, isExistingEvent } from '@common/events';
import { isLive } from '@common/members';
import type { FamilyEvent, MiniUser } from '@common/wire/home';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

export interface PersonEvents {
  person: MiniUser;
  events: FamilyEvent[];
}

/**
 * Groups a family's next events by club and person. The person's own events are only included in clubs in which they
 * play or manage. Those of their dependants always are.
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

/** Whether the person manages one of the event's teams, and may see its drafts. */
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
