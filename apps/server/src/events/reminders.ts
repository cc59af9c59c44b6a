import {
  deadlinePassed,
  freePlacesLeft,
  isCancelled,
  isExistingEvent,
  isUpcoming,
  responseDeadline,
  sellsTickets,
} from '@common/events';
import { fullName } from '@common/members';
import { hasScore } from '@common/scores';
import { HOUR_MS } from '@common/time';
import type { EventUser, MatchStatistic } from '@common/wire/events';
import { DateTime } from 'luxon';
import { runInBackground, runLater } from '../background';
import { Session } from '../handlers';
import { hasOpenedClub, LocaleFormatter, recipientsOf, safeName } from '../letters';
import { contentAboutEvent, notificationsOf } from '../newsfeed/notifications';
import { countPlacesTakenAt, soldPlacesByEvent } from '../payments/invoices/places';
import { relativeIdsOf } from '../protection/relatives';
import type { Member, World } from '../world';
import {
  changedAnswerText,
  changedMomentText,
  dutyOf,
  lostDutyText,
  newDutyText,
  personLeftText,
} from './letters';
import { type Calendar, hasManagerRole, openedCalendars, type StoredEvent } from './state';
import { hasTurnedOffNotifications, sendEventNews } from './tell';
import { EventView } from './view';

/** The hour at which reminders go out if they would otherwise be sent at night. */
const MORNING_HOUR = 9;
/**
 * From this hour on, a reminder waits for the next morning. It is an hour before midnight, because a reminder that is
 * planned for midnight can move to 23:00 when the clocks change.
 */
const NIGHT_HOUR = 23;

/** The fields of an event that say when invited people are reminded, and the letter that they get then. */
const invitationReminders = [
  { field: 'finalPrompt', news: 'lastCall' },
  { field: 'firstPrompt', news: 'invited' },
] as const;

type InvitationReminder = (typeof invitationReminders)[number];

/** The time between the last check for reminders and this one. Reminders that became due in it are sent now. */
interface DuePeriod {
  since: number;
  now: number;
}

/**
 * Sends reminders that have become due: to people who haven’t answered, to managers if answers are missing, and to
 * managers for the result of a match.
 */
export function sendDueReminders(world: World, since: number, now: number): void {
  for (const calendar of openedCalendars(world)) {
    runInBackground(() => sendRemindersOfClub(calendar, { since, now }));
  }
}

function sendRemindersOfClub(calendar: Calendar, period: DuePeriod): void {
  for (const event of calendar.events.values()) {
    if (!isExistingEvent(event) || isCancelled(event)) continue;

    askForResult(calendar, event, period);
    remindOfInvitation(calendar, event, period);
  }
}

/** Asks the managers for the result after a match. */
function askForResult(calendar: Calendar, event: StoredEvent, period: DuePeriod): void {
  const needsResult = event.eventType === 'Fixture' && !hasScore(event);
  if (!needsResult) return;

  const reminderTime = findReminderTime(calendar, event, matchEndOf(event), period.now);
  if (isDue(reminderTime, period)) {
    notifyManagers(calendar, event, 'resultPrompt');
  }
}

/** When a match is over. A match without a time counts as over at 20:00. */
const matchEndOf = ({ matchTime, startDate }: StoredEvent) =>
  matchTime > 0 ? matchTime + 3 * HOUR_MS : startDate + 20 * HOUR_MS;

function remindOfInvitation(calendar: Calendar, event: StoredEvent, period: DuePeriod): void {
  if (!isUpcoming(event, period.now)) return;

  for (const reminder of invitationReminders) {
    const reminderTime = findReminderTime(calendar, event, event[reminder.field], period.now);
    if (isDue(reminderTime, period)) {
      remindInvitees(calendar, event, reminder, reminderTime);
      return;
    }
  }
}

const isDue = (reminderTime: number | undefined, { since, now }: DuePeriod): boolean =>
  reminderTime !== undefined && reminderTime > since && reminderTime <= now;

