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
import { soldPlacesByEvent } from '../payments/invoices/places';
import { matchesId } from '../record-access';
import { refuseLongList } from '../shapes';
import { stringOrEmpty } from '../values';
import type { Member } from '../world';
import { markQuestionsAsRead, nextEditedDate, removeFromCalendars, userIdsWithEvent } from './events';
import { notifyOfAnswer, removeEventQuestions } from './reminders';
import {
  type Calendar,
  isEventManager,
  membersOfTeams,
  removeFromEventChat,
  sendableEvent,
  type StoredEvent,
  withEditedDate,
} from './state';
import { announceSelectionLater, sendEventNews } from './tell';
import { EventView } from './view';

const MOST_AHEAD = 100;

export const invitedHandlers: Handlers<EventsMethods> = {
  eventFixtureUsers: ({ eventFixtureId, isOpened }, session) => {
    const view = new EventView(session);
    const event = view.find(eventFixtureId);
    const places = view.calendar.inviteesOf(event);
    // Parents look at the event for their children, too, so mark it as viewed for the whole family.
    const readers = isOpened
      ? [...places.values()].filter((place) => session.canActFor(place.userAccountId))
      : [];
    for (const place of readers) {
      places.set(place.userAccountId, { ...place, lastViewedDate: Date.now() });
    }
    return { eventFixtureId: event.eventFixtureId, eventUsers: view.visibleInvitees(event) };
  },

  eventFixturesUsers: ({ eventFixtureIds, ahead }, session) => {
    refuseLongList(eventFixtureIds, MAX_EVENTS_PER_REQUEST);
    const view = new EventView(session);
    // Events that the person can’t see get an empty list, because the app may still ask about them.
    const seen = view.visibleEvents();
    const lists = [...new Set(eventFixtureIds)].flatMap((id) => {
      const event = seen.find((one) => matchesId(id, one.eventFixtureId));
      if (!event) return [[id, []]];
      // When the app starts, it loads the lists of many events in advance. Long lists are left out then. The app loads
      // them when the event is on the screen.
      const isLong = ahead && view.calendar.inviteesOf(event).size > MOST_AHEAD;
      return isLong ? [] : [[id, view.visibleInvitees(event)]];
    });
    return { eventUsersMap: Object.fromEntries(lists) };
  },

  respondToEvent: (
    { eventFixtureId, targetUserAccountId: named, responseType, responseMessage },
    session,
  ) => {
    const view = new EventView(session);
    const event = view.find(eventFixtureId);
    const place = view.findInvitee(event, named);
    const { userAccountId } = place;
    refuseUnless([null, 'Yes', 'No', 'Maybe'].includes(responseType), 'This isn’t a valid answer');
    const mayAnswer = session.canActFor(userAccountId) || view.canManage(event);
    refuseUnless(mayAnswer, 'You can only answer for yourself and your family');
    // Another member of the family has answered later, while this answer was waiting for a network.
    const isLate = view.calendar.hasNewerChange(session, wordOn('answer', place), place.respondedDate);
    if (isLate) return { eventUser: view.visibleInvitee(event, place) };

    view.refuseUnlessCanAnswer(event, place, responseType);
    view.calendar.recordChange(session, wordOn('answer', place));
    const fields = {
      responseType,
      responseMessage: stringOrEmpty(responseMessage),
      respondedDate: session.requestedAt,
    };
    const hasLooked = session.canActFor(userAccountId) && { lastViewedDate: Date.now() };
    // The event’s settings say which answers its managers are notified about.
    const isHeard =
      responseType && (event.responseOptions?.[responseType]?.push ?? event.eventType === 'Fixture');
    const isOther =
      responseType !== place.responseType || !!view.calendar.startOfOutdatedAnswer(event, place);
    const isNews = isHeard && isOther && isUpcoming(event);
    if (isNews && !view.canManage(event)) {
      notifyOfAnswer(session, view.calendar, event, userAccountId);
    }
    return answer(view, session, event, { ...place, ...fields, ...hasLooked });
  },

  acknowledgeSelection: ({ eventFixtureId, targetUserAccountId }, session) => {
    const view = new EventView(session);
    const event = view.find(eventFixtureId);
    const place = view.findInvitee(event, targetUserAccountId);
    const mayAnswer = session.canActFor(place.userAccountId) || view.canManage(event);
    refuseUnless(mayAnswer, 'You can only answer for yourself and your family');
    refuseUnless(isSelected(place), 'You aren’t in the team any more');
    return answer(view, session, event, { ...place, acknowledgedSelection: Date.now() });
  },

  selectForEvent: ({ notifyUser, position, ...who }, session) =>
    markPlace(session, who, notifyUser, (place, mark, event, calendar) => {
      const { responseType, respondedDate, userAccountId } = place;
      // Selecting players hides their answer. So a manager who hasn’t seen a new “No” can’t select this player.
      const hasDeclined =
        responseType === 'No' &&
        event.eventType === 'Fixture' &&
        isUpcoming(event) &&
        !isSelected(place) &&
        calendar.hasNewerChange(session, wordOn('answer', place), respondedDate);
      const { firstName = '' } = session.world.personIn(session.club, userAccountId) ?? {};
      refuseUnless(!hasDeclined, `${firstName} has said “No” in the meantime and isn’t in the team`);
      return {
        ...mark('selected', true),
        ...mark('draftSelection', false),
        position: position || place.position,
      };
    }),
  draftForEvent: ({ delete: remove, position, ...who }, session) =>
    markPlace(session, who, false, (place, mark, { eventType }) => ({
      // If another manager has already selected this player, don’t put them back into the draft. That would hide the
      // selection again.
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
    const event = view.findManaged(eventFixtureId);
    const guest = member(session, targetUserAccountId, 'see');
    refuseUnless(!guest.waiting, 'We can’t find this member');
    const known = view.calendar.inviteesOf(event).get(guest.userAccountId);
    const said = put(view, event, known ?? inviteByName(view, session, event, guest));
    if (sendPrompts && !known) {
      sendEventNews(view, session, event, 'invited', { userIds: [guest.userAccountId] });
    }
    return said;
  },
  removeEventFixtureUser: ({ eventFixtureId, targetUserAccountId }, session) => {
    const view = new EventView(session);
    const event = view.findManaged(eventFixtureId);
    const eventUser = view.findInvitee(event, targetUserAccountId);
    view.calendar.uninvite(event, [eventUser.userAccountId]);
    tellInvited(view, session, touch(view, event), [eventUser.userAccountId]);
    return { eventUser };
  },

  teamConfirmed: ({ eventFixtureId }, session) => {
    const view = new EventView(session);
    const event = view.findManaged(eventFixtureId);
    const places = view.calendar.inviteesOf(event);
    // Players who have said “No” since they were drafted stay in the draft, so that a manager notices it.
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
      view.calendar.recordChange(session, wordOn('selected', place));
    }
    const team = [...places.values()].filter(isSelected).map(({ userAccountId }) => userAccountId);
    sendEventNews(view, session, event, 'selected', { userIds: team });
    return { eventFixture: view.show(touch(view, event, { teamConfirmed: Date.now() })) };
  },

  resetEventUsers: async ({ eventFixtureIds, eventTypes = [], contactLabelIds = [] }, session) => {
    refuseLongList(eventFixtureIds ?? [], MAX_EVENTS_PER_REQUEST);
    const view = new EventView(session);
    eventFixtureIds?.forEach((id) => view.find(id));
    const isAsked = (event: StoredEvent) =>
      eventFixtureIds?.some((id) => matchesId(id, event.eventFixtureId)) ??
      (isUpcoming(event) &&
        eventTypes.includes(event.eventType) &&
        event.contactLabelIds.some((team) => contactLabelIds.some((id) => matchesId(id, team))));
    const asked = view.visibleEvents().filter((event) => isExistingEvent(event) && isAsked(event));
    const events = asked.filter((event) => view.canManage(event));
    // If the request asks for all events of a team, some may belong to other managers. These are left out.
    const isAllowed = eventFixtureIds ? events.length === asked.length : events.length || !asked.length;
    refuseUnless(isAllowed, 'Only managers of the team can do this');
    const sold = soldPlacesByEvent(view.calendar);
    for (const { eventFixtureId } of events) {
      // A whole season of a large club takes long, so let other requests run in between.
      await setImmediate();
      const event = view.calendar.events.get(eventFixtureId);
      if (!event || !isExistingEvent(event)) continue;
      const before = view.calendar.inviteesOf(event);
      const knew =
        event.eventType === 'Fixture' && isUpcoming(event) && view.calendar.isVisibleToInvitees(event);
      const members = membersOfTeams(session, event.contactLabelIds, event.eventType === 'Social');
      const isMember = new Set(members.map(({ userAccountId }) => userAccountId));
      const paid = sold.get(event.eventFixtureId)?.paymentTimes;
      // People who have paid stay invited, and so do those who were at a past event.
      const guests = [...before.values()].filter(
        (place) =>
          !isMember.has(place.userAccountId) &&
          (paid?.get(place.userAccountId) || (!isUpcoming(event) && isSelected(place))),
      );
      const kept = guests.map((place) => ({ ...place, roleInTeam: 'Guest' }));
      const invited = view.calendar.replaceInvitees(event, members, kept);
      const left = [...before.keys()].filter((id) => !invited.has(id));
      // Guests who had been selected have to know that they no longer are.
      const dropped = knew ? left.filter((id) => isSelected(before.get(id))) : [];
      if (dropped.length) {
        sendEventNews(view, session, event, 'dropped', { userIds: dropped });
      }
      tellInvited(view, session, touch(view, event), left);
    }
    return { eventFixtureIds: events.map(({ eventFixtureId }) => eventFixtureId) };
  },

  getPlayerSelection: ({ eventFixtureId }, session) => {
    const view = new EventView(session);
    const event = view.findManaged(eventFixtureId);
    const zone = session.clubRecord.timezone;
    const date = ({ startDate }: StoredEvent) => DateTime.fromMillis(startDate, { zone }).toISODate();
    const others = [...view.calendar.events.values()].filter(
      (other) =>
        other !== event &&
        isExistingEvent(other) &&
        other.eventType === 'Fixture' &&
        date(other) === date(event) &&
        view.canSee(other),
    );
    const find = (isPicked: (place?: EventUser) => boolean) => {
      const lists: Record<string, EventFixture[]> = {};
      for (const id of view.calendar.inviteesOf(event).keys()) {
        const found = others.filter((other) => isPicked(view.calendar.inviteesOf(other).get(id)));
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
        isSelected(view.calendar.inviteesOf(event).get(userAccountId)) &&
        view.canSee(event),
    );
    // People who aren’t managers only learn who was selected if the team is visible to them.
    const places = events.flatMap(
      (event) => view.visibleInvitees(event).find((place) => place.userAccountId === userAccountId) ?? [],
    );
    return { selectedEventUsers: places.filter(isSelected) };
  },
};

/** Invites a member to an event. A member of another team is a guest, because their role there doesn’t matter here. */
function inviteByName(
  { calendar }: EventView,
  session: Session,
  event: StoredEvent,
  member: Member,
): EventUser {
  const place = { ...calendar.addInvitee(event, member), player: true };
  const isOnTeam = membersOfTeams(session, event.contactLabelIds, event.eventType === 'Social').some(
    ({ userAccountId }) => userAccountId === member.userAccountId,
  );
  return isOnTeam ? place : { ...place, roleInTeam: 'Guest' };
}

/** Stores an answer, and shows it at once to the event’s managers and to the person’s family. */
function answer(view: EventView, session: Session, event: StoredEvent, place: EventUser) {
  const said = put(view, event, place);
  markQuestionsAsRead(view, session, event);
  const { userAccountId } = place;
  const { guardianIds = [] } = session.world.membership(session.club, userAccountId) ?? {};
  const managers = userIdsWithEvent(view, session, event).filter(
    (id) => session.world.accounts.has(id) && isEventManager(session, event, id),
  );
  session.push('pushEventUpdate', { eventFixture: sendableEvent(current(view, event)) }, [
    ...managers,
    ...guardianIds,
    userAccountId,
  ]);
  return said;
}

/** Makes open apps load again who is invited, and removes the event from the calendars of people who no longer are. */
function tellInvited(view: EventView, session: Session, event: StoredEvent, left: readonly number[]): void {
  removeFromEventChat(session, event, left);
  if (left.length) {
    removeEventQuestions(view.calendar, event);
  }
  const people = userIdsWithEvent(view, session, event);
  session.push('pushEventUpdate', { eventFixture: sendableEvent(event) }, people);
  removeFromCalendars(left, people, view, session, event);
}

const wordOn = (what: string, { eventFixtureId, userAccountId }: EventUser) =>
  `${what} ${eventFixtureId} ${userAccountId}`;

interface Who {
  eventFixtureId: UntrustedId;
  targetUserAccountId: UntrustedId;
}
type Fields = (place: EventUser) => Partial<EventUser> | undefined;
type Mark = 'selected' | 'draftSelection';
/** Sets or removes a mark, unless somebody has changed it since the request was made. */
type Marking = (mark: Mark, isMade: boolean) => Partial<EventUser> | undefined;

/** Selects players for a match, or marks who is present at another event. */
function markPlace(
  session: Session,
  who: Who,
  isTold: boolean,
  fields: (
    place: EventUser,
    mark: Marking,
    event: StoredEvent,
    calendar: Calendar,
  ) => Partial<EventUser> | undefined,
) {
  const view = new EventView(session);
  const { calendar } = view;
  const event = view.findToMarkPresence(who.eventFixtureId);
  return changePlace(view, session, event, who, isTold, (place) => {
    const mark: Marking = (name, isMade) => {
      const word = wordOn(name, place);
      if (calendar.hasNewerChange(session, word, place[name])) return undefined;
      calendar.recordChange(session, word);
      return { [name]: isMade ? session.requestedAt : -1 };
    };
    return fields(place, mark, event, calendar);
  });
}

/** Changes somebody’s role or position at an event, unless another manager has changed it since. */
function givePart(session: Session, who: Who, part: string, fields: Fields) {
  const view = new EventView(session);
  return changePlace(view, session, view.findManaged(who.eventFixtureId), who, false, (place) => {
    const word = wordOn(part, place);
    if (view.calendar.hasNewerChange(session, word)) return undefined;
    view.calendar.recordChange(session, word);
    return fields(place);
  });
}

function changePlace(
  view: EventView,
  session: Session,
  event: StoredEvent,
  { targetUserAccountId }: Who,
  isTold: boolean,
  fields: Fields,
) {
  const place = view.findInvitee(event, targetUserAccountId);
  const changed = { ...place, ...fields(place) };
  // People who are marked as present at a training don’t need a message about it.
  if (isTold && event.eventType === 'Fixture') {
    announceSelectionLater(view, session, event, place);
  }
  if (isSelected(changed) && !isSelected(place)) {
    joinChat(session, event, [place.userAccountId]);
  }
  const said = put(view, event, changed);
  if (isSelected(place) && !isSelected(changed)) {
    removeFromEventChat(session, event, [place.userAccountId]);
  }
  return said;
}

/** Adds selected players to the team’s chat for this match, if there is one. */
function joinChat({ world }: Session, { conversationMap }: StoredEvent, userIds: readonly number[]): void {
  const chats = chatsOf(world);
  const chat = chats.all.get(conversationMap?.SelectedTeam ?? 0);
  if (chat) {
    for (const id of userIds) {
      chats.addMember(chat, id);
    }
  }
}

function put(view: EventView, event: StoredEvent, eventUser: EventUser): { eventUser: EventUser } {
  view.calendar.inviteesOf(event).set(eventUser.userAccountId, eventUser);
  touch(view, event);
  return { eventUser: view.visibleInvitee(event, eventUser) };
}

const current = ({ calendar }: EventView, { eventFixtureId }: StoredEvent) =>
  calendar.events.get(eventFixtureId) as StoredEvent;

/** Marks the event as changed, so that the next sync sends it. */
function touch(view: EventView, event: StoredEvent, fields: Partial<StoredEvent> = {}): StoredEvent {
  const touched = { ...withEditedDate(current(view, event), nextEditedDate(view)), ...fields };
  view.calendar.events.set(event.eventFixtureId, touched);
  return touched;
}
