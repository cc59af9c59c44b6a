import {
  canDeleteEvent,
  hasEnded,
  isCancelled,
  isExistingEvent,
  isPublicEvent,
  isSelected,
  isUpcoming,
} from '@common/events';
import { chargedAmount, isPaymentReceived } from '@common/invoices';
import { mergeChanges } from '@common/merge-changes';
import { sumAmounts } from '@common/money';
import { hasScore, mergeResult, mergeStatistics } from '@common/scores';
import type { EventFixture, EventsMethods, EventUser, MatchStatistic } from '@common/wire/events';
import { eventWriters } from '@common/writers';
import { DateTime } from 'luxon';
import { isDeepStrictEqual } from 'node:util';
import { runInBackground } from '../background';
import { label } from '../contacts/record-access';
import { withTeamsBelow } from '../contacts/records';
import {
  refuseUnless,
  type HandlerRequest,
  type Handlers,
  type Session,
  type UntrustedId,
} from '../handlers';
import { LocaleFormatter } from '../letters';
import { notificationsOf } from '../newsfeed/notifications';
import { ledgerOf } from '../payments/invoices/ledger';
import { soldPlacesByEvent } from '../payments/invoices/places';
import { isMissingId, matchesId } from '../record-access';
import { isValidTimestamp } from '../values';
import { rendererOf } from '../website/site-renderer';
import { allowedChanges, mergeIntoLatest } from '../writing';
import { defaultEvent } from './demo';
import { inviteesWithoutAnswer, notifyOfMomentsTakenByFamily, removeEventQuestions } from './reminders';
import {
  followsMatch,
  isEventManager,
  notifyCalendarListeners,
  sendableEvent,
  sharedEventIdsOf,
  withEditedDate,
  type StoredEvent,
} from './state';
import { sendEventNews, withoutAccompanyingGuardians } from './tell';
import { EventView } from './view';

type SaveRequest = HandlerRequest<'saveEvent'>;

/**
 * If one of these fields of an event changes, all invited people are told, because they may have to change their plans.
 */
const timeAndPlaceFields = [
  ...(['startDate', 'matchTime', 'meetTime', 'endDate'] as const),
  ...(['locationAddress', 'matchLocation', 'meetLocation'] as const),
];

