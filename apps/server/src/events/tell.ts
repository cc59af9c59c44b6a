import { deadlinePassed, isCancelled, isExistingEvent, isSelected, isUpcoming } from '@common/events';
import { labelsById, managesAnyLabel } from '@common/members';
import { DAY_MS } from '@common/time';
import type { EventUser } from '@common/wire/events';
import type { NotificationEvent } from '@common/wire/newsfeed';
import { runLater } from '../background';
import { labelsOf } from '../contacts/records';
import { directoryOf } from '../contacts/state';
import type { Session, UntrustedId } from '../handlers';
import { LocaleFormatter, type Recipient, recipientsOf, type Sender } from '../letters';
import { aboutEvent } from '../newsfeed/notifications';
import { isMissingId } from '../record-access';
import { areaState } from '../world';
import {
  cancelledPrefix,
  changedSeveral,
  eventChangedText,
  eventLetters,
  eventReinstatedText,
  invitedToSeveral,
  meetingTimeText,
  notInvitedText,
  previousTimeText,
} from './letters';
import { event } from './record-access';
import { isInvitedAsGuardian, type StoredEvent } from './state';
import type { EventView } from './view';

/** The name of each kind of news among the app’s notifications. */
const names = {
  invited: 'firstPrompt',
  changed: 'edited',
  cancelled: 'cancelled',
  reinstated: 'edited',
  withdrawn: 'edited',
  selected: 'selected',
  dropped: 'dropped',
  lastCall: 'finalPrompt',
} satisfies Record<keyof typeof eventLetters, string>;

/**
 * How long a letter about an event is held back. News of other events, such as those of a whole season, can then go
 * into the same letter.
 */
const SERIES_PAUSE = 3000;

interface Planned {
  title: string;
  /** The time and place. */
  about: string;
  isAskedAnew: boolean;
  /** The event in the form that the app’s notifications use. */
  noted: NotificationEvent[];
}

interface Waiting {
  events: Planned[];
  timer?: ReturnType<typeof setTimeout>;
}
const waitingOf = areaState(() => new Map<string, Waiting>());

/** What people last heard about their selection, by event and person. */
const heardOf = areaState(() => new Map<string, 'selected' | 'dropped'>());

/**
 * Whether somebody doesn’t know yet that they were selected or dropped. Two managers may select the same person, and
 * confirming the team tells everybody again.
 */
function isNews(session: Session, { eventFixtureId }: StoredEvent, news: string, userId: number): boolean {
  if (news !== 'selected' && news !== 'dropped') return true;

  const heard = heardOf(session.world);
  const key = `${eventFixtureId} ${userId}`;
  if (heard.get(key) === news) return false;

  heard.set(key, news);
  return true;
}

interface Choice {
  /** The people to tell. Without this, everybody who is invited. */
  userIds?: Iterable<number>;
  /** The event before it was changed. */
  before?: StoredEvent;
  /** Whether more events are being changed at the same time. Then they share a letter. */
  isOneOfMany?: boolean;
  /** People who get this news in another message. */
  except?: ReadonlySet<number>;
  /** Whether this is an automatic reminder. Then the manager in whose name it is sent gets it, too. */
  isDue?: boolean;
  /** The manager’s own words, which follow the usual ones. */
  reason?: string;
  /** Returns what these people have paid for the event. */
  paid?: (people: readonly number[]) => string | undefined;
}

/** The letters that can be about several events. */
const toSeveral = { invited: invitedToSeveral, changed: changedSeveral };

/**
 * Sends letters and notifications about an event, but only to people who can see it. Returns the ids of the people who
 * were told.
 */
