import {
  deadlinePassed,
  freePlacesLeft,
  isCancelled,
  isExistingEvent,
  isUpcoming,
  responseDeadline,
} from '@common/events';
import { fullName } from '@common/members';
import { hasScore } from '@common/scores';
import { HOUR_MS } from '@common/time';
import { DateTime } from 'luxon';
import { runInBackground } from '../background';
import { Session } from '../handlers';
import { hasOpenedClub, LocaleFormatter, recipientsOf, safeName } from '../letters';
import { aboutEvent, notificationsOf } from '../newsfeed/notifications';
import { countPlacesTakenAt } from '../payments/invoices/places';
import type { Member, World } from '../world';
import { playerLeftText } from './letters';
import { type Calendar, type StoredEvent, openedCalendars } from './state';
import { hasTurnedOffNotifications, sendEventNews } from './tell';
import { EventView } from './view';

/** The hour at which reminders go out if they would otherwise be sent at night. */
const MORNING = 9;
/**
 * From this hour on, a reminder waits for the next morning. It is an hour before midnight, because a reminder that is
 * planned for midnight can move to 23:00 when the clocks change.
 */
const NIGHT = 23;
/** When a match is over. A match without a time counts as over at 20:00. */
const playedBy = ({ matchTime, startDate }: StoredEvent) =>
  matchTime > 0 ? matchTime + 3 * HOUR_MS : startDate + 20 * HOUR_MS;

const prompts = [
  ['finalPrompt', 'lastCall'],
  ['firstPrompt', 'invited'],
] as const;

/**
 * Sends reminders that have become due: to people who haven’t answered, to managers if answers are missing, and to
 * managers for the result of a match.
 */
export function sendDueReminders(world: World, since: number, now: number): void {
  for (const calendar of openedCalendars(world)) {
    runInBackground(() => remindAt(calendar, since, now));
  }
}

function remindAt(calendar: Calendar, since: number, now: number): void {
  const zone = calendar.world.clubs.get(calendar.club)?.timezone;
  /** When a reminder is sent, or undefined if it isn’t close. */
  const dueAt = (event: StoredEvent, prompt: number | null | undefined) => {
    // A reminder is sent at most one day before or after its planned time. If that is more than two days away, the slow
    // calculation below isn’t needed.
    if (!prompt || Math.abs(prompt - now) > 48 * HOUR_MS) return undefined;

    const due = DateTime.fromMillis(prompt, { zone });
    if (due.hour >= MORNING && due.hour < NIGHT) return prompt;

    const day = due.hour < NIGHT ? due : due.plus({ days: 1 });
    const morning = day.set({ hour: MORNING, minute: 0 });
    const until = responseDeadline(event) ?? 0;
    // If the deadline is before the next morning, the reminder is sent the morning before. Otherwise, people would read
    // it too late.
    const isLate = until >= prompt && until < morning.toMillis();
    return (isLate ? morning.minus({ days: 1 }) : morning).toMillis();
  };
  const isDue = (time = 0) => time > since && time <= now;
  for (const event of calendar.events.values()) {
    if (!isExistingEvent(event) || isCancelled(event)) continue;
    if (event.eventType === 'Fixture' && !hasScore(event) && isDue(dueAt(event, playedBy(event)))) {
      tellManagers(calendar, event, 'resultPrompt');
    }
    const prompt = isUpcoming(event, now) && prompts.find(([name]) => isDue(dueAt(event, event[name])));
    if (prompt) {
      ask(calendar, event, prompt, dueAt(event, event[prompt[0]]));
    }
  }
}

function ask(
  calendar: Calendar,
  event: StoredEvent,
  [name, news]: (typeof prompts)[number],
  at?: number,
): void {
  const { world, club } = calendar;
  if (isSoldOut(calendar, event)) return;

  // If all places are taken, people without an answer can’t come any more. People who accepted before the event was
  // rescheduled keep their place, so they are still reminded.
  const isFull = freePlacesLeft(event, [...calendar.inviteesOf(event).values()]) === 0;
  const silent = calendar
    .inviteesWithoutAnswer(event)
    .filter(({ responseType }) => !isFull || responseType === 'Yes');
  // If the team has no manager any more, an administrator sends the reminder.
  const [manager = administratorOf(calendar)] = managersOf(calendar, event);
  if (!silent.length || !manager || !calendar.isVisibleToInvitees(event)) return;

  const session = new Session(world, manager, club);
  const userIds = silent.map(({ userAccountId }) => userAccountId);
  // After the deadline, only managers can change answers, so only they are reminded.
  if (!deadlinePassed(event, at)) {
    sendEventNews(new EventView(session), session, event, news, { userIds, isDue: true });
  }
  tellManagers(calendar, event, `${name}Manager`);
}