/**
 * When to send a reminder that was planned for a certain time. If that time is at night, the reminder is sent in the
 * morning. Returns undefined if the planned time is more than two days away.
 */
function findReminderTime(
  { world, club }: Calendar,
  event: StoredEvent,
  plannedTime: number | null | undefined,
  now: number,
): number | undefined {
  // A reminder is never moved by more than a day. If it was planned for a time more than two days away, it can’t be due
  // now, and the slow calculation below isn’t needed.
  const isFarAway = !plannedTime || Math.abs(plannedTime - now) > 48 * HOUR_MS;
  if (isFarAway) return undefined;

  const planned = DateTime.fromMillis(plannedTime, { zone: world.clubs.get(club)?.timezone });
  const isInDaytime = planned.hour >= MORNING_HOUR && planned.hour < NIGHT_HOUR;
  if (isInDaytime) return plannedTime;

  const isLateInEvening = planned.hour >= NIGHT_HOUR;
  const dayOfReminder = isLateInEvening ? planned.plus({ days: 1 }) : planned;
  const nextMorning = dayOfReminder.set({ hour: MORNING_HOUR, minute: 0 });
  // If people have to answer before the next morning, they are reminded on the morning before. A reminder on the next
  // morning would be too late.
  const deadline = responseDeadline(event) ?? 0;
  const isDeadlineAtNight = deadline >= plannedTime && deadline < nextMorning.toMillis();
  const reminderTime = isDeadlineAtNight ? nextMorning.minus({ days: 1 }) : nextMorning;
  return reminderTime.toMillis();
}

/** Reminds the people who haven’t answered an invitation, and tells the managers that answers are missing. */
function remindInvitees(
  calendar: Calendar,
  event: StoredEvent,
  { field, news }: InvitationReminder,
  reminderTime: number | undefined,
): void {
  const { world, club } = calendar;
  if (isSoldOut(calendar, event)) return;

  const userIds = userIdsToRemind(calendar, event);
  const senderId = findSenderId(calendar, event);
  if (!userIds.length || !senderId || !calendar.isVisibleToInvitees(event)) return;

  // After the deadline, only managers can change answers. So only the managers are reminded then.
  if (!deadlinePassed(event, reminderTime)) {
    const session = new Session(world, senderId, club);
    sendEventNews(new EventView(session), session, event, news, { userIds, isReminder: true });
  }
  const notificationName = `${field}Manager`;
  notifyManagers(calendar, event, notificationName);
}

function userIdsToRemind(calendar: Calendar, event: StoredEvent): number[] {
  const invitees = [...calendar.inviteesOf(event).values()];
  const isFull = freePlacesLeft(event, invitees) === 0;
  // If all places are taken, people without an answer can no longer come, and get no reminder. People who accepted
  // before the event moved to another day still have a place, so they are reminded to answer again.
  const canStillCome = ({ responseType }: EventUser) => !isFull || responseType === 'Yes';
  const inviteesToRemind = inviteesWithoutAnswer(calendar, event).filter(canStillCome);
  return inviteesToRemind.map(({ userAccountId }) => userAccountId);
}

/** The people who haven’t answered yet. Those with a ticket don’t need to. */
export function inviteesWithoutAnswer(calendar: Calendar, event: StoredEvent): EventUser[] {
  const needsTicket = event.eventType !== 'Fixture' && sellsTickets(event);
  const ticketTimes = needsTicket
    ? soldPlacesByEvent(calendar, { countsPasses: true }).get(event.eventFixtureId)?.paymentTimes
    : undefined;
  const invitees = [...calendar.inviteesOf(event).values()];
  return invitees.filter((invitee) => {
    const hasTicket = !!ticketTimes?.get(invitee.userAccountId);
    return !hasTicket && calendar.hasToAnswer(event, invitee);
  });
}