export function sendEventNews(
  view: EventView,
  session: Session,
  event: StoredEvent,
  news: keyof typeof eventLetters,
  { userIds, before, isOneOfMany, except, isDue = false, reason, paid }: Choice = {},
): ReadonlySet<number> {
  const told = new Set<number>();
  if (news !== 'dropped' && !view.calendar.isVisibleToInvitees(event)) return told;
  // Nobody is invited to a cancelled event.
  if (isCancelled(event) && ['invited', 'lastCall', 'selected'].includes(news)) return told;
  // Managers may enter the team after the match, or their phone may have sent it later. Then the players don’t need a
  // message.
  if (!isUpcoming(event) && ['invited', 'selected', 'dropped'].includes(news)) return told;

  const { world, club, userId } = session;
  const places = view.calendar.inviteesOf(event);
  const asked = [...(userIds ?? places.keys())].filter((id) => isNews(session, event, news, id));
  const wording = LocaleFormatter.of(session.clubRecord);
  const isOff = news === 'changed' && isCancelled(event);
  const mark = isOff ? `${cancelledPrefix[wording.language]} ` : '';
  const old =
    news === 'changed' && before && whenOf(wording, before) !== whenOf(wording, event) ? before : undefined;
  const about = mark + lines(view, session, event, old);
  const notificationText = ownWords(session, event, news, reason, old);
  const from = old && { matchTime: old.matchTime, startDate: old.startDate };
  const { contentType, eventFixtures: noted } = aboutEvent(event, notificationText, from);
  const isPrompt = news === 'invited' || news === 'lastCall';
  // Guardians and helpers can’t answer, so they aren’t asked.
  const mayBeAsked = (id: number) => {
    const place = places.get(id);
    return !isPrompt || (!!place && view.calendar.isAskedForAnswer(event, place));
  };
  const concerned = withoutAccompanyingGuardians(view, session, event, asked).filter(mayBeAsked);
  const isTooLate = isPrompt && deadlinePassed(event);
  const choice = {
    allowsTextMessages: true,
    ...(isPrompt && { unlessStopped: 'stopEventPrompts' as const }),
  };
  for (const reader of recipientsOf(session, concerned, choice)) {
    if ((reader.id === userId && !isDue) || hasTurnedOffNotifications(session, event, reader)) continue;
    if (except?.has(reader.id)) continue;
    told.add(reader.id);
    const people = [reader.id, ...reader.concernedUserIds];
    const isAskedAnew =
      (news === 'changed' || news === 'reinstated' || isPrompt) &&
      !isOff &&
      !deadlinePassed(event) &&
      // A reminder about a child says nothing about the reader’s own answer.
      (isPrompt ? reader.concernedUserIds : people).some((id) => {
        const place = places.get(id);
        // If people get a reminder although they have answered, their answer was for another day, or they were invited
        // again.
        if (isPrompt) return !!place?.responseType;
        // Selected players can’t change their answer themselves, so they aren’t asked again.
        return (
          place &&
          view.calendar.startOfOutdatedAnswer(event, place) &&
          view.calendar.hasToAnswer(event, place)
        );
      });
    const note = (planned: Planned[]) =>
      reader.notify(names[news], { contentType, eventFixtures: planned.flatMap((one) => one.noted) });
    const write = (planned: Planned[]) => {
      const isSeries = planned.every(({ title }) => title === event.title);
      const events = planned.map((one) => (isSeries ? one.about : `${one.title}: ${one.about}`));
      return reader.send(isSeries || !isShared(news) ? eventLetters[news] : toSeveral[news], {
        title: event.title,
        events,
        reason,
        paidAmount: paid?.(people),
        isTooLate,
        mustCheckAnswer: planned.some((one) => one.isAskedAnew),
      });
    };
    const planned = { title: event.title, about, isAskedAnew, noted };
    const letter = [news, club, userId, reader.id, people.join(), isTooLate, reason].join('\n');
    const waiting = waitingOf(world);
    // The last event of a series comes without `isOneOfMany`, so also check whether a shared letter is waiting.
    if (isShared(news) && (isOneOfMany || waiting.has(letter))) {
      inSeries(waiting, letter, planned, (all) => {
        write(all);
        note(all);
      });
      continue;
    }
    if (!isDue || !reader.hasMutedApp) {
      write([planned]);
    }
    note([planned]);
  }
  return told;
}

const isShared = (news: keyof typeof eventLetters): news is keyof typeof toSeveral => news in toSeveral;

/** Leaves out guardians whose child is asked, too. */
export function withoutAccompanyingGuardians(
  { calendar }: EventView,
  { world, club }: Session,
  event: StoredEvent,
  asked: readonly number[],
): number[] {
  const places = calendar.inviteesOf(event);
  const isForChild = (id: number) => {
    const place = places.get(id);
    const isOwn = (child: number) => world.membership(club, child)?.guardianIds.includes(id);
    return !!place && isInvitedAsGuardian(event, place) && asked.some(isOwn);
  };
  return asked.filter((id) => !isForChild(id));
}

/**
 * Whether the reader has turned off the notifications of the event’s teams. They still get those about their children.
 */
export function hasTurnedOffNotifications(
  sender: Sender,
  event: StoredEvent,
  { id, dependantIds }: Recipient,
): boolean {
  return !dependantIds.length && hasStopped(sender, event, id, 'stopEventNotifications');
}

/** Leaves out people who have turned off messages about events. A message to a single person always arrives. */
export function withoutMutedMembers(
  session: Session,
  named: UntrustedId | undefined,
  people: readonly number[],
): number[] {
  if (isMissingId(named) || people.length < 2) return [...people];
  const about = event(session, named, 'see');
  const reached = people.filter((id) => !hasStopped(session, about, id, 'stopEventMessages'));
  return reached.length ? reached : [...people];
}

/**
 * Whether somebody has turned off notifications in all their teams that are invited. If they are on none of these, the
 * setting of the section that they manage counts.
 */
