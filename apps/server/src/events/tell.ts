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
  calledOff,
  changedSeveral,
  changedWords,
  eventLetters,
  invitedToSeveral,
  meetAt,
  movedFrom,
  reinstatedWords,
  withdrawnWords,
} from './letters';
import { event } from './record-access';
import { bringsChild, type KeptEvent } from './state';
import type { EventView } from './view';

/** What happened, as the app words it among the notifications. */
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

/** How long news of one event waits for that of others, such as those of a season, which goes into the same letter. */
const SERIES_PAUSE = 3000;

interface Planned {
  title: string;
  /** When and where. */
  about: string;
  isAskedAnew: boolean;
  /** For the app's own note of it. */
  noted: NotificationEvent[];
}

interface Waiting {
  events: Planned[];
  timer?: ReturnType<typeof setTimeout>;
}
const waitingOf = areaState(() => new Map<string, Waiting>());

/** By event and person: whether they last heard that they are in the team, or that they aren't any more. */
const heardOf = areaState(() => new Map<string, 'selected' | 'dropped'>());

/** Two managers may pick the same person, and who confirms a team tells all of it. */
function isNews(session: Session, { eventFixtureId }: KeptEvent, news: string, userId: number): boolean {
  if (news !== 'selected' && news !== 'dropped') return true;

  const heard = heardOf(session.world);
  const key = `${eventFixtureId} ${userId}`;
  if (heard.get(key) === news) return false;

  heard.set(key, news);
  return true;
}

interface Choice {
  /** Everybody who is invited, without this. */
  userIds?: Iterable<number>;
  /** The event before it was changed. */
  before?: KeptEvent;
  /** Others are changed with it. */
  isOneOfMany?: boolean;
  /** Who reads of it elsewhere. */
  except?: ReadonlySet<number>;
  /** The manager does nothing now, and is reminded like all others. */
  isDue?: boolean;
  /** What the manager wrote, below the usual words. */
  reason?: string;
  /** What these people paid for it. */
  paid?: (people: readonly number[]) => string | undefined;
}

/** What several events share a letter for. */
const toSeveral = { invited: invitedToSeveral, changed: changedSeveral };

/**
 * Writes to people about an event, and notes it in their app. Nobody hears of one that they can't see yet. Answers who reads
 * it.
 */
export function tell(
  view: EventView,
  session: Session,
  event: KeptEvent,
  news: keyof typeof eventLetters,
  { userIds, before, isOneOfMany, except, isDue = false, reason, paid }: Choice = {},
): ReadonlySet<number> {
  const told = new Set<number>();
  if (news !== 'dropped' && !view.calendar.isVisibleToInvitees(event)) return told;
  // Nobody is asked to come to what is called off.
  if (isCancelled(event) && ['invited', 'lastCall', 'selected'].includes(news)) return told;
  // Managers also write down afterwards who played, and a phone may have had no network at the pitch.
  if (!isUpcoming(event) && ['invited', 'selected', 'dropped'].includes(news)) return told;

  const { world, club, userId } = session;
  const places = view.calendar.placesOf(event);
  const asked = [...(userIds ?? places.keys())].filter((id) => isNews(session, event, news, id));
  const wording = LocaleFormatter.of(session.clubRecord);
  const isOff = news === 'changed' && isCancelled(event);
  const mark = isOff ? `${calledOff[wording.language]} ` : '';
  const old =
    news === 'changed' && before && whenOf(wording, before) !== whenOf(wording, event) ? before : undefined;
  const about = mark + lines(view, session, event, old);
  const notificationText = ownWords(session, event, news, reason, old);
  const from = old && { matchTime: old.matchTime, startDate: old.startDate };
  const { contentType, eventFixtures: noted } = aboutEvent(event, notificationText, from);
  const isPrompt = news === 'invited' || news === 'lastCall';
  // Helpers can't answer, so nobody asks them whether they come.
  const mayBeAsked = (id: number) => {
    const place = places.get(id);
    return !isPrompt || (!!place && view.calendar.isAsked(event, place));
  };
  const concerned = withoutCompanions(view, session, event, asked).filter(mayBeAsked);
  const isTooLate = isPrompt && deadlinePassed(event);
  const choice = { texts: true, ...(isPrompt && { unless: 'stopEventPrompts' as const }) };
  for (const reader of recipientsOf(session, concerned, choice)) {
    if ((reader.id === userId && !isDue) || isSwitchedOff(session, event, reader)) continue;
    if (except?.has(reader.id)) continue;
    told.add(reader.id);
    const people = [reader.id, ...reader.people];
    const isAskedAnew =
      (news === 'changed' || news === 'reinstated' || isPrompt) &&
      !isOff &&
      !deadlinePassed(event) &&
      // Of a prompt only whom it is about: a coach's own answer says nothing of their child's.
      (isPrompt ? reader.people : people).some((id) => {
        const place = places.get(id);
        // Whose answer stands is asked again only after they had been taken out.
        if (isPrompt) return !!place?.responseType;
        // Who is in the team can only ask a manager.
        return place && view.calendar.answeredFor(event, place) && view.calendar.owesAnswer(event, place);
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
        paid: paid?.(people),
        isTooLate,
        isAskedAnew: planned.some((one) => one.isAskedAnew),
      });
    };
    const planned = { title: event.title, about, isAskedAnew, noted };
    const letter = [news, club, userId, reader.id, people.join(), isTooLate, reason].join('\n');
    const waiting = waitingOf(world);
    // The last of many comes like a single one.
    if (isShared(news) && (isOneOfMany || waiting.has(letter))) {
      inSeries(waiting, letter, planned, (all) => {
        write(all);
        note(all);
      });
      continue;
    }
    if (!isDue || !reader.wantsFewer) {
      write([planned]);
    }
    note([planned]);
  }
  return told;
}

