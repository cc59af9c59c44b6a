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
  const sortedEvents = events.filter(isExistingEvent).sort((a, b) => eventStart(a) - eventStart(b));
  const people = miniUsers.filter((person) => {
    const isDependant = person.userAccountId !== userAccountId;
    return isDependant || playsOrManages(person);
  });
  const peopleWithEvents = (club: ClubRecord): PersonEvents[] =>
    people
      .filter((person) => person.addressBookId === club.addressBookId)
      .map((person) => ({
        person,
        events: sortedEvents.filter((event) => isVisibleEventOf(person, event, club)),
      }));

  return new Map(clubs.map((club) => [club.addressBookId, peopleWithEvents(club)]));
}

/** Whether this is an event of the person in this club. Only managers and administrators see drafts. */
function isVisibleEventOf(person: MiniUser, event: FamilyEvent, club: ClubRecord): boolean {
  const isInClub = event.addressBookId === club.addressBookId;
  const isForPerson = event.eventUser.userAccountId === person.userAccountId;
  if (!isInClub || !isForPerson) return false;

  const isDraft = !!event.publishOptions?.draftEvent;
  return !isDraft || !!club.voucherAdmin || managesTeamOfEvent(person, event);
}

function managesTeamOfEvent({ addressLabels }: MiniUser, { contactLabelIds }: FamilyEvent): boolean {
  return addressLabels.some((label) => {
    const isManager = isLive(label) && label.clubRole.isManager;
    return isManager && contactLabelIds.includes(label.contactLabel.contactLabelId);
  });
}

function playsOrManages({ addressLabels }: MiniUser): boolean {
  return addressLabels.some(
    (label) => isLive(label) && (label.clubRole.isManager || label.clubRole.isPlayer),
  );
}
