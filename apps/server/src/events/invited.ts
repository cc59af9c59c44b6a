import {
  isDraftSelected,
  isExistingEvent,
  isSelected,
  isUpcoming,
  MAX_EVENTS_PER_REQUEST,
} from '@common/events';
import type { EventFixture, EventsMethods, EventUser } from '@common/wire/events';
import { DateTime } from 'luxon';
import { setImmediate } from 'node:timers/promises';
import { chatsOf } from '../chats/state';
import { member } from '../contacts/record-access';
import { type Handlers, refuseUnless, type Session, type UntrustedId } from '../handlers';
import { soldPlaces } from '../payments/invoices/places';
import { matchesId } from '../record-access';
import { refuseLongList } from '../shapes';
import { stringOrEmpty } from '../values';
import type { Member } from '../world';
import { concerned, hideFrom, now, readQuestions } from './events';
import { takeBackQuestions, tellOfAnswer } from './reminders';
import { type Calendar, type KeptEvent, leaveChat, membersOn, runs, sameWith, told } from './state';
import { tell, tellOfPick } from './tell';
import { EventView } from './view';

const MOST_AHEAD = 100;

export const invitedHandlers: Handlers<EventsMethods> = {
  eventFixtureUsers: ({ eventFixtureId, isOpened }, session) => {
    const view = new EventView(session);
    const event = view.find(eventFixtureId);
    const places = view.calendar.placesOf(event);
    // Parents look for their children, too.
    const readers = isOpened
      ? [...places.values()].filter((place) => session.canActFor(place.userAccountId))
      : [];
    for (const place of readers) {
      places.set(place.userAccountId, { ...place, lastViewedDate: Date.now() });
    }
    return { eventFixtureId: event.eventFixtureId, eventUsers: view.invited(event) };
  },

  eventFixturesUsers: ({ eventFixtureIds, ahead }, session) => {
    refuseLongList(eventFixtureIds, MAX_EVENTS_PER_REQUEST);
    const view = new EventView(session);
    // Also for those that are gone: the app asks about what it has.
    const seen = view.seen();
    const lists = [...new Set(eventFixtureIds)].flatMap((id) => {
      const event = seen.find((one) => matchesId(id, one.eventFixtureId));
      if (!event) return [[id, []]];
      // In a club of thousands a start would read each of them for each event. What is in sight asks by itself.
      const isLong = ahead && view.calendar.placesOf(event).size > MOST_AHEAD;
      return isLong ? [] : [[id, view.invited(event)]];
    });
    return { eventUsersMap: Object.fromEntries(lists) };
  },

  respondToEvent: (
    { eventFixtureId, targetUserAccountId: named, responseType, responseMessage },
    session,
  ) => {
    const view = new EventView(session);
    const event = view.find(eventFixtureId);
    const place = view.place(event, named);
    const { userAccountId } = place;
    refuseUnless([null, 'Yes', 'No', 'Maybe'].includes(responseType), 'This isn’t a valid answer');
    const mayAnswer = session.canActFor(userAccountId) || view.manages(event);
    refuseUnless(mayAnswer, 'You can only answer for yourself and your family');
    // Somebody of the family has answered since, while this one waited for a network.
    const isLate = view.calendar.hasNewer(session, wordOn('answer', place), place.respondedDate);
    if (isLate) return { eventUser: view.shownPlace(event, place) };

    view.insistMayAnswer(event, place, responseType);
    view.calendar.note(session, wordOn('answer', place));
    const fields = {
      responseType,
      responseMessage: stringOrEmpty(responseMessage),
      respondedDate: session.requestedAt,
    };
    const hasLooked = session.canActFor(userAccountId) && { lastViewedDate: Date.now() };
    // The event says of which answers its managers hear.
    const isHeard =
      responseType && (event.responseOptions?.[responseType]?.push ?? event.eventType === 'Fixture');
    const isOther = responseType !== place.responseType || !!view.calendar.answeredFor(event, place);
    const isNews = isHeard && isOther && isUpcoming(event);
    if (isNews && !view.manages(event)) {
      tellOfAnswer(session, view.calendar, event, userAccountId);
    }
    return answer(view, session, event, { ...place, ...fields, ...hasLooked });
  },

  acknowledgeSelection: ({ eventFixtureId, targetUserAccountId }, session) => {
    const view = new EventView(session);
    const event = view.find(eventFixtureId);
    const place = view.place(event, targetUserAccountId);
    const mayAnswer = session.canActFor(place.userAccountId) || view.manages(event);
    refuseUnless(mayAnswer, 'You can only answer for yourself and your family');
    refuseUnless(isSelected(place), 'You are not in the team any more');
    return answer(view, session, event, { ...place, acknowledgedSelection: Date.now() });
  },

  selectForEvent: ({ notifyUser, position, ...who }, session) =>
    markPlace(session, who, notifyUser, (place, mark, event, calendar) => {
      const { responseType, respondedDate, userAccountId } = place;
      // Who is picked has no answer any more: the coach has to know of the "No" first.
      const hasDeclined =
        responseType === 'No' &&
        event.eventType === 'Fixture' &&
        isUpcoming(event) &&
        !isSelected(place) &&
        calendar.hasNewer(session, wordOn('answer', place), respondedDate);
      const { firstName = '' } = session.world.personIn(session.club, userAccountId) ?? {};
      refuseUnless(!hasDeclined, `${firstName} has said “No” since, and isn’t in the team`);
      return {
        ...mark('selected', true),
        ...mark('draftSelection', false),
        position: position || place.position,
      };
    }),
  draftForEvent: ({ delete: remove, position, ...who }, session) =>
    markPlace(session, who, false, (place, mark, { eventType }) => ({
      // Another manager may have put them into the team meanwhile: as a draft it would stay hidden.
      ...(!(eventType === 'Fixture' && !remove && isSelected(place)) && mark('draftSelection', !remove)),
      position: position || place.position,
    })),
  dropFromEvent: ({ notifyUser, ...who }, session) =>
    markPlace(session, who, notifyUser, (_, mark) => {
      const dropped = mark('selected', false);
      return dropped && { ...dropped, ...mark('draftSelection', false), acknowledgedSelection: -1 };
    }),
  setEventUserType: ({ userType, player, ...who }, session) =>
    givePart(session, who, 'role', (place) => ({
      userType: userType === undefined ? place.userType : userType || null,
      player: player ?? place.player,
    })),
  userPosition: ({ position, ...who }, session) => givePart(session, who, 'position', () => ({ position })),

  addEventFixtureUser: ({ eventFixtureId, targetUserAccountId, sendPrompts }, session) => {
    const view = new EventView(session);
    const event = view.managed(eventFixtureId);
    const guest = member(session, targetUserAccountId, 'see');
    refuseUnless(!guest.waiting, 'There is no such member');
    const known = view.calendar.placesOf(event).get(guest.userAccountId);
    const said = put(view, event, known ?? inviteByName(view, session, event, guest));
    if (sendPrompts && !known) {
      tell(view, session, event, 'invited', { userIds: [guest.userAccountId] });
    }
    return said;
  },
  removeEventFixtureUser: ({ eventFixtureId, targetUserAccountId }, session) => {
    const view = new EventView(session);
    const event = view.managed(eventFixtureId);
    const eventUser = view.place(event, targetUserAccountId);
    view.calendar.uninvite(event, [eventUser.userAccountId]);
    tellInvited(view, session, touch(view, event), [eventUser.userAccountId]);
    return { eventUser };
  },

  teamConfirmed: ({ eventFixtureId }, session) => {
    const view = new EventView(session);
    const event = view.managed(eventFixtureId);
    const places = view.calendar.placesOf(event);
    // Who has said "No" since they were drafted stays in the draft: a manager has to see that first.
    const hasDeclined = ({ responseType, respondedDate = -1, draftSelection = -1 }: EventUser) =>
      event.eventType === 'Fixture' &&
      isUpcoming(event) &&
      responseType === 'No' &&
      respondedDate > draftSelection;
    const drafted = [...places.values()].filter(
      (place) => isDraftSelected(place) && (isSelected(place) || !hasDeclined(place)),
    );
    joinChat(
      session,
      event,
      drafted.map(({ userAccountId }) => userAccountId),
    );
    for (const place of drafted) {
      places.set(place.userAccountId, { ...place, selected: Date.now(), draftSelection: -1 });
      view.calendar.note(session, wordOn('selected', place));
    }
    const team = [...places.values()].filter(isSelected).map(({ userAccountId }) => userAccountId);
    tell(view, session, event, 'selected', { userIds: team });
    return { eventFixture: view.show(touch(view, event, { teamConfirmed: Date.now() })) };
  },

  resetEventUsers: async ({ eventFixtureIds, eventTypes = [], contactLabelIds = [] }, session) => {
    refuseLongList(eventFixtureIds ?? [], MAX_EVENTS_PER_REQUEST);
    const view = new EventView(session);
    eventFixtureIds?.forEach((id) => view.find(id));
    const isAsked = (event: KeptEvent) =>
      eventFixtureIds?.some((id) => matchesId(id, event.eventFixtureId)) ??
      (isUpcoming(event) &&
        eventTypes.includes(event.eventType) &&
        event.contactLabelIds.some((team) => contactLabelIds.some((id) => matchesId(id, team))));
    const asked = view.seen().filter((event) => isExistingEvent(event) && isAsked(event));
    const events = asked.filter((event) => view.manages(event));
    // Among all of a team's events some may be others' to look after.
    const isAllowed = eventFixtureIds ? events.length === asked.length : events.length || !asked.length;
    refuseUnless(isAllowed, 'Only managers of the team can do this');
    const sold = soldPlaces(view.calendar);
    for (const { eventFixtureId } of events) {
      // A large club has a whole season of them, and others are answered meanwhile.
      await setImmediate();
      const event = view.calendar.events.get(eventFixtureId);
      if (!event || !isExistingEvent(event)) continue;
      const before = view.calendar.placesOf(event);
      const knew =
        event.eventType === 'Fixture' && isUpcoming(event) && view.calendar.isVisibleToInvitees(event);
      const members = membersOn(session, event.contactLabelIds, event.eventType === 'Social');
      const isMember = new Set(members.map(({ userAccountId }) => userAccountId));
      const paid = sold.get(event.eventFixtureId)?.paid;
      // What was paid for stays, and so does who was there.
      const guests = [...before.values()].filter(
        (place) =>
          !isMember.has(place.userAccountId) &&
          (paid?.get(place.userAccountId) || (!isUpcoming(event) && isSelected(place))),
      );
      const kept = guests.map((place) => ({ ...place, roleInTeam: 'Guest' }));
      const invited = view.calendar.inviteMembers(event, members, kept);
      const left = [...before.keys()].filter((id) => !invited.has(id));
      // A guest was told to be in the team.
      const dropped = knew ? left.filter((id) => isSelected(before.get(id))) : [];
      if (dropped.length) {
        tell(view, session, event, 'dropped', { userIds: dropped });
      }
      tellInvited(view, session, touch(view, event), left);
    }
    return { eventFixtureIds: events.map(({ eventFixtureId }) => eventFixtureId) };
  },

  getPlayerSelection: ({ eventFixtureId }, session) => {
    const view = new EventView(session);
    const event = view.managed(eventFixtureId);
    const zone = session.clubRecord.timezone;
    const date = ({ startDate }: KeptEvent) => DateTime.fromMillis(startDate, { zone }).toISODate();
    const others = [...view.calendar.events.values()].filter(
      (other) =>
        other !== event &&
        isExistingEvent(other) &&
        other.eventType === 'Fixture' &&
        date(other) === date(event) &&
        view.sees(other),
    );
    const find = (isPicked: (place?: EventUser) => boolean) => {
      const lists: Record<string, EventFixture[]> = {};
      for (const id of view.calendar.placesOf(event).keys()) {
        const found = others.filter((other) => isPicked(view.calendar.placesOf(other).get(id)));
        if (found.length) {
          lists[id] = found.map((other) => view.show(other));
        }
      }
      return lists;
    };
    return { selectedSameDay: find(isSelected), draftedSameDay: find(isDraftSelected) };
  },

  usersSelectedEvents: ({ targetUserAccountId, startDate, endDate }, session) => {
    const view = new EventView(session);
    const { userAccountId } = member(session, targetUserAccountId, 'see');
    const events = [...view.calendar.events.values()].filter(
      (event) =>
        isExistingEvent(event) &&
        event.startDate >= startDate &&
        event.startDate <= endDate &&
        isSelected(view.calendar.placesOf(event).get(userAccountId)) &&
        view.sees(event),
    );
    // Of others, who played is known to everybody who may see the team.
    const places = events.flatMap(
      (event) => view.invited(event).find((place) => place.userAccountId === userAccountId) ?? [],
    );
    return { selectedEventUsers: places.filter(isSelected) };
  },
};

