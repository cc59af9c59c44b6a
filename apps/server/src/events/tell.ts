import { deadlinePassed, isCancelled, isExistingEvent, isSelected, isUpcoming } from '@common/events';
import { labelsById, managesAnyLabel } from '@common/members';
import { DAY_MS } from '@common/time';
import type { EventUser } from '@common/wire/events';
import type { NotificationEvent } from '@common/wire/newsfeed';
import { areaState } from '../area-state';
import { runLater } from '../background';
import { labelsOf } from '../contacts/records';
import { directoryOf } from '../contacts/state';
import type { Session, UntrustedId } from '../handlers';
import {
  LocaleFormatter,
  type Recipient,
  type RecipientDetails,
  recipientsOf,
  type Sender,
} from '../letters';
import { contentAboutEvent } from '../newsfeed/notifications';
import { isMissingId } from '../record-access';
import type { TeamRole } from '../world';
import { isInvitedAsGuardian } from './invitees';
import {
  type AnswerRequest,
  cancelledPrefix,
  changedSeveral,
  eventChangedText,
  eventLetters,
  type EventLetterValues,
  eventReinstatedText,
  invitedToSeveral,
  meetingTimeText,
  newEndTexts,
  newKitTexts,
  newMeetingTimeTexts,
  newNotesText,
  newPlaceTexts,
  notInvitedText,
  previousTimeText,
} from './letters';
import { event as openEvent } from './record-access';
import type { StoredEvent } from './state';
import type { EventView } from './view';

/** What people are told about an event, such as that it was cancelled. */
type NewsKind = keyof typeof eventLetters;

/** The name that the app’s notifications have for each kind of news. */
const notificationNames = {
  invited: 'firstPrompt',
  changed: 'edited',
  cancelled: 'cancelled',
  reinstated: 'edited',
  withdrawn: 'edited',
  selected: 'selected',
  dropped: 'dropped',
  lastCall: 'finalPrompt',
} satisfies Record<NewsKind, string>;

/** The letters that can be about several events. */
const sharedLetters = { invited: invitedToSeveral, changed: changedSeveral };

const canShareLetter = (kind: NewsKind): kind is keyof typeof sharedLetters => kind in sharedLetters;

/**
 * How long a letter about an event is held back. If more events change in this time, such as those of a whole season,
 * they are added to the same letter.
 */
const SHARED_LETTER_DELAY_MS = 3000;

/** An event in a letter to one reader. */
interface EventInLetter {
  title: string;
  /** The time, place and link. */
  details: string;
  answerRequest?: AnswerRequest;
  /** The event in the form that the app’s notifications use. */
  notificationEvents: NotificationEvent[];
}

/** A letter that is held back until no more events are added to it. */
interface PendingLetter {
  events: EventInLetter[];
  timer?: ReturnType<typeof setTimeout>;
}
const pendingLettersOf = areaState(() => new Map<string, PendingLetter>());

/**
 * Whether each person was last told that they are selected, or that they were dropped. The key contains the event and
 * the person.
 */
const lastSelectionNewsOf = areaState(() => new Map<string, 'selected' | 'dropped'>());

const selectionKey = (eventFixtureId: number, userId: number) => `${eventFixtureId} ${userId}`;

interface NewsOptions {
  /** The people to tell. Without this, everybody who is invited. */
  userIds?: Iterable<number>;
  /** The event before it was changed. */
  before?: StoredEvent;
  /** Whether more events are being changed at the same time. Then one letter is sent about all of them. */
  isOneOfMany?: boolean;
  /** People who get this news in another message. */
  except?: ReadonlySet<number>;
  /** Whether this is an automatic reminder. It is sent in the name of a manager, who then also receives it. */
  isReminder?: boolean;
  /** A note that the manager has written for the readers. */
  reason?: string;
  /** Returns what these people have paid for the event. */
  paidAmountOf?: (userIds: readonly number[]) => string | undefined;
}

/**
 * Sends letters and notifications about an event, but only to people who can see it. Returns the ids of the people who
 * were told.
 */
