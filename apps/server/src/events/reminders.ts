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
import { hasOpened, LocaleFormatter, recipientsOf, safeName } from '../letters';
import { aboutEvent, notificationsOf } from '../newsfeed/notifications';
import { spacesTaken } from '../payments/invoices/places';
import type { Member, World } from '../world';
import { goneWords } from './letters';
import { type Calendar, type KeptEvent, knownCalendars } from './state';
import { isSwitchedOff, tell } from './tell';
import { EventView } from './view';

/** Reminders count in whole days, and nobody wants one at midnight. */
const MORNING = 9;
/** On a weekend on which clocks change, whole days before a midnight end an hour before another one. */
const NIGHT = 23;
/** A match is over then; one without a time has been on by the evening of its day. */
const playedBy = ({ matchTime, startDate }: KeptEvent) =>
  matchTime > 0 ? matchTime + 3 * HOUR_MS : startDate + 20 * HOUR_MS;

const prompts = [
  ['finalPrompt', 'lastCall'],
  ['firstPrompt', 'invited'],
] as const;

/** Asks once more who has not answered, tells managers that some are missing, and asks them how a match ended. */
export function remind(world: World, since: number, now: number): void {
  for (const calendar of knownCalendars(world)) {
    runInBackground(() => remindAt(calendar, since, now));
  }
}

function remindAt(calendar: Calendar, since: number, now: number): void {
  const zone = calendar.world.clubs.get(calendar.club)?.timezone;
  /** When it goes out; undefined for none. */
  const dueAt = (event: KeptEvent, prompt: number | null | undefined) => {
    // It goes out within a day of when it was asked for, and a calendar is long.
    if (!prompt || Math.abs(prompt - now) > 48 * HOUR_MS) return undefined;

    const due = DateTime.fromMillis(prompt, { zone });
    if (due.hour >= MORNING && due.hour < NIGHT) return prompt;

    const day = due.hour < NIGHT ? due : due.plus({ days: 1 });
    const morning = day.set({ hour: MORNING, minute: 0 });
    const until = responseDeadline(event) ?? 0;
    // Answers close at midnight, too: whoever read it in the morning after would be too late.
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
  event: KeptEvent,
  [name, news]: (typeof prompts)[number],
  at?: number,
): void {
  const { world, club } = calendar;
  if (isSoldOut(calendar, event)) return;

  // Who never answered can't any more once it is full. Who did for another day still has a place.
  const isFull = freePlacesLeft(event, [...calendar.placesOf(event).values()]) === 0;
  const silent = calendar.silentAbout(event).filter(({ responseType }) => !isFull || responseType === 'Yes');
  // The last coach of a team may have left it.
  const [manager = administratorOf(calendar)] = managersOf(calendar, event);
  if (!silent.length || !manager || !calendar.isVisibleToInvitees(event)) return;

  const session = new Session(world, manager, club);
  const userIds = silent.map(({ userAccountId }) => userAccountId);
  // After the deadline only managers can answer for them.
  if (!deadlinePassed(event, at)) {
    tell(new EventView(session), session, event, news, { userIds, isDue: true });
  }
  tellManagers(calendar, event, `${name}Manager`);
}

const isSoldOut = (calendar: Calendar, { eventFixtureId, eventType, spacesAvailable = 0 }: KeptEvent) =>
  eventType !== 'Fixture' && spacesAvailable > 0 && spacesTaken(eventFixtureId, calendar) >= spacesAvailable;

/** From who isn't asked to come any more, or from these `people`. */
export function takeBackQuestions(calendar: Calendar, event: KeptEvent, people?: readonly number[]): void {
  const isOn = isExistingEvent(event) && !isCancelled(event);
  const places = calendar.placesOf(event);
  const toCome = (id: number) => isOn && places.has(id);
  notificationsOf(calendar.world).takeBackQuestions(event.eventFixtureId, { toCome, result: isOn }, people);
}

/** Who left a team, or the club, had been picked for a match: its team is one short. */
export function tellOfLoss(calendar: Calendar, event: KeptEvent, members: readonly Member[]): void {
  const { world, club } = calendar;
  const record = world.clubs.get(club);
  if (event.eventType !== 'Fixture' || isCancelled(event) || !record) return;
  const wording = LocaleFormatter.of(record);
  for (const { userAccountId, entered } of members) {
    const name = safeName(fullName(entered ?? world.accounts.get(userAccountId) ?? {}));
    const match = `${event.title} (${wording.day(event.startDate, 'weekday')})`;
    tellManagers(calendar, event, 'edited', goneWords[wording.language](name, match));
  }
}

function tellManagers(calendar: Calendar, event: KeptEvent, name: string, text?: string): void {
  const { world, club } = calendar;
  // Nobody's doing, but the club's.
  const sender = { world, club, userId: 0 };
  for (const reader of recipientsOf(sender, managersOf(calendar, event))) {
    if (!isSwitchedOff(sender, event, reader)) {
      reader.notify(name, aboutEvent(event, text));
    }
  }
}

/** Who looks after an event sees who has answered, without a letter for each of them. */
export function tellOfAnswer(
  session: Session,
  calendar: Calendar,
  event: KeptEvent,
  answering: number,
): void {
  const { world, club, userId } = session;
  for (const reader of recipientsOf(session, managersOf(calendar, event))) {
    if (reader.id === userId || reader.id === answering || isSwitchedOff(session, event, reader)) continue;
    notificationsOf(world).gather(reader.id, club, 'responded', answering, aboutEvent(event));
  }
}

const administratorOf = ({ world, club }: Calendar) =>
  world.members(club).find(({ administrator }) => administrator)?.userAccountId;

/**
 * Who planned it, and who looks after its teams. Administrators would hear of every match, and so would whoever puts a season
 * into the calendar: a match is its teams' own, as long as somebody looks after them in the app. One that was kept from most
 * managers is for those who have it.
 */
function managersOf(calendar: Calendar, event: KeptEvent): number[] {
  const { world, club } = calendar;
  const { creatorId, contactLabelIds, eventType, responseOptions } = event;
  const places = calendar.placesOf(event);
  const members = world.members(club);
  const isPart = (id: number) => /manager/i.test(places.get(id)?.userType ?? '');
  // Whoever kept it to themselves may have gone.
  const isLimited =
    !!responseOptions?.limitManagers &&
    members.some(({ userAccountId: id }) => id === creatorId || isPart(id));
  const hasPart = (id: number) => isLimited && isPart(id);
  const manages = (id: number) => new EventView(new Session(world, id, club)).manages(event);
  const leaders = members.filter(
    (member) =>
      hasPart(member.userAccountId) ||
      (contactLabelIds.some((id) => world.managesTeam(member, id)) &&
        (!isLimited || manages(member.userAccountId))),
  );
  const isTheirs =
    eventType === 'Fixture' && !isLimited && leaders.some((member) => hasOpened(world, member));
  return members
    .filter((member) => leaders.includes(member) || (!isTheirs && member.userAccountId === creatorId))
    .map(({ userAccountId }) => userAccountId);
}