export const eventHandlers: Handlers<EventsMethods> = {
  syncEvents: ({ syncTimestamp = -1 }, session) => {
    const view = new EventView(session);
    markEventsWithNewSales(view, session, syncTimestamp);
    const events = [...view.calendar.events.values()];
    return { eventFixtures: events.flatMap((event) => eventForSync(view, event, syncTimestamp) ?? []) };
  },

  getEventFixture: ({ eventFixtureId }, session) => {
    const view = new EventView(session);
    return { eventFixture: view.show(view.find(eventFixtureId)) };
  },

  saveEvent: (request, session) => {
    if (isOnlyReport(request, session)) return saveReportLink(request, session);

    const view = new EventView(session);
    const isNew = isMissingId(request.eventFixtureId);
    const requestedTeamIds = readRequestedTeamIds(request, session);
    const previousEvent = isNew ? createEvent(session) : view.findManaged(request.eventFixtureId);
    const event = applyRequest(view, session, request, previousEvent, requestedTeamIds);
    refuseUnless(!isNew || session.canPlanEvents, 'Only managers of a team can do this');
    refuseUnlessCanInvite(view, event, previousEvent);
    refuseInvalidEvent(event);
    if (isNew) {
      event.batchId = view.calendar.batchIdFor(event, request.series);
    }

    const previousInvitees = new Map(isNew ? [] : view.calendar.inviteesOf(previousEvent));
    // Invited people don’t know of a draft yet. When it is published, they are told about a new event, and not about a
    // change.
    const wasVisible = !isNew && view.calendar.isVisibleToInvitees(previousEvent);
    if (isNew || requestedTeamIds) {
      inviteTeams(view, event, previousEvent, previousInvitees);
    }
    if (!isNew) {
      askAgainAfterMove(view, event, previousEvent);
    }
    view.calendar.events.set(event.eventFixtureId, event);

    const invitees = view.calendar.inviteesOf(event);
    const removedUserIds = [...previousInvitees.keys()].filter((id) => !invitees.has(id));
    const savedEvent = { event, isNew, wasVisible, previousEvent, previousInvitees, removedUserIds };
    // Tell people in the background. If this fails, the event is still saved, and the manager doesn’t have to save it
    // again.
    runInBackground(() => sendNewsOfSavedEvent(view, session, request, savedEvent));
    runInBackground(() => notifyOfMomentsTakenByFamily(session, view.calendar, event, previousEvent));
    runInBackground(() =>
      pushChangedEvent(view, session, event, isNew ? undefined : previousEvent, removedUserIds),
    );
    if (hasScore(event) && !hasScore(previousEvent)) {
      runInBackground(() => markQuestionsAsRead(view, session, event));
    }
    return { eventFixture: view.show(event) };
  },

  pushEventUpdate: ({ eventFixtureId }, session) => {
    const view = new EventView(session);
    const event = view.findToMarkPresence(eventFixtureId);
    const userIds = userIdsWithEvent(view, session, event);
    session.push('pushEventUpdate', { eventFixture: sendableEvent(event) }, userIds);
    return {};
  },

  cancelEventFixture: ({ eventFixtureId, notifyAll }, session) => {
    const cancel = ({ responseOptions }: StoredEvent): Partial<StoredEvent> => ({
      cancelledDate: Date.now(),
      responseOptions: {
        ...responseOptions,
        cancelledById: responseOptions?.cancelledById ?? session.userId,
      },
    });
    return changeEvent(session, eventFixtureId, cancel, notifyAll === false ? undefined : 'cancelled');
  },

  reinstateEventFixture: ({ eventFixtureId, notifyAll }, session) => {
    const reinstate = ({ responseOptions }: StoredEvent): Partial<StoredEvent> => ({
      cancelledDate: -1,
      responseOptions: { ...responseOptions, cancelledById: undefined, cancelledMessage: undefined },
    });
    return changeEvent(session, eventFixtureId, reinstate, notifyAll === false ? undefined : 'reinstated');
  },

  deleteEvent: ({ eventFixtureId }, session) =>
    changeEvent(session, eventFixtureId, (event) => {
      const { userId: userAccountId, rights, clubRecord } = session;
      const canDelete = canDeleteEvent(event, { userAccountId, clubAdmin: rights.clubAdmin }, clubRecord);
      refuseUnless(canDelete, 'Only the person who created this event or an administrator can delete it');
      return { deletedDate: Date.now() };
    }),

  publishEvent: async ({ eventFixtureId: requestedId }, session) => {
    // Everybody who sees an event may share it.
    const event = new EventView(session).find(requestedId);
    refuseUnless(isExistingEvent(event), 'This event has been deleted');
    refuseUnless(isPublicEvent(event), 'This event is still a draft, so it doesn’t have a public page yet');

    const { eventFixtureId } = event;
    const { world, club, userId } = session;
    sharedEventIdsOf(world).add(eventFixtureId);
    try {
      const options = { isPublishing: true, changes: 'none' } as const;
      await rendererOf(world).render(club, `page=events/event/${eventFixtureId}`, userId, options);
      return { htmlUrl: `${world.origin}/sites/${club}/events/event/${eventFixtureId}` };
    } catch {
      // If the page can’t be drawn, for example because this computer has no browser, return the address of a simpler
      // page.
      return { htmlUrl: `${world.origin}/brivel/events/event/${club}/${eventFixtureId}` };
    }
  },

  clubEvents: ({ startDate, endDate, eventTypes, contactLabelIds = [] }, session) => {
    const view = new EventView(session);
    const requestedTeamIds = contactLabelIds.map((id) => label(session, id, 'see').contactLabelId);
    const teamIds = new Set(withTeamsBelow(session, requestedTeamIds));
    const isRequested = (event: StoredEvent) => {
      const isInPeriod = event.startDate >= startDate && event.startDate <= endDate;
      const hasType = !eventTypes?.length || eventTypes.includes(event.eventType);
      const isForTeams = !teamIds.size || event.contactLabelIds.some((id) => teamIds.has(id));
      return isInPeriod && hasType && isForTeams;
    };
    const events = [...view.calendar.events.values()].filter(
      (event) => isRequested(event) && view.canSee(event),
    );
    return { eventFixtures: events.map((event) => view.show(event)) };
  },

  productEventFixtures: ({ stripeProductId }, session) => {
    const view = new EventView(session);
    const events = view.visibleEvents().filter((event) => {
      const hasProduct = event.stripeProductIds?.some((id) => matchesId(stripeProductId, id));
      return hasProduct && isExistingEvent(event);
    });
    return { eventFixtures: events.map((event) => view.show(event)) };
  },

  batchEvents: ({ batchId }, session) => {
    const view = new EventView(session);
    const events = view.visibleEvents().filter((event) => matchesId(batchId, event.batchId ?? 0));
    return { eventFixtures: events.map((event) => view.show(event)) };
  },
};

