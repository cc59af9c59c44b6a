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
import { member as openMember } from '../contacts/record-access';
import {
  type HandlerRequest,
  type Handlers,
  refuseUnless,
  type Session,
  type UntrustedId,
} from '../handlers';
import { soldPlacesByEvent } from '../payments/invoices/places';
import { matchesId } from '../record-access';
import { refuseLongList } from '../shapes';
import { stringOrEmpty } from '../values';
import type { Member } from '../world';
import { removeFromEventChat } from './event-chats';
import {
  createPaidAmountLookup,
  markQuestionsAsRead,
  nextEditedDate,
  removeFromCalendars,
  userIdsWithEvent,
} from './events';
import { dutyOf } from './letters';
import { notifyOfAnswer, notifyOfChangedAnswer, notifyOfDutyLater, removeEventQuestions } from './reminders';
import { isEventManager, sendableEvent, type StoredEvent, withEditedDate } from './state';
import { announceSelectionLater, sendEventNews } from './tell';
import { EventView } from './view';

/**
 * The app loads the lists of invited people in advance, so that events open quickly. A list with more people than this
 * is only loaded when somebody opens the event.
 */
const MAX_PRELOADED_INVITEES = 100;

export const invitedHandlers: Handlers<EventsMethods> = {
  eventFixtureUsers: ({ eventFixtureId, isOpened }, session) => {
    const view = new EventView(session);
    const event = view.find(eventFixtureId);
    if (isOpened) {
      markAsViewed(view, session, event);
    }
    return { eventFixtureId: event.eventFixtureId, eventUsers: view.visibleInvitees(event) };
  },

  eventFixturesUsers: ({ eventFixtureIds, ahead: isPreloading }, session) => {
    refuseLongList(eventFixtureIds, MAX_EVENTS_PER_REQUEST);
    const view = new EventView(session);
    const visibleEvents = view.visibleEvents();
    const lists = [...new Set(eventFixtureIds)].flatMap((requestedId) => {
      const event = visibleEvents.find(({ eventFixtureId }) => matchesId(requestedId, eventFixtureId));
      // The app may ask about an event that the person can’t see any more. The answer is then an empty list.
      if (!event) return [[requestedId, []]];

      const isLong = view.calendar.inviteesOf(event).size > MAX_PRELOADED_INVITEES;
      return isPreloading && isLong ? [] : [[requestedId, view.visibleInvitees(event)]];
    });
    return { eventUsersMap: Object.fromEntries(lists) };
  },

  respondToEvent: (request, session) => {
    const { responseType } = request;
    const view = new EventView(session);
    const event = view.find(request.eventFixtureId);
    const invitee = view.findInvitee(event, request.targetUserAccountId);
    refuseUnless([null, 'Yes', 'No', 'Maybe'].includes(responseType), 'This isn’t a valid answer');
    refuseToAnswerForStrangers(view, session, event, invitee);

    // This answer may have waited on a device without a network. If another member of the family has answered since,
    // the later answer stays.
    const answerKey = changeKeyOf('answer', invitee);
    const isOutdated = view.calendar.hasNewerChange(session, answerKey, invitee.respondedDate);
    if (isOutdated) return { eventUser: view.visibleInvitee(event, invitee) };

    view.refuseUnlessCanAnswer(event, invitee, responseType);
    view.calendar.recordChange(session, answerKey);
    if (isNewsForManagers(view, session, event, invitee, responseType)) {
      notifyOfAnswer(session, view.calendar, event, invitee.userAccountId);
    }
    if (isNewsForFamily(session, invitee, responseType)) {
      notifyOfChangedAnswer(session, event, invitee.userAccountId, responseType);
    }
    const changedInvitee: EventUser = {
      ...invitee,
      responseType,
      responseMessage: stringOrEmpty(request.responseMessage),
      respondedDate: session.requestedAt,
    };
    if (session.canActFor(invitee.userAccountId)) {
      changedInvitee.lastViewedDate = Date.now();
    }
    return storeAnswer(view, session, event, changedInvitee);
  },

  acknowledgeSelection: ({ eventFixtureId, targetUserAccountId }, session) => {
    const view = new EventView(session);
    const event = view.find(eventFixtureId);
    const invitee = view.findInvitee(event, targetUserAccountId);
    refuseToAnswerForStrangers(view, session, event, invitee);
    refuseUnless(isSelected(invitee), 'You aren’t in the team any more');
    return storeAnswer(view, session, event, { ...invitee, acknowledgedSelection: Date.now() });
  },

  selectForEvent: ({ notifyUser, position, ...target }, session) => {
    const { view, event, invitee } = openToSelect(session, target);
    refuseToSelectDeclined(view, session, event, invitee);
    const changes = {
      ...recordSelectionChange(view, session, invitee, 'selected', true),
      ...recordSelectionChange(view, session, invitee, 'draftSelection', false),
      position: position || invitee.position,
    };
    return changeInvitee(view, session, event, invitee, changes, notifyUser);
  },

  draftForEvent: ({ delete: isRemoved, position, ...target }, session) => {
    const { view, event, invitee } = openToSelect(session, target);
    const isDrafted = !isRemoved;
    // A player who was already selected by another manager stays selected. Back in the draft, the player would no
    // longer see the selection.
    const wouldHideSelection = isDrafted && event.eventType === 'Fixture' && isSelected(invitee);
    const draftChange = wouldHideSelection
      ? undefined
      : recordSelectionChange(view, session, invitee, 'draftSelection', isDrafted);
    const changes = { ...draftChange, position: position || invitee.position };
    return changeInvitee(view, session, event, invitee, changes);
  },

  dropFromEvent: ({ notifyUser, ...target }, session) => {
    const { view, event, invitee } = openToSelect(session, target);
    const selectionChange = recordSelectionChange(view, session, invitee, 'selected', false);
    const changes = selectionChange
      ? {
          ...selectionChange,
          ...recordSelectionChange(view, session, invitee, 'draftSelection', false),
          acknowledgedSelection: -1,
        }
      : undefined;
    return changeInvitee(view, session, event, invitee, changes, notifyUser);
  },

  setEventUserType: ({ userType, player, ...target }, session) =>
    changeUnlessOutdated(session, target, 'role', (invitee) => ({
      userType: userType === undefined ? invitee.userType : userType || null,
      player: player ?? invitee.player,
    })),

  userPosition: ({ position, ...target }, session) =>
    changeUnlessOutdated(session, target, 'position', () => ({ position })),

  addEventFixtureUser: ({ eventFixtureId, targetUserAccountId, sendPrompts }, session) => {
    const view = new EventView(session);
    const event = view.findManaged(eventFixtureId);
    const member = openMember(session, targetUserAccountId, 'see');
    refuseUnless(!member.waiting, 'We can’t find this member');

    const { userAccountId } = member;
    const existingInvitee = view.calendar.inviteesOf(event).get(userAccountId);
    const reply = storeInvitee(view, event, existingInvitee ?? inviteMember(view, event, member));
    if (sendPrompts && !existingInvitee) {
      sendEventNews(view, session, event, 'invited', { userIds: [userAccountId] });
    }
    return reply;
  },

  removeEventFixtureUser: ({ eventFixtureId, targetUserAccountId }, session) => {
    const view = new EventView(session);
    const event = view.findManaged(eventFixtureId);
    const eventUser = view.findInvitee(event, targetUserAccountId);
    const removedUserIds = [eventUser.userAccountId];
    view.calendar.uninvite(event, removedUserIds);
    if (isExpectedToCome(view, event, eventUser)) {
      sendEventNews(view, session, event, 'withdrawn', {
        userIds: removedUserIds,
        paidAmountOf: createPaidAmountLookup(session, event),
      });
    }
    announceNewInvitees(view, session, markAsEdited(view, event), removedUserIds);
    return { eventUser };
  },

  teamConfirmed: ({ eventFixtureId }, session) => {
    const view = new EventView(session);
    const event = view.findManaged(eventFixtureId);
    const invitees = view.calendar.inviteesOf(event);
    // A drafted player may have said “No” since. This player stays in the draft, so that a manager notices the answer.
    const draftedPlayers = [...invitees.values()].filter(
      (invitee) =>
        isDraftSelected(invitee) && (isSelected(invitee) || !hasDeclinedSinceDraft(event, invitee)),
    );
    addToEventChat(session, event, idsOf(draftedPlayers));
    for (const player of draftedPlayers) {
      invitees.set(player.userAccountId, { ...player, selected: Date.now(), draftSelection: -1 });
      view.calendar.recordChange(session, changeKeyOf('selected', player));
    }

    const team = [...invitees.values()].filter(isSelected);
    sendEventNews(view, session, event, 'selected', { userIds: idsOf(team) });
    return { eventFixture: view.show(markAsEdited(view, event, { teamConfirmed: Date.now() })) };
  },

  resetEventUsers: async (request, session) => {
    refuseLongList(request.eventFixtureIds ?? [], MAX_EVENTS_PER_REQUEST);
    const view = new EventView(session);
    const eventFixtureIds = findEventsToReset(view, request).map(({ eventFixtureId }) => eventFixtureId);
    const soldPlaces = soldPlacesByEvent(view.calendar);
    for (const eventFixtureId of eventFixtureIds) {
      // A whole season of a large club takes long, so let other requests run in between.
      await setImmediate();
      const event = view.calendar.events.get(eventFixtureId);
      if (event && isExistingEvent(event)) {
        resetInvitees(view, session, event, soldPlaces.get(eventFixtureId)?.paymentTimes);
      }
    }
    return { eventFixtureIds };
  },

  getPlayerSelection: ({ eventFixtureId }, session) => {
    const view = new EventView(session);
    const event = view.findManaged(eventFixtureId);
    const otherMatches = findOtherMatchesOnDay(view, session, event);
    const playerIds = [...view.calendar.inviteesOf(event).keys()];
    return {
      selectedSameDay: groupMatchesByPlayer(view, playerIds, otherMatches, isSelected),
      draftedSameDay: groupMatchesByPlayer(view, playerIds, otherMatches, isDraftSelected),
    };
  },

  usersSelectedEvents: ({ targetUserAccountId, startDate, endDate }, session) => {
    const view = new EventView(session);
    const { userAccountId } = openMember(session, targetUserAccountId, 'see');
    const events = [...view.calendar.events.values()].filter((event) => {
      const isInPeriod = event.startDate >= startDate && event.startDate <= endDate;
      if (!isInPeriod || !isExistingEvent(event)) return false;

      return isSelected(view.calendar.inviteesOf(event).get(userAccountId)) && view.canSee(event);
    });
    // Only managers can see who is selected before the team is published.
    const visibleEntries = events.flatMap(
      (event) => view.visibleInvitees(event).find((invitee) => invitee.userAccountId === userAccountId) ?? [],
    );
    return { selectedEventUsers: visibleEntries.filter(isSelected) };
  },
};