/** A member of another team comes as a guest: the role on their own team says nothing about this event. */
function inviteByName(
  { calendar }: EventView,
  session: Session,
  event: KeptEvent,
  member: Member,
): EventUser {
  const place = { ...calendar.add(event, member), player: true };
  const isOnTeam = membersOn(session, event.contactLabelIds, event.eventType === 'Social').some(
    ({ userAccountId }) => userAccountId === member.userAccountId,
  );
  return isOnTeam ? place : { ...place, roleInTeam: 'Guest' };
}

/** Whoever manages the event, or answers for the same child, sees what was said. */
function answer(view: EventView, session: Session, event: KeptEvent, place: EventUser) {
  const said = put(view, event, place);
  readQuestions(view, session, event);
  const { userAccountId } = place;
  const { guardianIds = [] } = session.world.membership(session.club, userAccountId) ?? {};
  const managers = concerned(view, session, event).filter(
    (id) => session.world.accounts.has(id) && runs(session, event, id),
  );
  session.push('pushEventUpdate', { eventFixture: told(current(view, event)) }, [
    ...managers,
    ...guardianIds,
    userAccountId,
  ]);
  return said;
}

/** Open apps ask anew who is invited. It leaves the calendars of those who aren't any more. */
function tellInvited(view: EventView, session: Session, event: KeptEvent, left: readonly number[]): void {
  leaveChat(session, event, left);
  if (left.length) {
    takeBackQuestions(view.calendar, event);
  }
  const people = concerned(view, session, event);
  session.push('pushEventUpdate', { eventFixture: told(event) }, people);
  hideFrom(left, people, view, session, event);
}

