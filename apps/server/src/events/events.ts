import {
  canDeleteEvent,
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
import { isDeepStrictEqual } from 'node:util';
import { runInBackground } from '../background';
import { label } from '../contacts/record-access';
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
import { removeEventQuestions } from './reminders';
import {
  followsMatch,
  isEventManager,
  membersOfTeams,
  sendableEvent,
  sharedEventIdsOf,
  withEditedDate,
  withTeamsBelow,
  type StoredEvent,
} from './state';
import { sendEventNews, withoutAccompanyingGuardians } from './tell';
import { EventView } from './view';

/** If one of these fields changes, people have to plan anew. */
const timeAndPlaceFields = [
  ...(['startDate', 'matchTime', 'meetTime', 'endDate'] as const),
  ...(['locationAddress', 'matchLocation', 'meetLocation'] as const),
];

const isForEvent = ({ eventFixtureId }: Pick<StoredEvent, 'eventFixtureId'>) => eventFixtureId > 0;

export const eventHandlers: Handlers<EventsMethods> = {
  syncEvents: ({ syncTimestamp = -1 }, session) => {
    const view = new EventView(session);
    markEventsWithNewSales(view, session, syncTimestamp);
    const eventFixtures = [...view.calendar.events.values()].flatMap((event) => {
      const isChanged = event.editedDate > syncTimestamp;
      // A draft may have become visible without being edited, because the event is close.
      const mayBeNew = !!event.publishOptions?.draftEvent && event.startDate > syncTimestamp;
      if (!isChanged && !mayBeNew) return [];

      // `concerns` is slow, so call it only for events that may be new to the device.
      const isTheirs = view.isInOwnCalendar(event);
      if (isTheirs && view.canSee(event)) return view.show(event);
      // The device may have stored this event before, so it has to learn that it is gone.
      return isChanged && syncTimestamp > 0 && (isTheirs || view.wasFamilyInvited(event))
        ? view.asDeleted(event)
        : [];
    });
    return { eventFixtures };
  },

  getEventFixture: ({ eventFixtureId }, session) => {
    const view = new EventView(session);
    return { eventFixture: view.show(view.find(eventFixtureId)) };
  },

  saveEvent: (change, session) => {
    if (isOnlyReport(change, session)) return saveReportLink(change, session);

    const {
      eventFixtureId: named,
      updateFields = {},
      includeSubContactLabels,
      sendPrompts,
      onlyNonResponders,
      publishICal,
      series,
    } = change;
    const { world, club, userId, clubRecord } = session;
    const view = new EventView(session);
    const isNew = isMissingId(named);
    const labelIds = (change.contactLabelIds ?? updateFields.contactLabelIds)?.map(
      (id) => label(session, id, 'see').contactLabelId,
    );
    // Remove duplicates. Otherwise, a request could make the stored list very long.
    const asked = labelIds && [...new Set(labelIds)];
    const chosen = asked && includeSubContactLabels ? withTeamsBelow({ world, club }, asked) : asked;
    const before = change.before as Partial<EventFixture> | undefined;
    const known = isNew
      ? {
          ...defaultEvent,
          eventFixtureId: world.nextId('eventFixture'),
          creatorId: userId,
          contactLabelIds: [],
        }
      : view.findManaged(named);
    const teams = chosen && mergeChanges(before?.contactLabelIds, chosen, known.contactLabelIds);
    const sent = allowedChanges(updateFields as Partial<EventFixture>, eventWriters, () => true);
    const event: StoredEvent = {
      ...known,
      ...mergeIntoLatest<StoredEvent>(known, sent, before),
      ...(!isNew && mergeWithLatestResult(view, session, known, change)),
      addressBookId: clubRecord.addressBookId,
      contactLabelIds: teams ?? known.contactLabelIds,
      editedDate: nextEditedDate(view),
      changedDate: undefined,
    };
    if (isNew) {
      refuseUnless(session.canPlanEvents, 'Only managers of a team can do this');
    }
    refuseUnlessCanInvite(view, event, known);
    refuseUnless(event.title?.trim(), 'An event needs a title');
    refuseUnless(event.startDate > 0, 'An event needs a time');
    const times = [event.startDate, event.matchTime, event.meetTime, event.endDate].map((time) => time ?? -1);
    refuseUnless(times.every(isValidTimestamp), 'This isn’t a valid time');
    if (isNew) {
      event.batchId = view.calendar.batchIdFor(event, series);
    }

    const places = new Map(isNew ? [] : view.calendar.inviteesOf(known));
    // People haven’t been told about a draft yet, so for them it is new, and not changed.
    const wasTold = !isNew && view.calendar.isVisibleToInvitees(known);
    const invited = membersOfTeams({ world, club }, event.contactLabelIds, event.eventType === 'Social');
    if (isNew || teams) {
      const isAsked = new Set(invited.map(({ userAccountId }) => userAccountId));
      const guests = [...places.values()]
        .filter((place) => !isAsked.has(place.userAccountId) && staysAsGuest(view, known, place))
        .map((place) => ({ ...place, roleInTeam: 'Guest' }));
      view.calendar.replaceInvitees(event, invited, guests);
    }
    if (!isNew) {
      askAgainAfterMove(view, event, known);
    }
    view.calendar.events.set(event.eventFixtureId, event);
    const nowInvited = view.calendar.inviteesOf(event);
    const left = [...places.keys()].filter((id) => !nowInvited.has(id));
    // The event is saved. If telling people about it fails, the manager shouldn’t have to save it again.
    runInBackground(() => {
      if (!sendPrompts) return;

      const isMoved = timeAndPlaceFields.some((name) => !isDeepStrictEqual(event[name], known[name]));
      const silent = new Set(
        view.calendar.inviteesWithoutAnswer(event).map(({ userAccountId }) => userAccountId),
      );
      const asked = onlyNonResponders ? [...silent] : [...nowInvited.keys()];
      const userIds = withoutAccompanyingGuardians(view, session, event, asked);
      const reason = updateFields.notificationText;
      const hasNews = isMoved || isCancelled(event);
      // People who have answered only hear what has changed. People who are newly invited are asked to answer, even if
      // they were invited before.
      const hearsNews = (id: number) => wasTold && places.has(id) && (hasNews || !silent.has(id));
      const knew = userIds.filter(hearsNews);
      const others = userIds.filter((id) => !hearsNews(id));
      const isOneOfMany = isNew || publishICal === false;
      const telling = { reason, isOneOfMany };
      const isAsked =
        others.length > 0 && sendEventNews(view, session, event, 'invited', { ...telling, userIds: others });
      // Parents who are asked to answer for one child get the manager’s note in that message. They need no second
      // message about another child who has already answered.
      const except = (!hasNews && isAsked) || undefined;
      if (knew.length) {
        sendEventNews(view, session, event, 'changed', {
          ...telling,
          userIds: knew,
          before: known,
          except,
        });
      }
      if (left.length && isUpcoming(known)) {
        sendEventNews(view, session, known, 'withdrawn', { userIds: left });
      }
    });
    runInBackground(() => pushChangedEvent(view, session, event, isNew ? undefined : known, left));
    if (hasScore(event) && !hasScore(known)) {
      runInBackground(() => markQuestionsAsRead(view, session, event));
    }
    return { eventFixture: view.show(event) };
  },

  pushEventUpdate: ({ eventFixtureId }, session) => {
    const view = new EventView(session);
    const event = view.findToMarkPresence(eventFixtureId);
    const people = userIdsWithEvent(view, session, event);
    session.push('pushEventUpdate', { eventFixture: sendableEvent(event) }, people);
    return {};
  },

  cancelEventFixture: ({ eventFixtureId, notifyAll }, session) =>
    changeEvent(session, eventFixtureId, notifyAll !== false && 'cancelled', (event) => ({
      cancelledDate: Date.now(),
      responseOptions: {
        ...event.responseOptions,
        cancelledById: event.responseOptions?.cancelledById ?? session.userId,
      },
    })),

  reinstateEventFixture: ({ eventFixtureId, notifyAll }, session) =>
    changeEvent(session, eventFixtureId, notifyAll !== false && 'reinstated', ({ responseOptions }) => ({
      cancelledDate: -1,
      responseOptions: { ...responseOptions, cancelledById: undefined, cancelledMessage: undefined },
    })),

  deleteEvent: ({ eventFixtureId }, session) =>
    changeEvent(session, eventFixtureId, false, (event) => {
      const { userId: userAccountId, rights, clubRecord } = session;
      const isAllowed = canDeleteEvent(event, { userAccountId, clubAdmin: rights.clubAdmin }, clubRecord);
      refuseUnless(isAllowed, 'Only the person who created this event or an administrator can delete it');
      return { deletedDate: Date.now() };
    }),

  publishEvent: async ({ eventFixtureId }, session) => {
    // Everybody who sees an event may share it.
    const event = new EventView(session).find(eventFixtureId);
    refuseUnless(isExistingEvent(event), 'This event has been deleted');
    refuseUnless(isPublicEvent(event), 'This event is still a draft, so it doesn’t have a public page yet');
    const { eventFixtureId: id } = event;
    const { world, club, userId } = session;
    sharedEventIdsOf(world).add(id);
    try {
      const order = { isPublishing: true, changes: 'none' } as const;
      await rendererOf(world).render(club, `page=events/event/${id}`, userId, order);
      return { htmlUrl: `${world.origin}/sites/${club}/events/event/${id}` };
    } catch {
      // If the page can’t be drawn, for example without a browser, return the address of a plain page.
      return { htmlUrl: `${world.origin}/brivel/events/event/${club}/${id}` };
    }
  },

  clubEvents: ({ startDate, endDate, eventTypes, contactLabelIds }, session) => {
    const view = new EventView(session);
    const asked = new Set(
      contactLabelIds?.length
        ? withTeamsBelow(
            session,
            contactLabelIds.map((id) => label(session, id, 'see').contactLabelId),
          )
        : [],
    );
    const found = [...view.calendar.events.values()].filter(
      (event) =>
        event.startDate >= startDate &&
        event.startDate <= endDate &&
        (!eventTypes?.length || eventTypes.includes(event.eventType)) &&
        (!asked.size || event.contactLabelIds.some((id) => asked.has(id))) &&
        view.canSee(event),
    );
    return { eventFixtures: found.map((event) => view.show(event)) };
  },

  productEventFixtures: ({ stripeProductId }, session) => {
    const view = new EventView(session);
    const linked = view
      .visibleEvents()
      .filter(
        (event) =>
          isExistingEvent(event) && event.stripeProductIds?.some((id) => matchesId(stripeProductId, id)),
      );
    return { eventFixtures: linked.map((event) => view.show(event)) };
  },

  batchEvents: ({ batchId }, session) => {
    const view = new EventView(session);
    const batch = view.visibleEvents().filter((event) => matchesId(batchId, event.batchId ?? 0));
    return { eventFixtures: batch.map((event) => view.show(event)) };
  },
};

/** Marks events as changed when tickets were sold, because the number of free places has changed. */
function markEventsWithNewSales(view: EventView, { world, club }: Session, since: number): void {
  const { events } = view.calendar;
  for (const { eventFixtureId, editedTimestamp } of ledgerOf(world)(club).findChangedInvoices(
    since,
    isForEvent,
  )) {
    const event = events.get(eventFixtureId);
    if (event && event.editedDate < editedTimestamp) {
      events.set(eventFixtureId, withEditedDate(event, editedTimestamp));
    }
  }
}

/**
 * Merges the result of a match with what others have entered meanwhile, perhaps without a network. If two people have
 * changed the same field, the later change wins. If home and away were swapped, each score stays with its team.
 */
function mergeWithLatestResult(
  { calendar }: EventView,
  session: Session,
  known: StoredEvent,
  { updateFields = {}, statisticsBefore, before: saw }: SaveRequest,
): Partial<StoredEvent> {
  const { eventFixtureId, homeScore, awayScore, homeFixture, statistics = [] } = known;
  const isScored = 'homeScore' in updateFields || 'awayScore' in updateFields;
  const score = `score ${eventFixtureId}`;
  const isOlder = isScored && calendar.hasNewerChange(session, score);
  if (isScored && !isOlder) {
    calendar.recordChange(session, score);
  }
  const [before, after] = [statisticsBefore, updateFields.statistics] as (MatchStatistic[] | undefined)[];
  const isNoted = Array.isArray(before) && Array.isArray(after);
  const seen = { ...known, ...(saw as Partial<EventFixture> | undefined) };
  const isSided = !!saw?.homeFixture && (isScored || 'homeFixture' in updateFields);
  const mine = { ...seen, ...(updateFields as Partial<EventFixture>) };
  return {
    ...(isSided && (isOlder ? mergeResult(mine, seen, known) : mergeResult(known, seen, mine))),
    ...(isOlder && !isSided && { homeScore, awayScore, homeFixture }),
    ...(isNoted && { statistics: mergeStatistics(statistics, before, after) }),
  };
}

/**
 * Refuses to invite teams that the person doesn’t manage to a match or training. Teams that were invited before may
 * stay. To a social event, managers may invite everybody.
 */
function refuseUnlessCanInvite(
  view: EventView,
  event: StoredEvent,
  known: Pick<StoredEvent, 'eventType' | 'contactLabelIds'>,
) {
  const { contactLabelIds: teams, eventType } = event;
  const before = known.eventType === eventType ? known.contactLabelIds : [];
  if (eventType === 'Social') return;

  const added = teams.filter((id) => !before.includes(id));
  const mayInvite = added.every((id) => view.canManageTeams([id], eventType));
  refuseUnless(mayInvite, 'Only managers of the team can do this');
}

/**
 * Whether somebody stays invited although their team no longer is: guests, selected players and people who have paid.
 * After the event, everybody who has answered stays on the list.
 */
function staysAsGuest({ calendar }: EventView, event: StoredEvent, place: EventUser): boolean {
  const { roleInTeam, responseType, userAccountId } = place;
  if (roleInTeam === 'Guest' || isSelected(place) || (!isUpcoming(event) && responseType)) return true;
  return !!soldPlacesByEvent(calendar).get(event.eventFixtureId)?.paymentTimes.get(userAccountId);
}

/** If the event has moved to another day, people have to answer and confirm again. */
function askAgainAfterMove({ calendar }: EventView, event: StoredEvent, known: StoredEvent): void {
  if (calendar.isSameDay(event.startDate, known.startDate) || !isUpcoming(event)) return;
  calendar.rememberPreviousStart(known);
  const places = calendar.inviteesOf(known);
  for (const place of places.values()) {
    if ((place.acknowledgedSelection ?? -1) > 0) {
      places.set(place.userAccountId, { ...place, acknowledgedSelection: -1 });
    }
  }
}

/** A time for the next change. It is later than that of every earlier change, so that a sync can tell them apart. */
export function nextEditedDate({ calendar }: EventView): number {
  let latest = 0;
  for (const { editedDate } of calendar.events.values()) {
    latest = Math.max(latest, editedDate);
  }
  return Math.max(Date.now(), latest + 1);
}

/**
 * The people who have the event in their calendar: those who are invited, their guardians, the managers, and people who
 * follow all matches.
 */
export function userIdsWithEvent({ calendar }: EventView, session: Session, event: StoredEvent): number[] {
  const places = calendar.inviteesOf(event);
  const isAnnounced = calendar.isVisibleToInvitees(event);
  return session.world
    .members(session.club)
    .filter(
      (member) =>
        isEventManager(session, event, member.userAccountId) ||
        (isAnnounced && (places.has(member.userAccountId) || followsMatch(session.world, member, event))),
    )
    .flatMap(({ userAccountId, guardianIds }) => [
      userAccountId,
      ...(isAnnounced && places.has(userAccountId) ? guardianIds : []),
    ]);
}

/**
 * Sends a changed event to everybody who has it in their calendar. If it has become a draft, it disappears for people
 * who may no longer see it.
 */
export function pushChangedEvent(
  view: EventView,
  session: Session,
  event: StoredEvent,
  before?: StoredEvent,
  left: readonly number[] = [],
): void {
  const people = userIdsWithEvent(view, session, event);
  if (left.length || !isExistingEvent(event) || isCancelled(event)) {
    removeEventQuestions(view.calendar, event);
  }
  session.push('saveEvent', { eventFixture: sendableEvent(event) }, people);
  for (const follow of session.world.calendarListeners) {
    follow(session.club);
  }
  removeFromCalendars(left, people, view, session, event);
  if (!before || view.calendar.isVisibleToInvitees(event) || !view.calendar.isVisibleToInvitees(before))
    return;

  const knew = userIdsWithEvent(view, session, before).filter((id) => !people.includes(id));
  session.push('saveEvent', { eventFixture: view.asDeleted(event) }, knew);
}

/**
 * Removes the event from the calendars of the people in `left` and of their guardians. Anybody who is also in `people`
 * is still invited and keeps the event.
 */
export function removeFromCalendars(
  left: readonly number[],
  people: readonly number[],
  view: EventView,
  session: Session,
  event: StoredEvent,
): void {
  const gone = left
    .flatMap((id) => [id, ...(session.world.membership(session.club, id)?.guardianIds ?? [])])
    .filter((id) => !people.includes(id));
  if (gone.length) {
    session.push('saveEvent', { eventFixture: view.asDeleted(event) }, gone);
  }
}

/** Marks questions about an event as read, if the person has answered or the result is known. */
export function markQuestionsAsRead({ calendar }: EventView, session: Session, event: StoredEvent): void {
  const places = calendar.inviteesOf(event);
  const toCome = (id: number) => {
    const place = places.get(id);
    return !!place && calendar.hasToAnswer(event, place);
  };
  const still = { toCome, result: !hasScore(event) };
  notificationsOf(session.world).readQuestions(event.eventFixtureId, still, session);
}

type SaveRequest = HandlerRequest<'saveEvent'>;

/**
 * Whether a request only publishes a report about an event, by somebody who was asked to write it. All other changes
 * are for managers.
 */
function isOnlyReport({ eventFixtureId, updateFields = {} }: SaveRequest, session: Session): boolean {
  if (isMissingId(eventFixtureId) || Object.keys(updateFields).join() !== 'publishOptions') return false;
  const view = new EventView(session);
  const event = view.find(eventFixtureId);
  return isExistingEvent(event) && !view.canManage(event) && view.canWriteReport(event);
}

function saveReportLink({ eventFixtureId: named, updateFields }: SaveRequest, session: Session) {
  const view = new EventView(session);
  const known = view.find(named);
  const { eventFixtureId } = known;
  const isLive = updateFields?.publishOptions?.reportUrl === `events/reports/${eventFixtureId}`;
  const reportUrl = isLive ? `events/reports/${eventFixtureId}` : undefined;
  const publishOptions = { ...known.publishOptions, reportUrl };
  const event = { ...withEditedDate(known, nextEditedDate(view)), publishOptions };
  view.calendar.events.set(eventFixtureId, event);
  pushChangedEvent(view, session, event, known);
  return { eventFixture: view.show(event) };
}

function changeEvent(
  session: Session,
  named: UntrustedId,
  news: 'cancelled' | 'reinstated' | false,
  fields: (event: StoredEvent) => Partial<StoredEvent>,
) {
  const view = new EventView(session);
  const known = view.findManaged(named);
  const event = { ...known, ...fields(known), editedDate: nextEditedDate(view), changedDate: undefined };
  view.calendar.events.set(known.eventFixtureId, event);
  // Outstanding payments for a cancelled event must not go through any more.
  if (isCancelled(event) || !isExistingEvent(event)) {
    ledgerOf(session.world)(session.club).cancelPayments(
      (one) => one.eventFixtureId === event.eventFixtureId,
    );
  }
  // Only tell people about events that are still to come, and only once if two managers cancel an event at the same
  // time.
  if (news && isUpcoming(event) && isCancelled(event) !== isCancelled(known)) {
    const isOff = news === 'cancelled';
    const reason = isOff ? event.responseOptions?.cancelledMessage : undefined;
    sendEventNews(view, session, event, news, { reason, ...(isOff && { paid: paidFor(session, event) }) });
  }
  pushChangedEvent(view, session, event, known);
  return { eventFixture: view.show(event) };
}

/**
 * Returns a function that says how much these people have paid for a cancelled event, so that the letter can mention a
 * refund.
 */
function paidFor({ world, club, clubRecord }: Session, { eventFixtureId }: StoredEvent) {
  const paid = ledgerOf(world)(club).findInvoices(
    (invoice) => invoice.eventFixtureId === eventFixtureId && isPaymentReceived(invoice),
  );
  return (people: readonly number[]) => {
    const own = paid.filter(({ userAccountId }) => people.includes(userAccountId));
    const [first] = own;
    return first && LocaleFormatter.of(clubRecord).money(sumAmounts(own.map(chargedAmount)), first.currency);
  };
}

/** The events of one member between two times, with their answer to each event. */
export function attendanceOf(session: Session, userAccountId: number, from: number, to: number) {
  const view = new EventView(session);
  const { calendar } = view;
  const member = session.world.membership(session.club, userAccountId);
  return [...calendar.events.values()].flatMap((event) => {
    const isThen = isExistingEvent(event) && event.startDate >= from && event.startDate <= to;
    if (!member || !isThen || !calendar.isInvited(event, member) || !view.canSee(event)) return [];
    const known = calendar.inviteesOf(event).get(userAccountId);
    return { ...sendableEvent(event), eventUserStatus: known ? view.visibleInvitee(event, known) : null };
  });
}