const idsOf = (invitees: readonly EventUser[]) => invitees.map(({ userAccountId }) => userAccountId);

/** Stores when somebody has looked at the event. If a parent looks at it, this also counts for their children. */
function markAsViewed({ calendar }: EventView, session: Session, event: StoredEvent): void {
  const invitees = calendar.inviteesOf(event);
  const family = [...invitees.values()].filter(({ userAccountId }) => session.canActFor(userAccountId));
  for (const invitee of family) {
    invitees.set(invitee.userAccountId, { ...invitee, lastViewedDate: Date.now() });
  }
}

function refuseToAnswerForStrangers(
  view: EventView,
  session: Session,
  event: StoredEvent,
  { userAccountId }: EventUser,
): void {
  const canAnswer = session.canActFor(userAccountId) || view.canManage(event);
  refuseUnless(canAnswer, 'You can only answer for yourself and your family');
}

/**
 * Whether an answer is reported to the event’s managers. This depends on the event’s settings for each kind of answer.
 */
function isNewsForManagers(
  view: EventView,
  session: Session,
  event: StoredEvent,
  invitee: EventUser,
  newAnswer: EventUser['responseType'],
): boolean {
  // An answer that a manager enters for a player is no news for the managers. But if managers answer for themselves or
  // their own child, the other managers have to know.
  const answersAsManager = view.canManage(event) && !session.canActFor(invitee.userAccountId);
  if (!newAnswer || !isUpcoming(event) || answersAsManager) return false;

  const isNotified = event.responseOptions?.[newAnswer]?.push ?? event.eventType === 'Fixture';
  const hasChanged =
    newAnswer !== invitee.responseType || !!view.calendar.startOfOutdatedAnswer(event, invitee);
  return isNotified && hasChanged;
}

