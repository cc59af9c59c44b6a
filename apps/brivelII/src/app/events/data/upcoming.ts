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
import { LATER, NEAR } from './reach';

const MOST_SLIDES = 10;

type Person = Contact | CurrentUser;

/** An event, and for whom of the family it is. */
export interface FamilyEvent {
  event: EventFixture;
  people: { person: Person; place: EventUser | undefined }[];
  /** Nobody has to do anything about it. */
  isSettled: boolean;
}

export interface Upcoming {
  near: FamilyEvent[];
  later: FamilyEvent[];
  /** The next one that doesn't stand among the near ones. */
  nextSocial?: FamilyEvent;
  /** Who has events, or is always named; the person first. */
  family: Person[];
}

/**
 * What comes next for `me` and their children. `answersFor` says who of them is asked, and `always` are those who are
 * named without any events, too.
 */
export function upcoming(
  events: readonly EventFixture[],
  { today, now }: { today: number; now: number },
  { me, always }: { me: Pick<Person, 'userAccountId'>; always: readonly Person[] },
  answersFor: (event: EventFixture) => Person[],
  daysAhead = NEAR,
): Upcoming {
  const last = today + Math.max(LATER, daysAhead) * DAY_MS;
  const coming = events
    // What began before midnight may still go on.
    .filter(
      (event) => eventStart(event) < last && (eventStart(event) >= today || !hasEnded(event, today, now)),
    )
    .map((event) => familyEvent(event, answersFor(event), me))
    .filter(({ people }) => people.length);
  const isMe = ({ userAccountId }: Person) => userAccountId === me.userAccountId;
  const until = today + (daysAhead + 1) * DAY_MS;
  const near = coming.filter(({ event }) => eventStart(event) < until);
  const later = coming.filter(({ event }) => eventStart(event) >= until && !isCancelled(event));
  const asked = coming.flatMap(({ people }) => people.map(({ person }) => person));
  const family = new Map([...asked, ...always].map((person) => [person.userAccountId, person] as const));
  return {
    near,
    later: later.filter(({ event }) => event.eventType !== 'Social'),
    nextSocial: later.find(({ event }) => event.eventType === 'Social'),
    family: [...family.values()].sort((a, b) => Number(isMe(b)) - Number(isMe(a))),
  };
}

export function familyEvent(
  event: EventFixture,
  people: Person[],
  me: Pick<Person, 'userAccountId'>,
): FamilyEvent {
  const { eventUsersData, eventUserStatus } = event;
  const places = new Map(eventUsersData?.data.map((place) => [place.userAccountId, place]));
  if (eventUserStatus && !places.has(eventUserStatus.userAccountId)) {
    places.set(eventUserStatus.userAccountId, eventUserStatus);
  }
  // An event comes with the person's own place, or says that they have none.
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
    // Of whom nobody knows yet what they said, most have to answer.
    invited.every(
      ({ place }) =>
        (currentResponse(place) || isSelected(place) || isFullFor(event, place)) && !toConfirm(place),
    );
  return { event, people: invited, isSettled };
}

/** Whether one of these people is on a team of this season, or looks after one. */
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

/** A team's events as slides, and where to begin: with the first that has not passed. */
export function slidesOf(
  events: readonly EventFixture[],
  today: number,
): { slides: EventFixture[]; first: number } {
  const isComing = (event: EventFixture) => eventStart(event) >= today;
  const coming = events.filter(isComing);
  const slides =
    events.length <= MOST_SLIDES
      ? [...events]
      : coming.length >= MOST_SLIDES
        ? coming.slice(0, MOST_SLIDES)
        : events.slice(-MOST_SLIDES);
  const first = slides.findIndex(isComing);
  return { slides, first: first >= 0 ? first : coming.length ? slides.length - 1 : 0 };
}