/** Marks events as changed if tickets for them were sold since the last sync, because fewer places are free now. */
function markEventsWithNewSales(view: EventView, { world, club }: Session, since: number): void {
  const { events } = view.calendar;
  const changedInvoices = ledgerOf(world)(club).findChangedInvoices(
    since,
    ({ eventFixtureId }) => eventFixtureId > 0,
  );
  for (const { eventFixtureId, editedTimestamp } of changedInvoices) {
    const event = events.get(eventFixtureId);
    if (event && event.editedDate < editedTimestamp) {
      events.set(eventFixtureId, withEditedDate(event, editedTimestamp));
    }
  }
}

/** Returns what a device has to learn about an event that may have changed since its last sync. */
function eventForSync(view: EventView, event: StoredEvent, lastSync: number): EventFixture | undefined {
  const isChanged = event.editedDate > lastSync;
  // A draft may have become visible without being edited, because the event is close.
  const isDraft = !!event.publishOptions?.draftEvent;
  const mayHaveBecomeVisible = isDraft && event.startDate > lastSync;
  if (!isChanged && !mayHaveBecomeVisible) return undefined;

  // `isInOwnCalendar` is slow, so call it only for events that may be new to the device.
  const isInOwnCalendar = view.isInOwnCalendar(event);
  if (isInOwnCalendar && view.canSee(event)) return view.show(event);

  // The person can’t see this event any more. If the device has stored it earlier, it has to learn that the event is
  // gone.
  const isFirstSync = lastSync <= 0;
  const mayBeOnDevice = isChanged && !isFirstSync && (isInOwnCalendar || view.wasFamilyInvited(event));
  return mayBeOnDevice ? view.asDeleted(event) : undefined;
}

/** The teams that a request chooses for an event, or undefined if the event keeps its teams. */
function readRequestedTeamIds(request: SaveRequest, session: Session): number[] | undefined {
  const requestedIds = request.contactLabelIds ?? request.updateFields?.contactLabelIds;
  if (!requestedIds) return undefined;

  const teamIds = requestedIds.map((id) => label(session, id, 'see').contactLabelId);
  // Remove duplicates, because a request could name the same team thousands of times.
  const uniqueTeamIds = [...new Set(teamIds)];
  return request.includeSubContactLabels ? withTeamsBelow(session, uniqueTeamIds) : uniqueTeamIds;
}

const createEvent = ({ world, userId }: Session): StoredEvent => ({
  ...defaultEvent,
  eventFixtureId: world.nextId('eventFixture'),
  creatorId: userId,
  contactLabelIds: [],
});