const isShared = (news: keyof typeof eventLetters): news is keyof typeof toSeveral => news in toSeveral;

/** Who is on the team for a child's sake is asked about the child. */
export function withoutCompanions(
  { calendar }: EventView,
  { world, club }: Session,
  event: KeptEvent,
  asked: readonly number[],
): number[] {
  const places = calendar.placesOf(event);
  const isForChild = (id: number) => {
    const place = places.get(id);
    const isOwn = (child: number) => world.membership(club, child)?.guardianIds.includes(id);
    return !!place && bringsChild(event, place) && asked.some(isOwn);
  };
  return asked.filter((id) => !isForChild(id));
}

/** Who looks after a team may want no news of its events. For their children they still get them. */
export function isSwitchedOff(sender: Sender, event: KeptEvent, { id, dependants }: Recipient): boolean {
  return !dependants.length && hasStopped(sender, event, id, 'stopEventNotifications');
}

/** Of an event's people, who gets a message that goes to them all. Who is written to alone is meant. */
export function wantsMessages(
  session: Session,
  named: UntrustedId | undefined,
  people: readonly number[],
): number[] {
  if (isMissingId(named) || people.length < 2) return [...people];
  const about = event(session, named, 'see');
  const reached = people.filter((id) => !hasStopped(session, about, id, 'stopEventMessages'));
  return reached.length ? reached : [...people];
}

/** Who heads a section decides with its switch about the teams below it, except for those that they are on themselves. */
function hasStopped(
  { world, club }: Sender,
  { contactLabelIds }: KeptEvent,
  id: number,
  what: 'stopEventNotifications' | 'stopEventMessages',
): boolean {
  const { stopped } = directoryOf(world);
  const { roles = [] } = world.membership(club, id) ?? {};
  const ownRoles = roles.filter(({ teamId }) => contactLabelIds.includes(teamId));
  const isAbove = ({ teamId, isManager }: (typeof roles)[0]) =>
    isManager && managesAnyLabel(new Set([teamId]), contactLabelIds, labelsById(labelsOf(world, club)));
  const places = ownRoles.length ? ownRoles : roles.filter(isAbove);
  return (
    places.length > 0 && places.every(({ addressLabelId }) => (stopped.get(addressLabelId)?.[what] ?? -1) > 0)
  );
}

/** In the app, words that come with a notification take the place of its own. */
function ownWords(
  { clubRecord }: Session,
  { title, startDate }: KeptEvent,
  news: keyof typeof eventLetters,
  reason?: string,
  before?: KeptEvent,
): string | undefined {
  const wording = LocaleFormatter.of(clubRecord);
  // Beside a letter there is the event; here only its day tells one training from another.
  const old = before ? ` ${movedFrom[wording.language](whenOf(wording, before))}` : '';
  const about = `${title} (${wording.day(startDate, 'weekday')})${old}`;
  if (news === 'withdrawn') return withdrawnWords[wording.language](about);
  if (news === 'reinstated') return reinstatedWords[wording.language](about);
  return news === 'changed' && reason ? `${changedWords[wording.language](about)} ${reason}` : undefined;
}

/** So long a manager may take a pick back before anybody hears of it. */
const SECOND_THOUGHTS = 8000;

/** By event and person: who was just put into a team, or taken out of it, and whether they were in it before. */
const picksOf = areaState(() => new Map<string, { wasIn: boolean; timer: ReturnType<typeof setTimeout> }>());

/** Tells somebody that they are in the team, or not any more, once that has stood for a while. */
export function tellOfPick(
  view: EventView,
  session: Session,
  { eventFixtureId }: KeptEvent,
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

    const news = isSelected(view.calendar.placesOf(event).get(userAccountId)) ? 'selected' : 'dropped';
    const knew = wasIn && view.calendar.isVisibleToInvitees(event);
    const known = heardOf(session.world).get(key) ?? (knew ? 'selected' : 'dropped');
    if (news !== known) {
      tell(view, session, event, news, { userIds: [userAccountId] });
    }
  });
  picks.set(key, { wasIn, timer });
}

/** When and where it is, and its address. */
function lines(
  { labels }: EventView,
  { world, club, clubRecord }: Session,
  event: KeptEvent,
  before?: KeptEvent,
): string {
  const wording = LocaleFormatter.of(clubRecord);
  const { meetTime, locationAddress, matchLocation, contactLabelIds } = event;
  const meeting = meetTime > 0 && meetAt[wording.language](wording.time(meetTime));
  const now = [whenOf(wording, event), meeting].filter(Boolean).join(', ');
  const when = [now, before && movedFrom[wording.language](whenOf(wording, before))];
  const place = [locationAddress?.venueName, matchLocation].filter(Boolean).join(', ');
  const teams = contactLabelIds.flatMap((id) => labels.get(id)?.name ?? []).join(', ');
  const line = [when.filter(Boolean).join(' '), teams, place].filter(Boolean).join(' · ');
  return `${line}\n${world.origin}/app/events/goto/${club}/${event.eventFixtureId}`;
}

function whenOf(wording: LocaleFormatter, { startDate, matchTime }: KeptEvent): string {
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