export function sendEventNews(
  view: EventView,
  session: Session,
  event: StoredEvent,
  kind: NewsKind,
  options: NewsOptions = {},
): ReadonlySet<number> {
  if (!isWorthTelling(view, event, kind)) return new Set();

  return new EventNews(view, session, event, kind, options).send();
}

function isWorthTelling({ calendar }: EventView, event: StoredEvent, kind: NewsKind): boolean {
  const isHidden = kind !== 'dropped' && !calendar.isVisibleToInvitees(event);
  // Nobody is invited to a cancelled event.
  const isOff = isCancelled(event) && ['invited', 'lastCall', 'selected', 'withdrawn'].includes(kind);
  // The team may have been selected after the match, or the selection may have waited on a phone without a network.
  // Then the players need no message.
  const isTooLate = !isUpcoming(event) && ['invited', 'selected', 'dropped', 'withdrawn'].includes(kind);
  return !isHidden && !isOff && !isTooLate;
}

/** The venue and the pitch or room, such as "Harbour Field, Pitch 2". */
const placeOf = ({ locationAddress, matchLocation }: StoredEvent) =>
  [locationAddress?.venueName, matchLocation].filter(Boolean).join(', ');

/** News of an event, which is written for each reader. */
class EventNews {
  private readonly invitees: ReadonlyMap<number, EventUser>;
  private readonly formatter: LocaleFormatter;
  /** Whether the news asks people to answer. */
  private readonly isQuestion: boolean;
  /** Whether the news asks for an answer after the deadline. Then it tells people to contact a manager. */
  private readonly isAfterDeadline: boolean;
  /** Whether the news is about a change of an event that has already been cancelled. */
  private readonly isChangeOfCancelledEvent: boolean;
  /** The event before it got another time. Undefined if the time is the same. */
  private readonly eventBeforeMove?: StoredEvent;

  constructor(
    private readonly view: EventView,
    private readonly session: Session,
    private readonly event: StoredEvent,
    private readonly kind: NewsKind,
    private readonly options: NewsOptions,
  ) {
    this.invitees = view.calendar.inviteesOf(event);
    this.formatter = LocaleFormatter.of(session.clubRecord);
    this.isQuestion = kind === 'invited' || kind === 'lastCall';
    this.isAfterDeadline = this.isQuestion && deadlinePassed(event);
    this.isChangeOfCancelledEvent = kind === 'changed' && isCancelled(event);

    const { before } = options;
    const hasNewTime = !!before && this.formatTime(before) !== this.formatTime(event);
    this.eventBeforeMove = kind === 'changed' && hasNewTime ? before : undefined;
  }

  send(): ReadonlySet<number> {
    const readers = this.findReaders();
    const details = this.describeEvent();
    for (const reader of readers) {
      this.tellReader(reader, {
        title: this.event.title,
        details,
        answerRequest: this.findAnswerRequest(reader),
        notificationEvents: this.createNotificationEvents(reader),
      });
    }
    return new Set(readers.map(({ id }) => id));
  }

  private findReaders(): Recipient[] {
    const { view, session, event, invitees } = this;
    const { userIds = invitees.keys(), except, isReminder } = this.options;
    const uninformedIds = [...new Set(userIds)].filter((id) => this.isNewTo(id));
    this.rememberSelectionNews(uninformedIds);
    const concernedIds = withoutAccompanyingGuardians(view, session, event, uninformedIds).filter(
      (id) => !this.isQuestion || this.canAnswer(id),
    );
    const recipients = recipientsOf(session, concernedIds, {
      allowsTextMessages: true,
      unlessStopped: this.isQuestion ? 'stopEventPrompts' : undefined,
    });
    return recipients.filter((reader) => {
      const isSender = reader.id === session.userId && !isReminder;
      const hearsOtherwise = !!except?.has(reader.id);
      return !isSender && !hearsOtherwise && !hasTurnedOffNotifications(session, event, reader);
    });
  }