const isSoldOut = (calendar: Calendar, { eventFixtureId, eventType, spacesAvailable = 0 }: StoredEvent) =>
  eventType !== 'Fixture' &&
  spacesAvailable > 0 &&
  countPlacesTakenAt(eventFixtureId, calendar) >= spacesAvailable;

/**
 * Removes the questions about an event from the notifications of people who are no longer invited. With `people`, only
 * their notifications are checked.
 */
export function removeEventQuestions(
  calendar: Calendar,
  event: StoredEvent,
  people?: readonly number[],
): void {
  const isOn = isExistingEvent(event) && !isCancelled(event);
  const places = calendar.inviteesOf(event);
  const toCome = (id: number) => isOn && places.has(id);
  notificationsOf(calendar.world).takeBackQuestions(event.eventFixtureId, { toCome, result: isOn }, people);
}

/** Tells a match’s managers that a selected player has left the team or the club. */
export function notifyOfLostPlayers(
  calendar: Calendar,
  event: StoredEvent,
  members: readonly Member[],
): void {
  const { world, club } = calendar;
  const record = world.clubs.get(club);
  if (event.eventType !== 'Fixture' || isCancelled(event) || !record) return;
  const wording = LocaleFormatter.of(record);
  for (const { userAccountId, detailsTypedByClub } of members) {
    const name = safeName(fullName(detailsTypedByClub ?? world.accounts.get(userAccountId) ?? {}));
    const match = `${event.title} (${wording.day(event.startDate, 'weekday')})`;
    tellManagers(calendar, event, 'edited', playerLeftText[wording.language](name, match));
  }
}

function tellManagers(calendar: Calendar, event: StoredEvent, name: string, text?: string): void {
  const { world, club } = calendar;
  // The club itself is the sender, and not a person.
  const sender = { world, club, userId: 0 };
  for (const reader of recipientsOf(sender, managersOf(calendar, event))) {
    if (!hasTurnedOffNotifications(sender, event, reader)) {
      reader.notify(name, aboutEvent(event, text));
    }
  }
}

/** Notifies the managers of an event about an answer. They get no letter, because there are many answers. */
export function notifyOfAnswer(
  session: Session,
  calendar: Calendar,
  event: StoredEvent,
  answering: number,
): void {
  const { world, club, userId } = session;
  for (const reader of recipientsOf(session, managersOf(calendar, event))) {
    if (reader.id === userId || reader.id === answering || hasTurnedOffNotifications(session, event, reader))
      continue;
    notificationsOf(world).gather(reader.id, club, 'responded', answering, aboutEvent(event));
  }
}

const administratorOf = ({ world, club }: Calendar) =>
  world.members(club).find(({ isAdministrator }) => isAdministrator)?.userAccountId;

/**
 * The people who are notified about an event: the managers of its teams. For matches, its creator is only included if
 * no team manager uses the app, because one person often enters a whole season. If the event is limited to certain
 * managers, only these are notified.
 */
function managersOf(calendar: Calendar, event: StoredEvent): number[] {
  const { world, club } = calendar;
  const { creatorId, contactLabelIds, eventType, responseOptions } = event;
  const places = calendar.inviteesOf(event);
  const members = world.members(club);
  const isPart = (id: number) => /manager/i.test(places.get(id)?.userType ?? '');
  // If all managers to whom the event is limited have left the club, the limit no longer applies.
  const isLimited =
    !!responseOptions?.limitManagers &&
    members.some(({ userAccountId: id }) => id === creatorId || isPart(id));
  const hasPart = (id: number) => isLimited && isPart(id);
  const manages = (id: number) => new EventView(new Session(world, id, club)).canManage(event);
  const leaders = members.filter(
    (member) =>
      hasPart(member.userAccountId) ||
      (contactLabelIds.some((id) => world.isManagerOfTeam(member, id)) &&
        (!isLimited || manages(member.userAccountId))),
  );
  const isTheirs =
    eventType === 'Fixture' && !isLimited && leaders.some((member) => hasOpenedClub(world, member));
  return members
    .filter((member) => leaders.includes(member) || (!isTheirs && member.userAccountId === creatorId))
    .map(({ userAccountId }) => userAccountId);
}