/** Returns the event with the requested changes. What others have changed in the meantime stays. */
function applyRequest(
  view: EventView,
  session: Session,
  request: SaveRequest,
  latestEvent: StoredEvent,
  requestedTeamIds: number[] | undefined,
): StoredEvent {
  const loadedEvent = request.before as Partial<EventFixture> | undefined;
  const requestedFields = (request.updateFields ?? {}) as Partial<EventFixture>;
  const canManagerWrite = () => true;
  const allowedFields = allowedChanges(requestedFields, eventWriters, canManagerWrite);
  const isNew = isMissingId(request.eventFixtureId);
  const resultFields = isNew ? {} : mergeWithLatestResult(view, session, latestEvent, request);
  const contactLabelIds = requestedTeamIds
    ? mergeChanges(loadedEvent?.contactLabelIds, requestedTeamIds, latestEvent.contactLabelIds)
    : latestEvent.contactLabelIds;
  return {
    ...latestEvent,
    ...mergeIntoLatest<StoredEvent>(latestEvent, allowedFields, loadedEvent),
    ...resultFields,
    addressBookId: session.clubRecord.addressBookId,
    contactLabelIds,
    editedDate: nextEditedDate(view),
    changedDate: undefined,
  };
}

/** Merges the result and statistics of a match with what others have entered meanwhile, perhaps without a network. */
function mergeWithLatestResult(
  view: EventView,
  session: Session,
  latestEvent: StoredEvent,
  request: SaveRequest,
): Partial<StoredEvent> {
  const resultFields = mergeWithLatestScore(view, session, latestEvent, request);
  const loadedStatistics = request.statisticsBefore as MatchStatistic[] | undefined;
  const requestedStatistics = request.updateFields?.statistics as MatchStatistic[] | undefined;
  if (!Array.isArray(loadedStatistics) || !Array.isArray(requestedStatistics)) return resultFields;

  const latestStatistics = latestEvent.statistics ?? [];
  const statistics = mergeStatistics(latestStatistics, loadedStatistics, requestedStatistics);
  return { ...resultFields, statistics };
}

/**
 * Merges the score of a match with what others have entered. If two people have changed the same field, the later change
 * wins. If home and away were swapped, each score stays with its team.
 */
function mergeWithLatestScore(
  { calendar }: EventView,
  session: Session,
  latestEvent: StoredEvent,
  request: SaveRequest,
): Partial<StoredEvent> {
  const { updateFields = {} } = request;
  const changesScore = 'homeScore' in updateFields || 'awayScore' in updateFields;
  const scoreKey = `score ${latestEvent.eventFixtureId}`;
  const isOutdated = changesScore && calendar.hasNewerChange(session, scoreKey);
  if (changesScore && !isOutdated) {
    calendar.recordChange(session, scoreKey);
  }

  const changesResult = changesScore || 'homeFixture' in updateFields;
  const knowsLoadedSide = !!request.before?.homeFixture;
  if (knowsLoadedSide && changesResult) {
    const loadedEvent = { ...latestEvent, ...(request.before as Partial<EventFixture>) };
    const requestedEvent = { ...loadedEvent, ...(updateFields as Partial<EventFixture>) };
    return isOutdated
      ? mergeResult(requestedEvent, loadedEvent, latestEvent)
      : mergeResult(latestEvent, loadedEvent, requestedEvent);
  }
  if (!isOutdated) return {};

  const { homeScore, awayScore, homeFixture } = latestEvent;
  return { homeScore, awayScore, homeFixture };
}

/**
 * Checks which teams the person may invite. To a match or training, people can only add teams that they manage. To a
 * social event, they can invite every team.
 */
function refuseUnlessCanInvite(view: EventView, event: StoredEvent, previousEvent: StoredEvent): void {
  const { contactLabelIds, eventType } = event;
  if (eventType === 'Social') return;

  const hasSameType = previousEvent.eventType === eventType;
  const previousTeamIds = hasSameType ? previousEvent.contactLabelIds : [];
  const addedTeamIds = contactLabelIds.filter((id) => !previousTeamIds.includes(id));
  const canInvite = addedTeamIds.every((id) => view.canManageTeams([id], eventType));
  refuseUnless(canInvite, 'Only managers of the team can do this');
}