/**
 * Whether an answer that the family has already given is changed. It is also news if somebody else answers before the
 * family, because the family is then no longer asked. This also goes for past events. Otherwise, a coach could make it
 * look as if a child who was hurt hadn’t been there.
 */
function isNewsForFamily(
  session: Session,
  { userAccountId, responseType: previousAnswer }: EventUser,
  newAnswer: EventUser['responseType'],
): boolean {
  const hasChanged = !!previousAnswer && newAnswer !== previousAnswer;
  const isByFamily = session.forMember(session.actingUserId).canActFor(userAccountId);
  const isAnsweredByOther = !previousAnswer && !!newAnswer && !isByFamily;
  return hasChanged || isAnsweredByOther;
}

/**
 * Whether somebody who is removed from an event probably wanted to come, and so has to know about it. Many families never
 * answer, but come to every training of their team.
 */
function isExpectedToCome({ calendar }: EventView, event: StoredEvent, invitee: EventUser): boolean {
  const { responseType, roleInTeam, userType } = invitee;
  const hasAnswered = ['Yes', 'Maybe'].includes(responseType ?? '');
  const hasDuty = !!dutyOf(userType ?? '') && responseType !== 'No';
  const comesWithoutAnswer =
    event.eventType === 'Training' &&
    responseType !== 'No' &&
    roleInTeam !== 'Guest' &&
    calendar.isAskedForAnswer(event, invitee);
  if (hasAnswered || hasDuty || comesWithoutAnswer || isSelected(invitee)) return true;

  const paidAt = soldPlacesByEvent(calendar)
    .get(event.eventFixtureId)
    ?.paymentTimes.get(invitee.userAccountId);
  return !!paidAt;
}