  /** The time, teams, place and link of the event, and what else is new about it. */
  private describeEvent(): string {
    const { event, formatter, session, view } = this;
    const { language } = formatter;
    const { meetTime, contactLabelIds, eventFixtureId } = event;
    const meetingTime = meetTime > 0 && meetingTimeText[language](formatter.time(meetTime));
    const previousTime = this.previousTime && `(${this.previousTime})`;
    const time = [this.formatTime(event), previousTime].filter(Boolean).join(' ');
    const times = [time, meetingTime].filter(Boolean).join(', ');
    const teams = contactLabelIds.flatMap((id) => view.labels.get(id)?.name ?? []).join(', ');
    const place = placeOf(event);

    const prefix = this.isChangeOfCancelledEvent ? `${cancelledPrefix[language]} ` : '';
    const description = [times, teams, place].filter(Boolean).join(' · ');
    const link = `${session.world.origin}/app/events/goto/${session.club}/${eventFixtureId}`;
    return [`${prefix}${description}`, ...this.newDetailTexts, link].join('\n');
  }

  private createNotificationEvents(reader: Recipient): NotificationEvent[] {
    const { event, eventBeforeMove } = this;
    const previousTimes = eventBeforeMove && {
      matchTime: eventBeforeMove.matchTime,
      startDate: eventBeforeMove.startDate,
    };
    return contentAboutEvent(event, this.notificationTextFor(reader), previousTimes).eventFixtures;
  }

  /**
   * Whether a person doesn’t know this news yet. If two managers select the same player, the player is told only once.
   * All other news is always sent.
   */
  private isNewTo(userId: number): boolean {
    const isAboutSelection = this.kind === 'selected' || this.kind === 'dropped';
    const key = selectionKey(this.event.eventFixtureId, userId);
    const lastNews = lastSelectionNewsOf(this.session.world).get(key);
    return !isAboutSelection || lastNews !== this.kind;
  }

  private rememberSelectionNews(userIds: readonly number[]): void {
    const { kind, session, event } = this;
    if (kind !== 'selected' && kind !== 'dropped') return;

    for (const userId of userIds) {
      lastSelectionNewsOf(session.world).set(selectionKey(event.eventFixtureId, userId), kind);
    }
  }

  /** Whether somebody is asked for an answer. Guardians and helpers, such as umpires, aren’t. */
  private canAnswer(userId: number): boolean {
    const invitee = this.invitees.get(userId);
    return !!invitee && this.view.calendar.isAskedForAnswer(this.event, invitee);
  }

  /** What the reader should do about an earlier answer. Undefined if there is none, or if it still counts. */
  private findAnswerRequest(reader: Recipient): AnswerRequest | undefined {
    const { event, kind, invitees, isQuestion } = this;
    const canMentionAnswer = isQuestion || kind === 'changed' || kind === 'reinstated';
    if (!canMentionAnswer || this.isChangeOfCancelledEvent || deadlinePassed(event)) return undefined;

    const mustAnswerAgain = [reader.id, ...reader.concernedUserIds].some((id) => this.hasToAnswerAgain(id));
    if (mustAnswerAgain) return 'answerAgain';

    // Other people who have answered get this question again only if they were removed and invited again. Their answer
    // still counts, but it may be an old one.
    const isInvitedAgain =
      isQuestion && reader.concernedUserIds.some((id) => !!invitees.get(id)?.responseType);
    return isInvitedAgain ? 'checkAnswer' : undefined;
  }

  /**
   * Whether a person has to answer again, because they have answered for another day. Selected players don’t have to,
   * because they can’t change their answer.
   */
  private hasToAnswerAgain(userId: number): boolean {
    const { event, invitees } = this;
    const { calendar } = this.view;
    const invitee = invitees.get(userId);
    const hasAnsweredForOtherDay = !!invitee && !!calendar.startOfOutdatedAnswer(event, invitee);
    return hasAnsweredForOtherDay && calendar.hasToAnswer(event, invitee);
  }