function refuseInvalidEvent({ title, startDate, matchTime, meetTime, endDate }: StoredEvent): void {
  refuseUnless(title?.trim(), 'An event needs a title');
  refuseUnless(startDate > 0, 'An event needs a time');
  const times = [startDate, matchTime, meetTime, endDate].map((time) => time ?? -1);
  refuseUnless(times.every(isValidTimestamp), 'This isn’t a valid time');
}

/**
 * Invites the members of the event’s teams. People whose team is no longer invited are removed, unless they stay as
 * guests.
 */
function inviteTeams(
  view: EventView,
  event: StoredEvent,
  previousEvent: StoredEvent,
  previousInvitees: ReadonlyMap<number, EventUser>,
): void {
  const members = view.calendar.membersOfInvitedTeams(event);
  const memberIds = new Set(members.map(({ userAccountId }) => userAccountId));
  const guests = [...previousInvitees.values()]
    .filter((invitee) => !memberIds.has(invitee.userAccountId) && staysAsGuest(view, previousEvent, invitee))
    .map((invitee) => ({ ...invitee, roleInTeam: 'Guest' }));
  view.calendar.replaceInvitees(event, members, guests);
}

/**
 * Whether a person whose team is no longer invited stays on the list as a guest. This is so for selected players, for
 * people who have paid or already were guests, and after the event for everybody who has answered.
 */
function staysAsGuest({ calendar }: EventView, event: StoredEvent, invitee: EventUser): boolean {
  const { roleInTeam, responseType, userAccountId } = invitee;
  const hasAnsweredPastEvent = !!responseType && !isUpcoming(event);
  if (roleInTeam === 'Guest' || isSelected(invitee) || hasAnsweredPastEvent) return true;

  const paymentTimes = soldPlacesByEvent(calendar).get(event.eventFixtureId)?.paymentTimes;
  return !!paymentTimes?.get(userAccountId);
}

/** If the event has moved to another day, everybody has to answer again, and selected players have to confirm again. */
function askAgainAfterMove({ calendar }: EventView, event: StoredEvent, previousEvent: StoredEvent): void {
  const isMoved = !calendar.isSameDay(event.startDate, previousEvent.startDate);
  if (!isMoved || !isUpcoming(event)) return;

  calendar.rememberPreviousStart(previousEvent);
  const invitees = calendar.inviteesOf(previousEvent);
  for (const invitee of invitees.values()) {
    const hasConfirmedSelection = (invitee.acknowledgedSelection ?? -1) > 0;
    if (hasConfirmedSelection) {
      invitees.set(invitee.userAccountId, { ...invitee, acknowledgedSelection: -1 });
    }
  }
}

/** An event that a manager has just saved, and how it was before. */
interface SavedEvent {
  event: StoredEvent;
  isNew: boolean;
  /** Whether invited people could see the event before it was saved. */
  wasVisible: boolean;
  previousEvent: StoredEvent;
  previousInvitees: ReadonlyMap<number, EventUser>;
  /** The people who are no longer invited. */
  removedUserIds: readonly number[];
}

/** Sends messages about a saved event: invitations, changes, and news for people who are no longer invited. */
function sendNewsOfSavedEvent(
  view: EventView,
  session: Session,
  request: SaveRequest,
  savedEvent: SavedEvent,
): void {
  if (!request.sendPrompts) return;

  const { event, isNew, previousEvent, removedUserIds } = savedEvent;
  const { invitedIds, changeReceiverIds } = groupReceivers(view, session, request, savedEvent);
  const options = {
    reason: request.updateFields?.notificationText,
    isOneOfMany: isNew || request.publishICal === false,
  };
  const invitationReaderIds = invitedIds.length
    ? sendEventNews(view, session, event, 'invited', { ...options, userIds: invitedIds })
    : undefined;
  if (changeReceiverIds.length) {
    sendEventNews(view, session, event, 'changed', {
      ...options,
      userIds: changeReceiverIds,
      before: previousEvent,
      // A parent may be asked to answer for one child, while another child has already answered. The question contains
      // the manager’s note, so the parent needs no second message about the change.
      except: hasImportantChange(savedEvent) ? undefined : invitationReaderIds,
    });
  }
  if (removedUserIds.length) {
    sendEventNews(view, session, previousEvent, 'withdrawn', {
      userIds: removedUserIds,
      paidAmountOf: createPaidAmountLookup(session, previousEvent),
    });
  }
}