function isSoldOut(calendar: Calendar, event: StoredEvent): boolean {
  const { eventFixtureId, eventType, spacesAvailable = 0 } = event;
  const hasTicketLimit = eventType !== 'Fixture' && spacesAvailable > 0;
  return hasTicketLimit && countPlacesTakenAt(eventFixtureId, calendar) >= spacesAvailable;
}

/**
 * Removes questions about an event, such as “Can you come?”, from the notifications of people who are no longer
 * invited. With `userIds`, only checks the notifications of these people.
 */
export function removeEventQuestions(
  calendar: Calendar,
  event: StoredEvent,
  userIds?: readonly number[],
): void {
  const takesPlace = isExistingEvent(event) && !isCancelled(event);
  const invitees = calendar.inviteesOf(event);
  const openQuestions = {
    mustReply: (userId: number) => takesPlace && invitees.has(userId),
    isResultMissing: takesPlace,
  };
  notificationsOf(calendar.world).removeQuestions(event.eventFixtureId, openQuestions, userIds);
}

/** Tells a match’s managers that people on whom they rely have left the team or the club. */
export function notifyOfLostPeople(calendar: Calendar, event: StoredEvent, people: readonly Member[]): void {
  const { world, club } = calendar;
  const clubRecord = world.clubs.get(club);
  const isMatch = event.eventType === 'Fixture' && !isCancelled(event);
  if (!isMatch || !clubRecord) return;

  const formatter = LocaleFormatter.of(clubRecord);
  const matchAndDay = `${event.title} (${formatter.day(event.startDate, 'weekday')})`;
  for (const { userAccountId, detailsTypedByClub } of people) {
    const person = detailsTypedByClub ?? world.accounts.get(userAccountId) ?? {};
    const text = personLeftText[formatter.language](safeName(fullName(person)), matchAndDay);
    notifyManagers(calendar, event, 'edited', text);
  }
}

/** Tells selected players who have left the team, and their guardians, that they are no longer in the squad. */
export function notifyDroppedPlayers(
  calendar: Calendar,
  event: StoredEvent,
  players: readonly Member[],
): void {
  const { world, club } = calendar;
  const isMatch = event.eventType === 'Fixture' && !isCancelled(event);
  const senderId = findSenderId(calendar, event);
  if (!players.length || !isMatch || !calendar.isVisibleToInvitees(event) || !senderId) return;

  const session = new Session(world, senderId, club);
  const userIds = players.map(({ userAccountId }) => userAccountId);
  sendEventNews(new EventView(session), session, event, 'dropped', { userIds, isReminder: true });
}

function notifyManagers(
  calendar: Calendar,
  event: StoredEvent,
  notificationName: string,
  text?: string,
): void {
  const { world, club } = calendar;
  // These notifications come from the club, and not from a person.
  const clubAsSender = { world, club, userId: 0 };
  for (const manager of recipientsOf(clubAsSender, notifiedManagerIds(calendar, event))) {
    if (!hasTurnedOffNotifications(clubAsSender, event, manager)) {
      manager.notify(notificationName, contentAboutEvent(event, text));
    }
  }
}

/** Notifies the managers of an event about somebody’s answer. They get no letter, because there are many answers. */
export function notifyOfAnswer(
  session: Session,
  calendar: Calendar,
  event: StoredEvent,
  inviteeId: number,
): void {
  const { world, club, userId } = session;
  for (const manager of recipientsOf(session, notifiedManagerIds(calendar, event))) {
    const isOwnAnswer = manager.id === userId || manager.id === inviteeId;
    if (!isOwnAnswer && !hasTurnedOffNotifications(session, event, manager)) {
      notificationsOf(world).addOrExtend(manager.id, club, 'responded', inviteeId, contentAboutEvent(event));
    }
  }
}

/**
 * Notifies a member, and a child’s guardians, that somebody else has changed the member’s answer. If it was one of the
 * parents, or a coach whom one of them has called, the other parent may not know. An adult’s former partner may still
 * answer for them. The notification comes from the club, so it also reaches people who have blocked each other.
 */