  private tellReader(reader: Recipient, eventInLetter: EventInLetter): void {
    const { session, kind } = this;
    const { isOneOfMany, isReminder } = this.options;
    const pendingLetters = pendingLettersOf(session.world);
    const letterKey = this.letterKeyFor(reader);
    // `isOneOfMany` isn’t set for the last event of a series. So this event is also added if a letter about the series
    // is waiting.
    const isShared = canShareLetter(kind) && (isOneOfMany || pendingLetters.has(letterKey));
    if (isShared) {
      addToPendingLetter(pendingLetters, letterKey, eventInLetter, (events) => {
        this.sendLetter(reader, events);
        this.notify(reader, events);
      });
      return;
    }

    const wantsOnlyNotification = isReminder && reader.hasMutedApp;
    if (!wantsOnlyNotification) {
      this.sendLetter(reader, [eventInLetter]);
    }
    this.notify(reader, [eventInLetter]);
  }

  /** A key for letters that are the same except for the event. Events with the same key can be put into one letter. */
  private letterKeyFor(reader: Recipient): string {
    const { club, userId } = this.session;
    const concernedIds = [reader.id, ...reader.concernedUserIds].join();
    return [this.kind, club, userId, reader.id, concernedIds, this.isAfterDeadline, this.options.reason].join(
      '\n',
    );
  }

  private sendLetter(reader: Recipient, events: EventInLetter[]): void {
    const { kind, event } = this;
    const { reason, paidAmountOf } = this.options;
    const haveSameTitle = events.every(({ title }) => title === event.title);
    const letter = haveSameTitle || !canShareLetter(kind) ? eventLetters[kind] : sharedLetters[kind];
    const values: Omit<EventLetterValues, keyof RecipientDetails> = {
      title: event.title,
      events: events.map(({ title, details }) => (haveSameTitle ? details : `${title}: ${details}`)),
      reason,
      paidAmount: paidAmountOf?.([reader.id, ...reader.concernedUserIds]),
      isTooLate: this.isAfterDeadline,
      answerRequest: (['answerAgain', 'checkAnswer'] as const).find((request) =>
        events.some(({ answerRequest }) => answerRequest === request),
      ),
    };
    reader.send(letter, values);
  }

  private notify(reader: Recipient, events: EventInLetter[]): void {
    reader.notify(notificationNames[this.kind], {
      contentType: 'EventFixture',
      eventFixtures: events.flatMap(({ notificationEvents }) => notificationEvents),
    });
  }

  /** The text of the notification. Undefined if the app’s usual text is enough. */
  private notificationTextFor(reader: Recipient): string | undefined {
    const { event, kind } = this;
    const { language } = this.formatter;
    const { reason } = this.options;
    // In a notification, the title is all that people see of the event. So add the time.
    const times = [this.formatTime(event), this.previousTime].filter(Boolean).join(', ');
    const eventName = `${event.title} (${times})`;
    if (kind === 'withdrawn') return notInvitedText[language]({ ...reader.people, title: eventName });
    if (kind === 'reinstated') return eventReinstatedText[language](eventName);

    const notes =
      kind === 'changed' ? [this.newPlaceText, ...this.newDetailTexts, reason].filter(Boolean) : [];
    return notes.length ? [eventChangedText[language](eventName), ...notes].join(' ') : undefined;
  }

  /** Says where the event takes place now. Undefined if the place is the same, or isn’t known. */
  private get newPlaceText(): string | undefined {
    const { event, formatter, isChangeOfCancelledEvent } = this;
    const { before } = this.options;
    const place = placeOf(event);
    const hasNewPlace = !!before && !!place && place !== placeOf(before);
    return hasNewPlace && !isChangeOfCancelledEvent ? newPlaceTexts[formatter.language](place) : undefined;
  }