/**
 * Divides the people who get a message about a saved event into two groups. People who have already answered are told
 * what has changed, and all others are invited. After an important change, everybody who already knew of the event is
 * told about the change.
 */
function groupReceivers(
  view: EventView,
  session: Session,
  { onlyNonResponders }: SaveRequest,
  savedEvent: SavedEvent,
): { invitedIds: number[]; changeReceiverIds: number[] } {
  const { event, wasVisible, previousInvitees } = savedEvent;
  const { calendar } = view;
  const unansweredIds = new Set(
    inviteesWithoutAnswer(calendar, event).map(({ userAccountId }) => userAccountId),
  );
  const inviteeIds = onlyNonResponders ? unansweredIds : calendar.inviteesOf(event).keys();
  const receiverIds = withoutAccompanyingGuardians(view, session, event, [...inviteeIds]);
  const isImportant = hasImportantChange(savedEvent);
  const hearsOfChange = (userId: number) => {
    const knewEvent = wasVisible && previousInvitees.has(userId);
    const hasAnswered = !unansweredIds.has(userId);
    return knewEvent && (isImportant || hasAnswered);
  };
  return {
    invitedIds: receiverIds.filter((userId) => !hearsOfChange(userId)),
    changeReceiverIds: receiverIds.filter(hearsOfChange),
  };
}

/** Whether the time or place of an event has changed, or it was cancelled. */
function hasImportantChange({ event, previousEvent }: SavedEvent): boolean {
  const isMoved = timeAndPlaceFields.some((name) => !isDeepStrictEqual(event[name], previousEvent[name]));
  return isMoved || isCancelled(event);
}

/**
 * The time to store for a change of an event. It is later than that of every earlier change, so that a sync can tell
 * them apart.
 */
export function nextEditedDate({ calendar }: EventView): number {
  let lastEditedDate = 0;
  for (const { editedDate } of calendar.events.values()) {
    lastEditedDate = Math.max(lastEditedDate, editedDate);
  }
  return Math.max(Date.now(), lastEditedDate + 1);
}

/**
 * The people who have the event in their calendar: those who are invited, their guardians, the managers, and people who
 * follow all matches.
 */
export function userIdsWithEvent({ calendar }: EventView, session: Session, event: StoredEvent): number[] {
  const { world, club } = session;
  const invitees = calendar.inviteesOf(event);
  const isVisible = calendar.isVisibleToInvitees(event);
  return world.members(club).flatMap((member) => {
    const { userAccountId, guardianIds } = member;
    const seesAsInvitee = isVisible && invitees.has(userAccountId);
    if (seesAsInvitee) return [userAccountId, ...guardianIds];

    const seesAsFollower = isVisible && followsMatch(world, member, event);
    return seesAsFollower || isEventManager(session, event, userAccountId) ? [userAccountId] : [];
  });
}

/**
 * Sends a changed event to everybody who has it in their calendar. If it has become a draft, it disappears for people
 * who may no longer see it.
 */