/** Invites a member to an event. Members of other teams are invited as guests. */
function inviteMember({ calendar }: EventView, event: StoredEvent, member: Member): EventUser {
  const invitee = { ...calendar.addInvitee(event, member), player: true };
  const isOnInvitedTeam = calendar
    .membersOfInvitedTeams(event)
    .some(({ userAccountId }) => userAccountId === member.userAccountId);
  return isOnInvitedTeam ? invitee : { ...invitee, roleInTeam: 'Guest' };
}

/** Stores an answer, and shows it at once to the event’s managers and to the person’s family. */
function storeAnswer(view: EventView, session: Session, event: StoredEvent, invitee: EventUser) {
  const { world, club } = session;
  const reply = storeInvitee(view, event, invitee);
  markQuestionsAsRead(view, session, event);

  const { userAccountId } = invitee;
  const { guardianIds = [] } = world.membership(club, userAccountId) ?? {};
  const managerIds = userIdsWithEvent(view, session, event).filter((id) =>
    isEventManager(session, event, id),
  );
  const eventFixture = sendableEvent(latestVersionOf(view, event));
  session.push('pushEventUpdate', { eventFixture }, [...managerIds, ...guardianIds, userAccountId]);
  return reply;
}

/**
 * Makes open apps load the new list of invited people. People who were removed from the list also leave the event’s
 * chat, and the event disappears from their calendars.
 */