  /** Says what is new about the event, apart from its start and place. */
  private get newDetailTexts(): string[] {
    const { event, formatter, isChangeOfCancelledEvent } = this;
    const { before } = this.options;
    if (!before || isChangeOfCancelledEvent) return [];

    const { kit, notes } = event;
    const { language } = formatter;
    const texts: string[] = [];
    const newMeetingTime = this.findNewTime(before.meetTime, event.meetTime);
    if (newMeetingTime) {
      texts.push(newMeetingTimeTexts[language](newMeetingTime));
    }
    const newEnd = this.findNewTime(before.endDate, event.endDate);
    if (newEnd) {
      texts.push(newEndTexts[language](newEnd));
    }
    if (kit && kit !== before.kit) {
      texts.push(newKitTexts[language](kit));
    }
    if (notes && notes !== before.notes) {
      texts.push(newNotesText[language]);
    }
    return texts;
  }

  /** Returns a time of day that has changed. It stays the same if the event only moves to another day. */
  private findNewTime(timeBefore = -1, time = -1): string | undefined {
    const { formatter } = this;
    const isSame = timeBefore > 0 && formatter.time(timeBefore) === formatter.time(time);
    return time > 0 && !isSame ? formatter.time(time) : undefined;
  }

  /** The event's earlier time. If the event is still on the same day, the day is left out. */
  private get previousTime(): string | undefined {
    const { event, eventBeforeMove, formatter } = this;
    if (!eventBeforeMove) return undefined;

    const { startDate, matchTime } = eventBeforeMove;
    const isSameDay = formatter.day(startDate) === formatter.day(event.startDate);
    const hadTime = matchTime > 0;
    if (isSameDay && !hadTime) return undefined;

    const time = isSameDay ? formatter.time(matchTime) : this.formatTime(eventBeforeMove);
    return previousTimeText[formatter.language](time);
  }

  private formatTime({ startDate, matchTime }: StoredEvent): string {
    const { formatter } = this;
    const isFarAway = Math.abs(startDate - Date.now()) > 180 * DAY_MS;
    const day = formatter.day(startDate, isFarAway ? 'full' : 'weekday');
    return matchTime > 0 ? `${day}, ${formatter.time(matchTime)}` : day;
  }
}

/** Adds an event to a letter that is held back. The letter is sent when no event was added for some time. */
function addToPendingLetter(
  pendingLetters: Map<string, PendingLetter>,
  letterKey: string,
  event: EventInLetter,
  sendLetter: (events: EventInLetter[]) => void,
): void {
  const letter = pendingLetters.get(letterKey) ?? { events: [] };
  letter.events.push(event);
  clearTimeout(letter.timer);
  letter.timer = runLater(SHARED_LETTER_DELAY_MS, () => {
    pendingLetters.delete(letterKey);
    sendLetter(letter.events);
  });
  pendingLetters.set(letterKey, letter);
}

/** Leaves out guardians who are only invited because of their child, if the child also gets the message. */
export function withoutAccompanyingGuardians(
  { calendar }: EventView,
  { world, club }: Session,
  event: StoredEvent,
  userIds: readonly number[],
): number[] {
  const invitees = calendar.inviteesOf(event);
  const hasChildOnList = (guardianId: number) =>
    userIds.some((childId) => world.membership(club, childId)?.guardianIds.includes(guardianId));
  return userIds.filter((id) => {
    const invitee = invitees.get(id);
    const isOnlyGuardian = !!invitee && isInvitedAsGuardian(event, invitee);
    return !isOnlyGuardian || !hasChildOnList(id);
  });
}

/**
 * Whether the reader has turned off notifications from the event’s teams. Notifications about the reader’s children
 * can’t be turned off.
 */
export function hasTurnedOffNotifications(sender: Sender, event: StoredEvent, reader: Recipient): boolean {
  const isAboutChild = reader.dependantIds.length > 0;
  return !isAboutChild && hasTurnedOff(sender, event, reader.id, 'stopEventNotifications');
}

/**
 * Leaves out people who have turned off messages about events. If the message is for only one person, it is always
 * sent.
 */