export function pushChangedEvent(
  view: EventView,
  session: Session,
  event: StoredEvent,
  previousEvent?: StoredEvent,
  removedUserIds: readonly number[] = [],
): void {
  const { calendar } = view;
  const userIds = userIdsWithEvent(view, session, event);
  const takesPlace = isExistingEvent(event) && !isCancelled(event);
  if (removedUserIds.length || !takesPlace) {
    removeEventQuestions(calendar, event);
  }
  session.push('saveEvent', { eventFixture: sendableEvent(event) }, userIds);
  notifyCalendarListeners(session);
  removeFromCalendars(view, session, event, removedUserIds, userIds);

  const isHiddenNow =
    !!previousEvent && !calendar.isVisibleToInvitees(event) && calendar.isVisibleToInvitees(previousEvent);
  if (isHiddenNow) {
    const previousUserIds = userIdsWithEvent(view, session, previousEvent);
    const excludedUserIds = previousUserIds.filter((id) => !userIds.includes(id));
    session.push('saveEvent', { eventFixture: view.asDeleted(event) }, excludedUserIds);
  }
}

/**
 * Removes the event from the calendars of people who are no longer invited, and of their guardians. People in
 * `stayingUserIds` keep the event. For example, another of their children may still be invited.
 */
export function removeFromCalendars(
  view: EventView,
  session: Session,
  event: StoredEvent,
  removedUserIds: readonly number[],
  stayingUserIds: readonly number[],
): void {
  const { world, club } = session;
  const familyIds = removedUserIds.flatMap((id) => [id, ...(world.membership(club, id)?.guardianIds ?? [])]);
  const receiverIds = familyIds.filter((id) => !stayingUserIds.includes(id));
  if (receiverIds.length) {
    session.push('saveEvent', { eventFixture: view.asDeleted(event) }, receiverIds);
  }
}

/**
 * Marks notifications that ask something about an event as read after the answer: when the person has replied to the
 * invitation, or when the result of the match was entered.
 */
export function markQuestionsAsRead({ calendar }: EventView, session: Session, event: StoredEvent): void {
  const invitees = calendar.inviteesOf(event);
  const openQuestions = {
    mustReply: (userId: number) => {
      const invitee = invitees.get(userId);
      return !!invitee && calendar.hasToAnswer(event, invitee);
    },
    isResultMissing: !hasScore(event),
  };
  notificationsOf(session.world).markQuestionsAsRead(event.eventFixtureId, openQuestions, session);
}

/**
 * Whether a request only publishes a report about an event, and comes from somebody who was asked to write it.
 * Everything else in an event can only be changed by its managers.
 */
function isOnlyReport({ eventFixtureId, updateFields = {} }: SaveRequest, session: Session): boolean {
  const isPublishOptionsOnly = Object.keys(updateFields).join() === 'publishOptions';
  if (isMissingId(eventFixtureId) || !isPublishOptionsOnly) return false;

  const view = new EventView(session);
  const event = view.find(eventFixtureId);
  return isExistingEvent(event) && !view.canManage(event) && view.canWriteReport(event);
}

/** Links an event with its report on the club’s website, or removes the link. */
function saveReportLink({ eventFixtureId: requestedId, updateFields }: SaveRequest, session: Session) {
  const view = new EventView(session);
  const previousEvent = view.find(requestedId);
  const { eventFixtureId } = previousEvent;
  const expectedUrl = `events/reports/${eventFixtureId}`;
  const isPublished = updateFields?.publishOptions?.reportUrl === expectedUrl;
  if (isPublished) {
    view.refuseReportTakenDown(previousEvent);
  }
  const event: StoredEvent = {
    ...withEditedDate(previousEvent, nextEditedDate(view)),
    publishOptions: { ...previousEvent.publishOptions, reportUrl: isPublished ? expectedUrl : undefined },
  };
  view.calendar.events.set(eventFixtureId, event);
  pushChangedEvent(view, session, event, previousEvent);
  return { eventFixture: view.show(event) };
}