function hasStopped(
  { world, club }: Sender,
  { contactLabelIds }: StoredEvent,
  id: number,
  what: 'stopEventNotifications' | 'stopEventMessages',
): boolean {
  const { teamNotificationStops } = directoryOf(world);
  const { roles = [] } = world.membership(club, id) ?? {};
  const ownRoles = roles.filter(({ teamId }) => contactLabelIds.includes(teamId));
  const isAbove = ({ teamId, isManager }: (typeof roles)[0]) =>
    isManager && managesAnyLabel(new Set([teamId]), contactLabelIds, labelsById(labelsOf(world, club)));
  const places = ownRoles.length ? ownRoles : roles.filter(isAbove);
  return (
    places.length > 0 &&
    places.every(({ addressLabelId }) => (teamNotificationStops.get(addressLabelId)?.[what] ?? -1) > 0)
  );
}

/** The text of a notification, if the app’s usual one isn’t enough. */
function ownWords(
  { clubRecord }: Session,
  { title, startDate }: StoredEvent,
  news: keyof typeof eventLetters,
  reason?: string,
  before?: StoredEvent,
): string | undefined {
  const wording = LocaleFormatter.of(clubRecord);
  // A notification doesn’t show the event beside it, so the text names the day.
  const old = before ? ` ${previousTimeText[wording.language](whenOf(wording, before))}` : '';
  const about = `${title} (${wording.day(startDate, 'weekday')})${old}`;
  if (news === 'withdrawn') return notInvitedText[wording.language](about);
  if (news === 'reinstated') return eventReinstatedText[wording.language](about);
  return news === 'changed' && reason ? `${eventChangedText[wording.language](about)} ${reason}` : undefined;
}

/** How long a manager can change a selection before the player is told, in milliseconds. */
const SECOND_THOUGHTS = 8000;

/**
 * Selections that players haven’t been told about yet, by event and person. `wasIn` is whether they were selected
 * before.
 */
const picksOf = areaState(() => new Map<string, { wasIn: boolean; timer: ReturnType<typeof setTimeout> }>());

/** Tells somebody that they were selected or dropped, unless the manager changes it back within a few seconds. */
export function announceSelectionLater(
  view: EventView,
  session: Session,
  { eventFixtureId }: StoredEvent,
  before: EventUser,
): void {
  const picks = picksOf(session.world);
  const { userAccountId } = before;
  const key = `${eventFixtureId} ${userAccountId}`;
  const last = picks.get(key);
  clearTimeout(last?.timer);
  const wasIn = last?.wasIn ?? isSelected(before);
  const timer = runLater(SECOND_THOUGHTS, () => {
    picks.delete(key);
    const event = view.calendar.events.get(eventFixtureId);
    if (!event || !isExistingEvent(event) || isCancelled(event)) return;

    const news = isSelected(view.calendar.inviteesOf(event).get(userAccountId)) ? 'selected' : 'dropped';
    const knew = wasIn && view.calendar.isVisibleToInvitees(event);
    const known = heardOf(session.world).get(key) ?? (knew ? 'selected' : 'dropped');
    if (news !== known) {
      sendEventNews(view, session, event, news, { userIds: [userAccountId] });
    }
  });
  picks.set(key, { wasIn, timer });
}

/** The time, teams, place and link of an event. */
function lines(
  { labels }: EventView,
  { world, club, clubRecord }: Session,
  event: StoredEvent,
  before?: StoredEvent,
): string {
  const wording = LocaleFormatter.of(clubRecord);
  const { meetTime, locationAddress, matchLocation, contactLabelIds } = event;
  const meeting = meetTime > 0 && meetingTimeText[wording.language](wording.time(meetTime));
  const now = [whenOf(wording, event), meeting].filter(Boolean).join(', ');
  const when = [now, before && previousTimeText[wording.language](whenOf(wording, before))];
  const place = [locationAddress?.venueName, matchLocation].filter(Boolean).join(', ');
  const teams = contactLabelIds.flatMap((id) => labels.get(id)?.name ?? []).join(', ');
  const line = [when.filter(Boolean).join(' '), teams, place].filter(Boolean).join(' · ');
  return `${line}\n${world.origin}/app/events/goto/${club}/${event.eventFixtureId}`;
}

function whenOf(wording: LocaleFormatter, { startDate, matchTime }: StoredEvent): string {
  const isFar = Math.abs(startDate - Date.now()) > 180 * DAY_MS;
  const day = wording.day(startDate, isFar ? 'full' : 'weekday');
  return matchTime > 0 ? `${day}, ${wording.time(matchTime)}` : day;
}

function inSeries(
  waiting: Map<string, Waiting>,
  series: string,
  planned: Planned,
  write: (events: Planned[]) => void,
): void {
  const letter = waiting.get(series) ?? { events: [] };
  letter.events.push(planned);
  clearTimeout(letter.timer);
  letter.timer = runLater(SERIES_PAUSE, () => {
    waiting.delete(series);
    write(letter.events);
  });
  waiting.set(series, letter);
}