function announceNewInvitees(
  view: EventView,
  session: Session,
  event: StoredEvent,
  removedUserIds: readonly number[],
): void {
  removeFromEventChat(session, event, removedUserIds);
  if (removedUserIds.length) {
    removeEventQuestions(view.calendar, event);
  }
  const userIds = userIdsWithEvent(view, session, event);
  session.push('pushEventUpdate', { eventFixture: sendableEvent(event) }, userIds);
  removeFromCalendars(view, session, event, removedUserIds, userIds);
}

/**
 * The key under which the calendar stores when a part of somebody’s invitation last changed. Requests that were made
 * before this change are ignored.
 */
const changeKeyOf = (
  changedPart: 'answer' | 'role' | 'position' | SelectionField,
  { eventFixtureId, userAccountId }: EventUser,
) => `${changedPart} ${eventFixtureId} ${userAccountId}`;

/** The invited person whom a request is about. */
interface InviteeTarget {
  eventFixtureId: UntrustedId;
  targetUserAccountId: UntrustedId;
}

/**
 * Finds the event and the invited person that a request names, if the signed-in person may select players or mark who
 * is present.
 */
function openToSelect(session: Session, { eventFixtureId, targetUserAccountId }: InviteeTarget) {
  const view = new EventView(session);
  const event = view.findToMarkPresence(eventFixtureId);
  return { view, event, invitee: view.findInvitee(event, targetUserAccountId) };
}

/**
 * Refuses to select a player who has said “No” since the manager made this request. Selecting the player would hide
 * this answer.
 */
function refuseToSelectDeclined(
  { calendar }: EventView,
  session: Session,
  event: StoredEvent,
  invitee: EventUser,
): void {
  const { responseType, respondedDate, userAccountId } = invitee;
  const isFutureMatch = event.eventType === 'Fixture' && isUpcoming(event);
  const hasDeclined = responseType === 'No' && !isSelected(invitee);
  const hasUnseenNo =
    isFutureMatch &&
    hasDeclined &&
    calendar.hasNewerChange(session, changeKeyOf('answer', invitee), respondedDate);
  const { firstName = '' } = session.world.personIn(session.club, userAccountId) ?? {};
  refuseUnless(!hasUnseenNo, `${firstName} has said “No” in the meantime and isn’t in the team`);
}

/** The fields that say when somebody was selected, for the team or for the manager’s draft of it. */
type SelectionField = 'selected' | 'draftSelection';

/**
 * Stores that a manager has selected or dropped a player, and returns the changed field. Returns undefined if another
 * manager has changed the selection since this request was made.
 */
function recordSelectionChange(
  { calendar }: EventView,
  session: Session,
  invitee: EventUser,
  field: SelectionField,
  isChosen: boolean,
): Partial<EventUser> | undefined {
  const changeKey = changeKeyOf(field, invitee);
  if (calendar.hasNewerChange(session, changeKey, invitee[field])) return undefined;

  calendar.recordChange(session, changeKey);
  return { [field]: isChosen ? session.requestedAt : -1 };
}

/**
 * Changes somebody’s role or position at an event, unless another manager has changed it since the request was made.
 */