const wordOn = (what: string, { eventFixtureId, userAccountId }: EventUser) =>
  `${what} ${eventFixtureId} ${userAccountId}`;

interface Who {
  eventFixtureId: UntrustedId;
  targetUserAccountId: UntrustedId;
}
type Fields = (place: EventUser) => Partial<EventUser> | undefined;
type Mark = 'selected' | 'draftSelection';
/** Makes a mark or takes it back, unless somebody did so since. */
type Marking = (mark: Mark, isMade: boolean) => Partial<EventUser> | undefined;

/** Picks people, or marks who is there. */
function markPlace(
  session: Session,
  who: Who,
  isTold: boolean,
  fields: (
    place: EventUser,
    mark: Marking,
    event: KeptEvent,
    calendar: Calendar,
  ) => Partial<EventUser> | undefined,
) {
  const view = new EventView(session);
  const { calendar } = view;
  const event = view.registered(who.eventFixtureId);
  return changePlace(view, session, event, who, isTold, (place) => {
    const mark: Marking = (name, isMade) => {
      const word = wordOn(name, place);
      if (calendar.hasNewer(session, word, place[name])) return undefined;
      calendar.note(session, word);
      return { [name]: isMade ? session.requestedAt : -1 };
    };
    return fields(place, mark, event, calendar);
  });
}