export function notifyOfChangedAnswer(
  { world, club, clubRecord, actingUserId }: Session,
  event: StoredEvent,
  memberId: number,
  answer: EventUser['responseType'],
): void {
  const formatter = LocaleFormatter.of(clubRecord);
  const change = {
    title: `${event.title} (${formatter.day(event.startDate, 'weekday')})`,
    changedBy: safeName(fullName(world.personIn(club, actingUserId) ?? {})),
    answer,
  };
  const memberName = safeName(world.personIn(club, memberId)?.firstName ?? '');
  const clubAsSender = { world, club, userId: 0 };
  for (const reader of recipientsOf(clubAsSender, [memberId])) {
    if (reader.id === actingUserId) continue;

    const name = reader.id === memberId ? undefined : memberName;
    const text = changedAnswerText[formatter.language]({ ...change, name });
    reader.notify('edited', contentAboutEvent(event, text));
  }
}

/**
 * Notifies the other managers of a match, and the players and their guardians, if a manager has given another player’s
 * goal to their own family. Prizes may depend on it. This also goes for everything else that is recorded about players,
 * such as cards, and if the family’s own entry now names another player.
 */
export function notifyOfMomentsTakenByFamily(
  session: Session,
  calendar: Calendar,
  event: StoredEvent,
  previousEvent: StoredEvent,
): void {
  const { world, club, clubRecord, actingUserId } = session;
  const familyIds = relativeIdsOf(world, club, actingUserId);
  const isOwn = (id: number) => familyIds.has(id);
  const changesOfFamily = findReplacedPlayers(previousEvent.statistics, event.statistics).filter(
    ({ before, after }) => before.some(isOwn) !== after.some(isOwn),
  );
  if (!changesOfFamily.length) return;

  const formatter = LocaleFormatter.of(clubRecord);
  const nameOf = (id: number) => safeName(fullName(world.personIn(club, id) ?? {}));
  const listNames = (ids: number[]) => formatter.list([...new Set(ids)].map(nameOf));
  const before = changesOfFamily.flatMap((change) => change.before);
  const after = changesOfFamily.flatMap((change) => change.after);
  const text = changedMomentText[formatter.language]({
    title: `${event.title} (${formatter.day(event.startDate, 'weekday')})`,
    changedBy: nameOf(actingUserId),
    before: listNames(before),
    after: listNames(after),
  });
  const concernedIds = new Set([...before, ...after, ...notifiedManagerIds(calendar, event)]);
  for (const reader of recipientsOf({ world, club, userId: 0 }, [...concernedIds])) {
    if (reader.id !== actingUserId) {
      reader.notify('edited', contentAboutEvent(event, text));
    }
  }
}

/** For each kind of moment, such as a goal, the players who have lost some of them to others, and these others. */
function findReplacedPlayers(
  previousMoments: readonly MatchStatistic[] = [],
  moments: readonly MatchStatistic[] = [],
): { before: number[]; after: number[] }[] {
  const kinds = new Set(previousMoments.map(({ event }) => event?.keyName));
  const changes = [...kinds].map((kind) => {
    const playersIn = (list: readonly MatchStatistic[]) =>
      list.flatMap(({ event, userAccountId }) => (event?.keyName === kind && userAccountId) || []);
    const [before, after] = [playersIn(previousMoments), playersIn(moments)];
    const count = (list: number[], id: number) => list.filter((other) => other === id).length;
    return {
      before: before.filter((id) => count(after, id) < count(before, id)),
      after: after.filter((id) => count(after, id) > count(before, id)),
    };
  });
  return changes.filter(({ before, after }) => before.length && after.length);
}

/** How long a manager can correct somebody’s role at an event before the person is told. */
const DUTY_NEWS_DELAY_MS = 8000;