function changeUnlessOutdated(
  session: Session,
  { eventFixtureId, targetUserAccountId }: InviteeTarget,
  changedPart: 'role' | 'position',
  getChanges: (invitee: EventUser) => Partial<EventUser>,
) {
  const view = new EventView(session);
  const event = view.findManaged(eventFixtureId);
  const invitee = view.findInvitee(event, targetUserAccountId);
  const changeKey = changeKeyOf(changedPart, invitee);
  const isOutdated = view.calendar.hasNewerChange(session, changeKey);
  if (!isOutdated) {
    view.calendar.recordChange(session, changeKey);
  }
  return changeInvitee(view, session, event, invitee, isOutdated ? undefined : getChanges(invitee));
}

/** Stores a manager’s changes to an invited person. Selected players join the chat of the match. */
function changeInvitee(
  view: EventView,
  session: Session,
  event: StoredEvent,
  invitee: EventUser,
  changes: Partial<EventUser> | undefined,
  notifiesPlayer = false,
) {
  const { userAccountId } = invitee;
  const changedInvitee = { ...invitee, ...changes };
  // People who are marked as present at a training don’t need a message about it.
  if (notifiesPlayer && event.eventType === 'Fixture') {
    announceSelectionLater(view, session, event, invitee);
  }

  if (changedInvitee.userType !== invitee.userType) {
    notifyOfDutyLater(session, event, changedInvitee);
  }

  const wasSelected = isSelected(invitee);
  const isSelectedNow = isSelected(changedInvitee);
  if (isSelectedNow && !wasSelected) {
    addToEventChat(session, event, [userAccountId]);
  }
  const reply = storeInvitee(view, event, changedInvitee);
  if (wasSelected && !isSelectedNow) {
    removeFromEventChat(session, event, [userAccountId]);
  }
  return reply;
}

/** Adds selected players to the team’s chat for this match, if there is one. */
function addToEventChat(
  { world }: Session,
  { conversationMap }: StoredEvent,
  userIds: readonly number[],
): void {
  const chats = chatsOf(world);
  const chat = chats.all.get(conversationMap?.SelectedTeam ?? 0);
  if (!chat) return;

  for (const userId of userIds) {
    chats.addMember(chat, userId);
  }
}

function hasDeclinedSinceDraft(
  event: StoredEvent,
  { responseType, respondedDate = -1, draftSelection = -1 }: EventUser,
): boolean {
  const isFutureMatch = event.eventType === 'Fixture' && isUpcoming(event);
  return isFutureMatch && responseType === 'No' && respondedDate > draftSelection;
}

/**
 * Finds the events whose invited people are replaced by the current members of the teams. A request for all events of a
 * team leaves out the events that the person doesn’t manage.
 */
function findEventsToReset(view: EventView, request: HandlerRequest<'resetEventUsers'>): StoredEvent[] {
  const { eventFixtureIds } = request;
  for (const id of eventFixtureIds ?? []) {
    view.find(id); // This refuses the request if the person can’t see the event.
  }

  const requestedEvents = view
    .visibleEvents()
    .filter((event) => isExistingEvent(event) && isRequestedToReset(event, request));
  const managedEvents = requestedEvents.filter((event) => view.canManage(event));
  const managesAll = managedEvents.length === requestedEvents.length;
  const managesSome = managedEvents.length > 0;
  const isForWholeTeams = !eventFixtureIds;
  const isAllowed = managesAll || (isForWholeTeams && managesSome);
  refuseUnless(isAllowed, 'Only managers of the team can do this');
  return managedEvents;
}

/** Whether a request names this event, or is for all future events of one of its teams. */
function isRequestedToReset(
  event: StoredEvent,
  { eventFixtureIds, eventTypes = [], contactLabelIds = [] }: HandlerRequest<'resetEventUsers'>,
): boolean {
  if (eventFixtureIds) return eventFixtureIds.some((id) => matchesId(id, event.eventFixtureId));

  const isForRequestedTeam = event.contactLabelIds.some((teamId) =>
    contactLabelIds.some((id) => matchesId(id, teamId)),
  );
  return isUpcoming(event) && eventTypes.includes(event.eventType) && isForRequestedTeam;
}

