import {
  currentResponse,
  eventStart,
  hasEnded,
  isCancelled,
  isFullFor,
  isHelper,
  isSelected,
  isUpcoming,
} from '@common/events';
import { isInCurrentSeason, isLive, labelsById, managerLabelIds, managesAnyLabel } from '@common/members';
import { DAY_MS } from '@common/time';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { CurrentUser } from '@common/wire/session';
import { LATER_DAYS, NEAR_DAYS } from './calendar-range';

const MAX_SLIDES = 10;

type Person = Contact | CurrentUser;

/** An event with the family members who are invited to it. */
export interface FamilyEvent {
  event: EventFixture;
  people: { person: Person; place: EventUser | undefined }[];
  /** Whether nobody of the family has to answer or confirm anything. */
  isSettled: boolean;
}

export interface UpcomingFamilyEvents {
  nearEvents: FamilyEvent[];
  laterEvents: FamilyEvent[];
  /** The next social, if it isn't already among the near events. */
  nextSocial?: FamilyEvent;
  /** The family members with events, and those who are always listed. The signed-in person is first. */
  family: Person[];
}

/**
 * The next events of `me` and their children. `answersFor` returns the family members who are invited to an event, and
 * `always` are people who are listed even without events.
 */
export function upcomingFamilyEvents(
  events: readonly EventFixture[],
  { today, now }: { today: number; now: number },
  { me, always }: { me: Person; always: readonly Person[] },
  answersFor: (event: EventFixture) => Person[],
  daysAhead = NEAR_DAYS,
): UpcomingFamilyEvents {
  const endOfNearEvents = today + (daysAhead + 1) * DAY_MS;
  const endOfLaterEvents = today + Math.max(LATER_DAYS, daysAhead) * DAY_MS;
  const isUpcomingEvent = (event: EventFixture) => {
    const start = eventStart(event);
    // An event that began before midnight may still be going on.
    const isOver = start < today && hasEnded(event, today, now);
    return start < endOfLaterEvents && !isOver;
  };
  const familyEvents = events
    .filter(isUpcomingEvent)
    .map((event) => toFamilyEvent(event, withHelper(event, answersFor(event), me), me))
    .filter(({ people }) => people.length);

  const isNear = ({ event }: FamilyEvent) => eventStart(event) < endOfNearEvents;
  const isSocial = ({ event }: FamilyEvent) => event.eventType === 'Social';
  const laterEvents = familyEvents.filter(
    (familyEvent) => !isNear(familyEvent) && !isCancelled(familyEvent.event),
  );
  return {
    nearEvents: familyEvents.filter(isNear),
    laterEvents: laterEvents.filter((familyEvent) => !isSocial(familyEvent)),
    nextSocial: laterEvents.find(isSocial),
    family: familyMembers(familyEvents, always, me),
  };
}

/** Adds the signed-in person if they help at the event, for example as a referee. They have nothing to answer there. */
function withHelper(event: EventFixture, people: Person[], me: Person): Person[] {
  return isHelper(event, event.eventUserStatus) ? [me, ...people] : people;
}

/** The family members who are invited to an event, and those in `always`. The signed-in person (`me`) is first. */
function familyMembers(
  familyEvents: readonly FamilyEvent[],
  always: readonly Person[],
  me: Pick<Person, 'userAccountId'>,
): Person[] {
  const invited = familyEvents.flatMap(({ people }) => people.map(({ person }) => person));
  const membersById = new Map(
    [...invited, ...always].map((person) => [person.userAccountId, person] as const),
  );
  const isMe = ({ userAccountId }: Person) => userAccountId === me.userAccountId;
  return [...membersById.values()].sort((a, b) => Number(isMe(b)) - Number(isMe(a)));
}

export function toFamilyEvent(
  event: EventFixture,
  people: Person[],
  me: Pick<Person, 'userAccountId'>,
): FamilyEvent {
  const { eventUsersData, eventUserStatus } = event;
  const places = new Map(eventUsersData?.data.map((place) => [place.userAccountId, place]));
  if (eventUserStatus && !places.has(eventUserStatus.userAccountId)) {
    places.set(eventUserStatus.userAccountId, eventUserStatus);
  }
  const mayBeInvited = ({ userAccountId }: Person) => {
    // `eventUserStatus` is null if the reader isn't invited.
    const isReaderWithoutPlace = eventUserStatus === null && userAccountId === me.userAccountId;
    return !eventUsersData && !isReaderWithoutPlace;
  };
  const invited = people
    .map((person) => ({ person, place: places.get(person.userAccountId) }))
    .filter(({ person, place }) => place || mayBeInvited(person));
  const isSettled = isCancelled(event) || invited.every(({ place }) => !hasToReact(event, place));
  return { event, people: invited, isSettled };
}

/** Whether somebody has yet to answer, or to confirm that they are selected. True if their answer isn't loaded yet. */
function hasToReact(event: EventFixture, place: EventUser | undefined): boolean {
  const needsNoAnswer =
    currentResponse(place) || isSelected(place) || isFullFor(event, place) || isHelper(event, place);
  if (!needsNoAnswer) return true;

  const hasConfirmed = (place?.acknowledgedSelection ?? -1) > 0;
  const asksToConfirm = !!event.publishOptions?.confirmSelection && isUpcoming(event);
  return asksToConfirm && isSelected(place) && !hasConfirmed;
}

/** Whether any of these people is on a team of this season, or manages one. */
export function isAnyoneInTeam(
  people: readonly Pick<Person, 'addressLabels'>[],
  labels: readonly ContactLabel[],
): boolean {
  const isTeam = (label: ContactLabel) => !!label.displayTeam && isLive(label) && isInCurrentSeason(label);
  const teamIds = new Set(labels.filter(isTeam).map(({ contactLabelId }) => contactLabelId));
  const byId = labelsById(labels);
  return people.some(({ addressLabels }) => {
    const isInTeam = addressLabels?.some(
      (teamRole) => isLive(teamRole) && teamIds.has(teamRole.contactLabelId),
    );
    return isInTeam || managesAnyLabel(managerLabelIds(addressLabels), teamIds, byId);
  });
}

/** A team's events as slides, and the index of the first one that isn't over. */
export function eventSlides(
  events: readonly EventFixture[],
  today: number,
): { slides: EventFixture[]; first: number } {
  const isComing = (event: EventFixture) => eventStart(event) >= today;
  const comingEvents = events.filter(isComing);
  const slides = chooseSlides(events, comingEvents);
  const firstComing = slides.findIndex(isComing);
  if (firstComing >= 0) return { slides, first: firstComing };
  return { slides, first: comingEvents.length ? slides.length - 1 : 0 };
}

/** All events if they are few. Otherwise the next ones, or the last ones if only a few are still to come. */
function chooseSlides(
  events: readonly EventFixture[],
  comingEvents: readonly EventFixture[],
): EventFixture[] {
  if (events.length <= MAX_SLIDES) return [...events];
  if (comingEvents.length >= MAX_SLIDES) return comingEvents.slice(0, MAX_SLIDES);
  return events.slice(-MAX_SLIDES);
}
