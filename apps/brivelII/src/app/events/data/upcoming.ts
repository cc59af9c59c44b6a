import {
  currentResponse,
  eventStart,
  hasEnded,
  isCancelled,
  isFullFor,
  isSelected,
  isUpcoming,
} from '@common/events';
import { isInCurrentSeason, isLive, labelsById, managerLabelIds, managesAnyLabel } from '@common/members';
import { DAY_MS } from '@common/time';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { CurrentUser } from '@common/wire/session';
import { LATER_DAYS, NEAR_DAYS } from './reach';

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
  { me, always }: { me: Pick<Person, 'userAccountId'>; always: readonly Person[] },
  answersFor: (event: EventFixture) => Person[],
  daysAhead = NEAR_DAYS,
): UpcomingFamilyEvents {
  const last = today + Math.max(LATER_DAYS, daysAhead) * DAY_MS;
  const coming = events
    // An event that began before midnight may still be going on.
    .filter(
      (event) => eventStart(event) < last && (eventStart(event) >= today || !hasEnded(event, today, now)),
    )
    .map((event) => toFamilyEvent(event, answersFor(event), me))
    .filter(({ people }) => people.length);
  const isMe = ({ userAccountId }: Person) => userAccountId === me.userAccountId;
  const until = today + (daysAhead + 1) * DAY_MS;
  const near = coming.filter(({ event }) => eventStart(event) < until);
  const later = coming.filter(({ event }) => eventStart(event) >= until && !isCancelled(event));
  const asked = coming.flatMap(({ people }) => people.map(({ person }) => person));
  const family = new Map([...asked, ...always].map((person) => [person.userAccountId, person] as const));
  return {
    nearEvents: near,
    laterEvents: later.filter(({ event }) => event.eventType !== 'Social'),
    nextSocial: later.find(({ event }) => event.eventType === 'Social'),
    family: [...family.values()].sort((a, b) => Number(isMe(b)) - Number(isMe(a))),
  };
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
  // An event always contains the reader's own place, or null if they have none.
  const isUnknown = ({ userAccountId }: Person) =>
    !eventUsersData && !(eventUserStatus === null && userAccountId === me.userAccountId);
  const invited = people
    .map((person) => ({ person, place: places.get(person.userAccountId) }))
    .filter(({ person, place }) => place || isUnknown(person));
  const toConfirm = (place?: EventUser) =>
    isUpcoming(event) &&
    isSelected(place) &&
    !!event.publishOptions?.confirmSelection &&
    !((place?.acknowledgedSelection ?? -1) > 0);
  const isSettled =
    isCancelled(event) ||
    // If the answers aren't loaded yet, assume that people still have to answer.
    invited.every(
      ({ place }) =>
        (currentResponse(place) || isSelected(place) || isFullFor(event, place)) && !toConfirm(place),
    );
  return { event, people: invited, isSettled };
}

/** Whether any of these people is on a team of this season, or manages one. */
export function hasTeam(
  people: readonly Pick<Person, 'addressLabels'>[],
  labels: readonly ContactLabel[],
): boolean {
  const isTeam = (label: ContactLabel) => !!label.displayTeam && isLive(label) && isInCurrentSeason(label);
  const teams = new Set(labels.filter(isTeam).map(({ contactLabelId }) => contactLabelId));
  const byId = labelsById(labels);
  return people.some(
    ({ addressLabels }) =>
      addressLabels?.some((place) => isLive(place) && teams.has(place.contactLabelId)) ||
      managesAnyLabel(managerLabelIds(addressLabels), teams, byId),
  );
}

/** A team's events as slides, and the index of the first one that isn't over. */
export function eventSlides(
  events: readonly EventFixture[],
  today: number,
): { slides: EventFixture[]; first: number } {
  const isComing = (event: EventFixture) => eventStart(event) >= today;
  const coming = events.filter(isComing);
  const slides =
    events.length <= MAX_SLIDES
      ? [...events]
      : coming.length >= MAX_SLIDES
        ? coming.slice(0, MAX_SLIDES)
        : events.slice(-MAX_SLIDES);
  const first = slides.findIndex(isComing);
  return { slides, first: first >= 0 ? first : coming.length ? slides.length - 1 : 0 };
}