/**
 * Invites the current members of the event’s teams instead of the previous ones. People who have paid stay invited, and
 * so do those who were at a past event.
 */
function resetInvitees(
  view: EventView,
  session: Session,
  event: StoredEvent,
  paymentTimes: ReadonlyMap<number, number> | undefined,
): void {
  const { calendar } = view;
  const previousInvitees = calendar.inviteesOf(event);
  const isVisibleMatch =
    event.eventType === 'Fixture' && isUpcoming(event) && calendar.isVisibleToInvitees(event);

  const members = calendar.membersOfInvitedTeams(event);
  const memberIds = new Set(members.map(({ userAccountId }) => userAccountId));
  const guests = [...previousInvitees.values()].filter((invitee) => {
    const hasPaid = !!paymentTimes?.get(invitee.userAccountId);
    const wasPresent = !isUpcoming(event) && isSelected(invitee);
    return !memberIds.has(invitee.userAccountId) && (hasPaid || wasPresent);
  });
  const invitees = calendar.replaceInvitees(
    event,
    members,
    guests.map((guest) => ({ ...guest, roleInTeam: 'Guest' })),
  );

  const removedUserIds = [...previousInvitees.keys()].filter((id) => !invitees.has(id));
  // Tell people who are no longer invited if they had been selected for a match.
  const droppedIds = removedUserIds.filter((id) => isVisibleMatch && isSelected(previousInvitees.get(id)));
  if (droppedIds.length) {
    sendEventNews(view, session, event, 'dropped', { userIds: droppedIds });
  }
  announceNewInvitees(view, session, markAsEdited(view, event), removedUserIds);
}

/** Returns the matches for which each player is chosen, by the player’s id. */
function groupMatchesByPlayer(
  view: EventView,
  playerIds: readonly number[],
  matches: readonly StoredEvent[],
  isChosen: (invitee?: EventUser) => boolean,
): Record<string, EventFixture[]> {
  const matchesByPlayer: Record<string, EventFixture[]> = {};
  for (const playerId of playerIds) {
    const matchesOfPlayer = matches.filter((match) =>
      isChosen(view.calendar.inviteesOf(match).get(playerId)),
    );
    if (matchesOfPlayer.length) {
      matchesByPlayer[playerId] = matchesOfPlayer.map((match) => view.show(match));
    }
  }
  return matchesByPlayer;
}

function findOtherMatchesOnDay(view: EventView, session: Session, event: StoredEvent): StoredEvent[] {
  const zone = session.clubRecord.timezone;
  const dayOf = ({ startDate }: StoredEvent) => DateTime.fromMillis(startDate, { zone }).toISODate();
  const day = dayOf(event);
  return [...view.calendar.events.values()].filter((other) => {
    const isOtherMatch = other !== event && other.eventType === 'Fixture' && isExistingEvent(other);
    return isOtherMatch && dayOf(other) === day && view.canSee(other);
  });
}

function storeInvitee(view: EventView, event: StoredEvent, invitee: EventUser): { eventUser: EventUser } {
  view.calendar.inviteesOf(event).set(invitee.userAccountId, invitee);
  markAsEdited(view, event);
  return { eventUser: view.visibleInvitee(event, invitee) };
}

/** The event as it is stored now. Another request may have changed it since this one began. */
const latestVersionOf = ({ calendar }: EventView, { eventFixtureId }: StoredEvent) =>
  calendar.events.get(eventFixtureId) as StoredEvent;

/** Marks the event as changed, so that the next sync sends it. */
function markAsEdited(view: EventView, event: StoredEvent, changes: Partial<StoredEvent> = {}): StoredEvent {
  const editedEvent = withEditedDate(latestVersionOf(view, event), nextEditedDate(view));
  const changedEvent = { ...editedEvent, ...changes };
  view.calendar.events.set(event.eventFixtureId, changedEvent);
  return changedEvent;
}
