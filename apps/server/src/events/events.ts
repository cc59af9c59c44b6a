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
import { soldPlaces } from '../payments/invoices/places';
import { isMissingId, matchesId } from '../record-access';
import { isValidTimestamp } from '../values';
import { rendererOf } from '../website/site-renderer';
import { allowedChanges, mergeIntoLatest } from '../writing';
import { plainEvent } from './demo';
import { takeBackQuestions } from './reminders';
import { follows, membersOn, runs, sameWith, sharedOf, told, withThoseBelow, type KeptEvent } from './state';
import { tell, withoutCompanions } from './tell';
import { EventView } from './view';

/** With another of these people have to plan anew. */
const whenAndWhere = [
  ...(['startDate', 'matchTime', 'meetTime', 'endDate'] as const),
  ...(['locationAddress', 'matchLocation', 'meetLocation'] as const),
];

const isForEvent = ({ eventFixtureId }: Pick<KeptEvent, 'eventFixtureId'>) => eventFixtureId > 0;

export const eventHandlers: Handlers<EventsMethods> = {
  syncEvents: ({ syncTimestamp = -1 }, session) => {
    const view = new EventView(session);
    dateBySales(view, session, syncTimestamp);
    const eventFixtures = [...view.calendar.events.values()].flatMap((event) => {
      const isChanged = event.editedDate > syncTimestamp;
      // Time alone makes a draft known.
      const mayBeNew = !!event.publishOptions?.draftEvent && event.startDate > syncTimestamp;
      if (!isChanged && !mayBeNew) return [];

      // Looking whom it concerns takes longer.
      const isTheirs = view.concerns(event);
      if (isTheirs && view.sees(event)) return view.show(event);
      // The device may know it from before.
      return isChanged && syncTimestamp > 0 && (isTheirs || view.hasLeft(event)) ? view.hidden(event) : [];
    });
    return { eventFixtures };
  },

  getEventFixture: ({ eventFixtureId }, session) => {
    const view = new EventView(session);
    return { eventFixture: view.show(view.find(eventFixtureId)) };
  },

  saveEvent: (change, session) => {
    if (onlyReports(change, session)) return saveReport(change, session);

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
    // Nobody makes it longer by naming a team again and again.
    const asked = labelIds && [...new Set(labelIds)];
    const chosen = asked && includeSubContactLabels ? withThoseBelow({ world, club }, asked) : asked;
    const before = change.before as Partial<EventFixture> | undefined;
    const known = isNew
      ? {
          ...plainEvent,
          eventFixtureId: world.nextId('eventFixture'),
          creatorId: userId,
          contactLabelIds: [],
        }
      : view.managed(named);
    const teams = chosen && mergeChanges(before?.contactLabelIds, chosen, known.contactLabelIds);
    const sent = allowedChanges(updateFields as Partial<EventFixture>, eventWriters, () => true);
    const event: KeptEvent = {
      ...known,
      ...mergeIntoLatest<KeptEvent>(known, sent, before),
      ...(!isNew && withOthersResult(view, session, known, change)),
      addressBookId: clubRecord.addressBookId,
      contactLabelIds: teams ?? known.contactLabelIds,
      editedDate: now(view),
      changedDate: undefined,
    };
    if (isNew) {
      refuseUnless(session.canPlanEvents, 'Only managers of a team can do this');
    }
    insistMayInvite(view, event, known);
    refuseUnless(event.title?.trim(), 'An event needs a title');
    refuseUnless(event.startDate > 0, 'An event needs a time');
    const times = [event.startDate, event.matchTime, event.meetTime, event.endDate].map((time) => time ?? -1);
    refuseUnless(times.every(isValidTimestamp), 'This isn’t a valid time');
    if (isNew) {
      event.batchId = view.calendar.batchFor(event, series);
    }

    const places = new Map(isNew ? [] : view.calendar.placesOf(known));
    // Of a draft nobody was told yet, so nothing of it has changed for them.
    const wasTold = !isNew && view.calendar.isVisibleToInvitees(known);
    const invited = membersOn({ world, club }, event.contactLabelIds, event.eventType === 'Social');
    if (isNew || teams) {
      const isAsked = new Set(invited.map(({ userAccountId }) => userAccountId));
      const guests = [...places.values()]
        .filter((place) => !isAsked.has(place.userAccountId) && staysAsGuest(view, known, place))
        .map((place) => ({ ...place, roleInTeam: 'Guest' }));
      view.calendar.inviteMembers(event, invited, guests);
    }
    if (!isNew) {
      askAnew(view, event, known);
    }
    view.calendar.events.set(event.eventFixtureId, event);
    const nowInvited = view.calendar.placesOf(event);
    const left = [...places.keys()].filter((id) => !nowInvited.has(id));
    // It is saved: where telling others fails, it isn't to be done again.
    runInBackground(() => {
      if (!sendPrompts) return;

      const isMoved = whenAndWhere.some((name) => !isDeepStrictEqual(event[name], known[name]));
      const silent = new Set(view.calendar.silentAbout(event).map(({ userAccountId }) => userAccountId));
      const asked = onlyNonResponders ? [...silent] : [...nowInvited.keys()];
      const userIds = withoutCompanions(view, session, event, asked);
      const reason = updateFields.notificationText;
      const hasNews = isMoved || isCancelled(event);
      // Who has answered isn't asked again because of a note. Who comes in is asked, also who was there before.
      const hearsNews = (id: number) => wasTold && places.has(id) && (hasNews || !silent.has(id));
      const knew = userIds.filter(hearsNews);
      const others = userIds.filter((id) => !hearsNews(id));
      const isOneOfMany = isNew || publishICal === false;
      const telling = { reason, isOneOfMany };
      const isAsked =
        others.length > 0 && tell(view, session, event, 'invited', { ...telling, userIds: others });
      // Who is asked about one child reads the note there, also for another who has answered.
      const except = (!hasNews && isAsked) || undefined;
      if (knew.length) {
        tell(view, session, event, 'changed', {
          ...telling,
          userIds: knew,
          before: known,
          except,
        });
      }
      if (left.length && isUpcoming(known)) {
        tell(view, session, known, 'withdrawn', { userIds: left });
      }
    });
    runInBackground(() => announce(view, session, event, isNew ? undefined : known, left));
    if (hasScore(event) && !hasScore(known)) {
      runInBackground(() => readQuestions(view, session, event));
    }
    return { eventFixture: view.show(event) };
  },

  pushEventUpdate: ({ eventFixtureId }, session) => {
    const view = new EventView(session);
    const event = view.registered(eventFixtureId);
    const people = concerned(view, session, event);
    session.push('pushEventUpdate', { eventFixture: told(event) }, people);
    return {};
  },

  cancelEventFixture: ({ eventFixtureId, notifyAll }, session) =>
    change(session, eventFixtureId, notifyAll !== false && 'cancelled', (event) => ({
      cancelledDate: Date.now(),
      responseOptions: {
        ...event.responseOptions,
        cancelledById: event.responseOptions?.cancelledById ?? session.userId,
      },
    })),

  reinstateEventFixture: ({ eventFixtureId, notifyAll }, session) =>
    change(session, eventFixtureId, notifyAll !== false && 'reinstated', ({ responseOptions }) => ({
      cancelledDate: -1,
      responseOptions: { ...responseOptions, cancelledById: undefined, cancelledMessage: undefined },
    })),

  deleteEvent: ({ eventFixtureId }, session) =>
    change(session, eventFixtureId, false, (event) => {
      const { userId: userAccountId, rights, clubRecord } = session;
      const isAllowed = canDeleteEvent(event, { userAccountId, clubAdmin: rights.clubAdmin }, clubRecord);
      refuseUnless(isAllowed, 'Only who made this event, or an administrator, can delete it');
      return { deletedDate: Date.now() };
    }),

  publishEvent: async ({ eventFixtureId }, session) => {
    // Who sees an event may share it.
    const event = new EventView(session).find(eventFixtureId);
    refuseUnless(isExistingEvent(event), 'This event was deleted');
    refuseUnless(isPublicEvent(event), 'A draft has no page for others yet');
    const { eventFixtureId: id } = event;
    const { world, club, userId } = session;
    sharedOf(world).add(id);
    try {
      const order = { isPublishing: true, changes: 'none' } as const;
      await rendererOf(world).render(club, `page=events/event/${id}`, userId, order);
      return { htmlUrl: `${world.origin}/sites/${club}/events/event/${id}` };
    } catch {
      // A machine without a browser has a plain page for it.
      return { htmlUrl: `${world.origin}/brivel/events/event/${club}/${id}` };
    }
  },

  clubEvents: ({ startDate, endDate, eventTypes, contactLabelIds }, session) => {
    const view = new EventView(session);
    const asked = new Set(
      contactLabelIds?.length
        ? withThoseBelow(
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
        view.sees(event),
    );
    return { eventFixtures: found.map((event) => view.show(event)) };
  },

  productEventFixtures: ({ stripeProductId }, session) => {
    const view = new EventView(session);
    const linked = view
      .seen()
      .filter(
        (event) =>
          isExistingEvent(event) && event.stripeProductIds?.some((id) => matchesId(stripeProductId, id)),
      );
    return { eventFixtures: linked.map((event) => view.show(event)) };
  },

  batchEvents: ({ batchId }, session) => {
    const view = new EventView(session);
    const batch = view.seen().filter((event) => matchesId(batchId, event.batchId ?? 0));
    return { eventFixtures: batch.map((event) => view.show(event)) };
  },
};

/** Whoever buys a ticket changes how many are left, and what their other devices say: once for each sale. */
function dateBySales(view: EventView, { world, club }: Session, since: number): void {
  const { events } = view.calendar;
  for (const { eventFixtureId, editedTimestamp } of ledgerOf(world)(club).changedSince(since, isForEvent)) {
    const event = events.get(eventFixtureId);
    if (event && event.editedDate < editedTimestamp) {
      events.set(eventFixtureId, sameWith(event, editedTimestamp));
    }
  }
}

/**
 * Several people write down the same match, some without a network. Of what two changed the last one's word holds, on the side
 * where the club played by now, and all else that anybody noted stays.
 */
function withOthersResult(
  { calendar }: EventView,
  session: Session,
  known: KeptEvent,
  { updateFields = {}, statisticsBefore, before: saw }: Save,
): Partial<KeptEvent> {
  const { eventFixtureId, homeScore, awayScore, homeFixture, statistics = [] } = known;
  const isScored = 'homeScore' in updateFields || 'awayScore' in updateFields;
  const score = `score ${eventFixtureId}`;
  const isOlder = isScored && calendar.hasNewer(session, score);
  if (isScored && !isOlder) {
    calendar.note(session, score);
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
 * Any manager may invite anybody to a social. To matches and trainings managers invite their own teams, beside those that
 * were invited before.
 */
function insistMayInvite(
  view: EventView,
  event: KeptEvent,
  known: Pick<KeptEvent, 'eventType' | 'contactLabelIds'>,
) {
  const { contactLabelIds: teams, eventType } = event;
  const before = known.eventType === eventType ? known.contactLabelIds : [];
  if (eventType === 'Social') return;

  const added = teams.filter((id) => !before.includes(id));
  const mayInvite = added.every((id) => view.managesTeams([id], eventType));
  refuseUnless(mayInvite, 'Only managers of the team can do this');
}

/**
 * Whether somebody is still expected when their team isn't any more: who was asked alone, picked, or has paid. Who came to
 * what is over stays in its list.
 */
function staysAsGuest({ calendar }: EventView, event: KeptEvent, place: EventUser): boolean {
  const { roleInTeam, responseType, userAccountId } = place;
  if (roleInTeam === 'Guest' || isSelected(place) || (!isUpcoming(event) && responseType)) return true;
  return !!soldPlaces(calendar).get(event.eventFixtureId)?.paid.get(userAccountId);
}

/** What people answered, and who has confirmed to play, was said for the day that it had. */
function askAnew({ calendar }: EventView, event: KeptEvent, known: KeptEvent): void {
  if (calendar.isSameDay(event.startDate, known.startDate) || !isUpcoming(event)) return;
  calendar.noteMove(known);
  const places = calendar.placesOf(known);
  for (const place of places.values()) {
    if ((place.acknowledgedSelection ?? -1) > 0) {
      places.set(place.userAccountId, { ...place, acknowledgedSelection: -1 });
    }
  }
}

/** Changes that come in the same moment are still told apart by a sync. */
export function now({ calendar }: EventView): number {
  let latest = 0;
  for (const { editedDate } of calendar.events.values()) {
    latest = Math.max(latest, editedDate);
  }
  return Math.max(Date.now(), latest + 1);
}

/** Who has the event in their calendar: invited people, their guardians, and those who manage it or follow all matches. */
export function concerned({ calendar }: EventView, session: Session, event: KeptEvent): number[] {
  const places = calendar.placesOf(event);
  const isAnnounced = calendar.isVisibleToInvitees(event);
  return session.world
    .members(session.club)
    .filter(
      (member) =>
        runs(session, event, member.userAccountId) ||
        (isAnnounced && (places.has(member.userAccountId) || follows(session.world, member, event))),
    )
    .flatMap(({ userAccountId, guardianIds }) => [
      userAccountId,
      ...(isAnnounced && places.has(userAccountId) ? guardianIds : []),
    ]);
}

/** Tells whom it concerns. What has become a draft disappears from the calendars of those who may not know it now. */
export function announce(
  view: EventView,
  session: Session,
  event: KeptEvent,
  before?: KeptEvent,
  left: readonly number[] = [],
): void {
  const people = concerned(view, session, event);
  if (left.length || !isExistingEvent(event) || isCancelled(event)) {
    takeBackQuestions(view.calendar, event);
  }
  session.push('saveEvent', { eventFixture: told(event) }, people);
  for (const follow of session.world.calendarListeners) {
    follow(session.club);
  }
  hideFrom(left, people, view, session, event);
  if (!before || view.calendar.isVisibleToInvitees(event) || !view.calendar.isVisibleToInvitees(before))
    return;

  const knew = concerned(view, session, before).filter((id) => !people.includes(id));
  session.push('saveEvent', { eventFixture: view.hidden(event) }, knew);
}

/** Those who were invited, and their parents, lose it from their calendars, unless it is among `people`'s. */
export function hideFrom(
  left: readonly number[],
  people: readonly number[],
  view: EventView,
  session: Session,
  event: KeptEvent,
): void {
  const gone = left
    .flatMap((id) => [id, ...(session.world.membership(session.club, id)?.guardianIds ?? [])])
    .filter((id) => !people.includes(id));
  if (gone.length) {
    session.push('saveEvent', { eventFixture: view.hidden(event) }, gone);
  }
}

/** Who has answered, or said how it ended, needn't read the question. */
export function readQuestions({ calendar }: EventView, session: Session, event: KeptEvent): void {
  const places = calendar.placesOf(event);
  const toCome = (id: number) => {
    const place = places.get(id);
    return !!place && calendar.owesAnswer(event, place);
  };
  const still = { toCome, result: !hasScore(event) };
  notificationsOf(session.world).readQuestions(event.eventFixtureId, still, session);
}

type Save = HandlerRequest<'saveEvent'>;

/** Who was asked to write about an event says when that is live. All else there is its managers' to change. */
function onlyReports({ eventFixtureId, updateFields = {} }: Save, session: Session): boolean {
  if (isMissingId(eventFixtureId) || Object.keys(updateFields).join() !== 'publishOptions') return false;
  const view = new EventView(session);
  const event = view.find(eventFixtureId);
  return isExistingEvent(event) && !view.manages(event) && view.reports(event);
}

function saveReport({ eventFixtureId: named, updateFields }: Save, session: Session) {
  const view = new EventView(session);
  const known = view.find(named);
  const { eventFixtureId } = known;
  const isLive = updateFields?.publishOptions?.reportUrl === `events/reports/${eventFixtureId}`;
  const reportUrl = isLive ? `events/reports/${eventFixtureId}` : undefined;
  const publishOptions = { ...known.publishOptions, reportUrl };
  const event = { ...sameWith(known, now(view)), publishOptions };
  view.calendar.events.set(eventFixtureId, event);
  announce(view, session, event, known);
  return { eventFixture: view.show(event) };
}

function change(
  session: Session,
  named: UntrustedId,
  news: 'cancelled' | 'reinstated' | false,
  fields: (event: KeptEvent) => Partial<KeptEvent>,
) {
  const view = new EventView(session);
  const known = view.managed(named);
  const event = { ...known, ...fields(known), editedDate: now(view), changedDate: undefined };
  view.calendar.events.set(known.eventFixtureId, event);
  // Nobody pays for it now, whatever their bank still asks.
  if (isCancelled(event) || !isExistingEvent(event)) {
    ledgerOf(session.world)(session.club).endPayments((one) => one.eventFixtureId === event.eventFixtureId);
  }
  // Who was there, or not, needs no word of it, and nobody a second one: two managers may call it off at once.
  if (news && isUpcoming(event) && isCancelled(event) !== isCancelled(known)) {
    const isOff = news === 'cancelled';
    const reason = isOff ? event.responseOptions?.cancelledMessage : undefined;
    tell(view, session, event, news, { reason, ...(isOff && { paid: paidFor(session, event) }) });
  }
  announce(view, session, event, known);
  return { eventFixture: view.show(event) };
}

/** Who has paid for what is called off wants to know about the money. */
function paidFor({ world, club, clubRecord }: Session, { eventFixtureId }: KeptEvent) {
  const paid = ledgerOf(world)(club).live(
    (invoice) => invoice.eventFixtureId === eventFixtureId && isPaymentReceived(invoice),
  );
  return (people: readonly number[]) => {
    const own = paid.filter(({ userAccountId }) => people.includes(userAccountId));
    const [first] = own;
    return first && LocaleFormatter.of(clubRecord).money(sumAmounts(own.map(chargedAmount)), first.currency);
  };
}

/** For other areas: the events of one member between two times, with their place in each. */
export function attendance(session: Session, userAccountId: number, from: number, to: number) {
  const view = new EventView(session);
  const { calendar } = view;
  const member = session.world.membership(session.club, userAccountId);
  return [...calendar.events.values()].flatMap((event) => {
    const isThen = isExistingEvent(event) && event.startDate >= from && event.startDate <= to;
    if (!member || !isThen || !calendar.isInvited(event, member) || !view.sees(event)) return [];
    const known = calendar.placesOf(event).get(userAccountId);
    return { ...told(event), eventUserStatus: known ? view.shownPlace(event, known) : null };
  });
}