/** Tells somebody that a manager has made them, for example, the referee of an event, or that they no longer are. */
export function notifyOfDutyLater(
  session: Session,
  { eventFixtureId }: StoredEvent,
  { userAccountId }: EventUser,
): void {
  runLater(DUTY_NEWS_DELAY_MS, () => {
    const { calendar } = new EventView(session);
    const event = calendar.events.get(eventFixtureId);
    const takesPlace = event && isExistingEvent(event) && !isCancelled(event) && isUpcoming(event);
    if (!takesPlace || !calendar.isVisibleToInvitees(event)) return;

    // People who were removed from the event hear of that instead.
    const invitee = calendar.inviteesOf(event).get(userAccountId);
    if (!invitee) return;

    const { announcedDuties } = calendar;
    const key = `${eventFixtureId} ${userAccountId}`;
    const previousDuty = announcedDuties.get(key);
    const newDuty = dutyOf(invitee.userType ?? '');
    const duty = newDuty ?? previousDuty;
    if (!duty || newDuty === previousDuty) return;

    if (newDuty) {
      announcedDuties.set(key, newDuty);
    } else {
      announcedDuties.delete(key);
    }
    const formatter = LocaleFormatter.of(session.clubRecord);
    const title = `${event.title} (${formatter.day(event.startDate, 'weekday')})`;
    const texts = newDuty ? newDutyText : lostDutyText;
    for (const reader of recipientsOf(session, [userAccountId])) {
      if (reader.id !== session.userId) {
        const text = texts[formatter.language]({ ...reader.people, title, duty });
        reader.notify('edited', contentAboutEvent(event, text));
      }
    }
  });
}

/** The manager in whose name automatic messages are sent, or an administrator if the team has no manager any more. */
function findSenderId(calendar: Calendar, event: StoredEvent): number | undefined {
  const [managerId] = notifiedManagerIds(calendar, event);
  return managerId ?? findAdministratorId(calendar);
}

const findAdministratorId = ({ world, club }: Calendar) =>
  world.members(club).find(({ isAdministrator }) => isAdministrator)?.userAccountId;

/**
 * The managers who are notified about an event: all managers of its teams, or only those to whom the event is limited.
 * The creator of a match has often entered a whole season for other teams. So the creator is only notified if no team
 * manager uses the app.
 */
function notifiedManagerIds(calendar: Calendar, event: StoredEvent): number[] {
  const { world, club } = calendar;
  const members = world.members(club);
  const teamManagers = members.filter((member) =>
    event.contactLabelIds.some((teamId) => world.isManagerOfTeam(member, teamId)),
  );
  const chosenManagers = findChosenManagers(calendar, event, teamManagers);
  const managers = chosenManagers ?? teamManagers;
  const doesManagerUseApp = managers.some((manager) => hasOpenedClub(world, manager));
  const isCreatorIncluded = event.eventType !== 'Fixture' || !!chosenManagers || !doesManagerUseApp;
  const notifiedMembers = members.filter((member) => {
    const isCreator = member.userAccountId === event.creatorId;
    return managers.includes(member) || (isCreator && isCreatorIncluded);
  });
  return notifiedMembers.map(({ userAccountId }) => userAccountId);
}

/** The managers to whom an event is limited, or undefined if all managers of its teams look after it. */
function findChosenManagers(
  calendar: Calendar,
  event: StoredEvent,
  teamManagers: readonly Member[],
): Member[] | undefined {
  const { world, club } = calendar;
  const members = world.members(club);
  const invitees = calendar.inviteesOf(event);
  const isChosen = ({ userAccountId }: Member) => hasManagerRole(invitees.get(userAccountId));
  // If all managers to whom the event is limited have left the club, the limit no longer applies.
  const isLimited =
    !!event.responseOptions?.limitManagers &&
    members.some((member) => member.userAccountId === event.creatorId || isChosen(member));
  if (!isLimited) return undefined;

  return members.filter(
    (member) =>
      isChosen(member) || (teamManagers.includes(member) && canManage(calendar, event, member.userAccountId)),
  );
}

function canManage({ world, club }: Calendar, event: StoredEvent, userId: number): boolean {
  const session = new Session(world, userId, club);
  return new EventView(session).canManage(event);
}