/** Cancels, reinstates or deletes an event. With `news`, invited people get a message about it. */
function changeEvent(
  session: Session,
  requestedId: UntrustedId,
  getChanges: (event: StoredEvent) => Partial<StoredEvent>,
  news?: 'cancelled' | 'reinstated',
) {
  const view = new EventView(session);
  const previousEvent = view.findManaged(requestedId);
  const event: StoredEvent = {
    ...previousEvent,
    ...getChanges(previousEvent),
    editedDate: nextEditedDate(view),
    changedDate: undefined,
  };
  const { eventFixtureId } = event;
  view.calendar.events.set(eventFixtureId, event);

  const takesPlace = isExistingEvent(event) && !isCancelled(event);
  if (!takesPlace) {
    // Outstanding payments for a cancelled event must not go through any more.
    const ledger = ledgerOf(session.world)(session.club);
    ledger.cancelPayments((invoice) => invoice.eventFixtureId === eventFixtureId);
  }
  // If two managers cancel an event at the same time, invited people get only one message.
  const hasChanged = isCancelled(event) !== isCancelled(previousEvent);
  // A match may also be abandoned at half-time, while others are still on their way or wait at home.
  const startOfToday = +DateTime.now().setZone(session.clubRecord.timezone).startOf('day');
  if (news && hasChanged && !hasEnded(event, startOfToday)) {
    sendCancellationNews(view, session, event, news);
  }
  const isDeletedUnannounced = !isExistingEvent(event) && !isCancelled(previousEvent);
  if (isDeletedUnannounced && isUpcoming(previousEvent)) {
    tellPeopleWhoPaid(view, session, previousEvent);
  }
  pushChangedEvent(view, session, event, previousEvent);
  return { eventFixture: view.show(event) };
}

/**
 * Deleting an event is silent, but whoever has paid for it would still come. For them, it is the same as a cancelled
 * event.
 */
function tellPeopleWhoPaid(view: EventView, session: Session, event: StoredEvent): void {
  const userIds = findPaidInvoices(session, event).map(({ userAccountId }) => userAccountId);
  if (userIds.length) {
    const paidAmountOf = createPaidAmountLookup(session, event);
    sendEventNews(view, session, event, 'cancelled', { userIds, paidAmountOf });
  }
}

function sendCancellationNews(
  view: EventView,
  session: Session,
  event: StoredEvent,
  news: 'cancelled' | 'reinstated',
): void {
  if (news === 'reinstated') {
    sendEventNews(view, session, event, 'reinstated');
    return;
  }
  sendEventNews(view, session, event, 'cancelled', {
    reason: event.responseOptions?.cancelledMessage,
    paidAmountOf: createPaidAmountLookup(session, event),
  });
}

/**
 * Returns a function that says how much the readers of a letter have paid for an event that they can’t go to. If they
 * have paid something, the letter mentions a refund.
 */
export function createPaidAmountLookup(session: Session, event: StoredEvent) {
  const paidInvoices = findPaidInvoices(session, event);
  return (userIds: readonly number[]): string | undefined => {
    const invoices = paidInvoices.filter(({ userAccountId }) => userIds.includes(userAccountId));
    const [firstInvoice] = invoices;
    if (!firstInvoice) return undefined;

    const total = sumAmounts(invoices.map(chargedAmount));
    return LocaleFormatter.of(session.clubRecord).money(total, firstInvoice.currency);
  };
}

const findPaidInvoices = ({ world, club }: Session, { eventFixtureId }: StoredEvent) =>
  ledgerOf(world)(club).findInvoices(
    (invoice) => invoice.eventFixtureId === eventFixtureId && isPaymentReceived(invoice),
  );

/** The events of one member between two times, with their answer to each event. */
export function attendanceOf(session: Session, userAccountId: number, from: number, to: number) {
  const view = new EventView(session);
  const { calendar } = view;
  const member = session.world.membership(session.club, userAccountId);
  if (!member) return [];

  const events = [...calendar.events.values()].filter((event) => {
    const isInPeriod = event.startDate >= from && event.startDate <= to;
    return isInPeriod && isExistingEvent(event) && calendar.isInvited(event, member) && view.canSee(event);
  });
  return events.map((event) => {
    const invitee = calendar.inviteesOf(event).get(userAccountId);
    const eventUserStatus = invitee ? view.visibleInvitee(event, invitee) : null;
    return { ...sendableEvent(event), eventUserStatus };
  });
}