export function withoutMutedMembers(
  session: Session,
  requestedEventId: UntrustedId | undefined,
  userIds: readonly number[],
): number[] {
  const isToSinglePerson = userIds.length < 2;
  if (isMissingId(requestedEventId) || isToSinglePerson) return [...userIds];

  const event = openEvent(session, requestedEventId, 'see');
  const willingIds = userIds.filter((id) => !hasTurnedOff(session, event, id, 'stopEventMessages'));
  const isAnybodyWilling = willingIds.length > 0;
  return isAnybodyWilling ? willingIds : [...userIds];
}

/**
 * Whether a person has turned off notifications in all of their teams that are invited. Somebody who is on none of
 * these teams may manage a section that contains them. Then the setting for this section is used.
 */
function hasTurnedOff(
  { world, club }: Sender,
  { contactLabelIds }: StoredEvent,
  userId: number,
  setting: 'stopEventNotifications' | 'stopEventMessages',
): boolean {
  const { teamNotificationStops } = directoryOf(world);
  const { roles = [] } = world.membership(club, userId) ?? {};
  const rolesInTeams = roles.filter(({ teamId }) => contactLabelIds.includes(teamId));
  const managesInvitedTeam = ({ teamId, isManager }: TeamRole) =>
    isManager && managesAnyLabel(new Set([teamId]), contactLabelIds, labelsById(labelsOf(world, club)));
  const relevantRoles = rolesInTeams.length ? rolesInTeams : roles.filter(managesInvitedTeam);
  const isOffFor = ({ addressLabelId }: TeamRole) =>
    (teamNotificationStops.get(addressLabelId)?.[setting] ?? -1) > 0;
  return relevantRoles.length > 0 && relevantRoles.every(isOffFor);
}

/** How long a manager can change a selection before the player is told. */
const SELECTION_NEWS_DELAY_MS = 8000;

interface PendingSelectionNews {
  /** Whether the player was selected before the manager’s first change. */
  wasSelected: boolean;
  timer: ReturnType<typeof setTimeout>;
}

/** Selections that players haven’t been told about yet, by event and person. */
const pendingSelectionNewsOf = areaState(() => new Map<string, PendingSelectionNews>());

/**
 * Tells a player that they were selected or dropped. The message waits for a few seconds, and isn’t sent if the manager
 * changes the selection back.
 */
export function announceSelectionLater(
  view: EventView,
  session: Session,
  { eventFixtureId }: StoredEvent,
  previousInvitee: EventUser,
): void {
  const pendingNews = pendingSelectionNewsOf(session.world);
  const { userAccountId } = previousInvitee;
  const key = selectionKey(eventFixtureId, userAccountId);
  const earlierNews = pendingNews.get(key);
  clearTimeout(earlierNews?.timer);
  const wasSelected = earlierNews?.wasSelected ?? isSelected(previousInvitee);
  const timer = runLater(SELECTION_NEWS_DELAY_MS, () => {
    pendingNews.delete(key);
    announceChangedSelection(view, session, eventFixtureId, userAccountId, wasSelected);
  });
  pendingNews.set(key, { wasSelected, timer });
}

/** Tells somebody whether they are selected, unless they know it already. */
function announceChangedSelection(
  view: EventView,
  session: Session,
  eventFixtureId: number,
  userId: number,
  wasSelected: boolean,
): void {
  const { calendar } = view;
  const event = calendar.events.get(eventFixtureId);
  if (!event || !isExistingEvent(event) || isCancelled(event)) return;

  const currentStatus = isSelected(calendar.inviteesOf(event).get(userId)) ? 'selected' : 'dropped';
  const statusInLastMessage = lastSelectionNewsOf(session.world).get(selectionKey(eventFixtureId, userId));
  const statusSeenInApp = wasSelected && calendar.isVisibleToInvitees(event) ? 'selected' : 'dropped';
  const knownStatus = statusInLastMessage ?? statusSeenInApp;
  if (currentStatus !== knownStatus) {
    sendEventNews(view, session, event, currentStatus, { userIds: [userId] });
  }
}