/** Says what somebody does there, unless another manager has said something else since. */
function givePart(session: Session, who: Who, part: string, fields: Fields) {
  const view = new EventView(session);
  return changePlace(view, session, view.managed(who.eventFixtureId), who, false, (place) => {
    const word = wordOn(part, place);
    if (view.calendar.hasNewer(session, word)) return undefined;
    view.calendar.note(session, word);
    return fields(place);
  });
}

function changePlace(
  view: EventView,
  session: Session,
  event: KeptEvent,
  { targetUserAccountId }: Who,
  isTold: boolean,
  fields: Fields,
) {
  const place = view.place(event, targetUserAccountId);
  const changed = { ...place, ...fields(place) };
  // Who is marked as present at a training knows that.
  if (isTold && event.eventType === 'Fixture') {
    tellOfPick(view, session, event, place);
  }
  if (isSelected(changed) && !isSelected(place)) {
    joinChat(session, event, [place.userAccountId]);
  }
  const said = put(view, event, changed);
  if (isSelected(place) && !isSelected(changed)) {
    leaveChat(session, event, [place.userAccountId]);
  }
  return said;
}

/** The team may have begun its chat before. */
function joinChat({ world }: Session, { conversationMap }: KeptEvent, userIds: readonly number[]): void {
  const chats = chatsOf(world);
  const chat = chats.all.get(conversationMap?.SelectedTeam ?? 0);
  if (chat) {
    for (const id of userIds) {
      chats.join(chat, id);
    }
  }
}

function put(view: EventView, event: KeptEvent, eventUser: EventUser): { eventUser: EventUser } {
  view.calendar.placesOf(event).set(eventUser.userAccountId, eventUser);
  touch(view, event);
  return { eventUser: view.shownPlace(event, eventUser) };
}

const current = ({ calendar }: EventView, { eventFixtureId }: KeptEvent) =>
  calendar.events.get(eventFixtureId) as KeptEvent;

/** The next sync brings it. */
function touch(view: EventView, event: KeptEvent, fields: Partial<KeptEvent> = {}): KeptEvent {
  const touched = { ...sameWith(current(view, event), now(view)), ...fields };
  view.calendar.events.set(event.eventFixtureId, touched);
  return touched;
}
