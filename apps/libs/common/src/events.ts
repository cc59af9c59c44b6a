import { isInCurrentSeason, isLabelManager, isLive } from './members';
import { canManageAllEvents } from './rights';
import { MULTI_SPORT, SCHOOL } from './sports';
import { DAY_MS, HOUR_MS } from './time';
import type { Contact, ContactLabel } from './wire/contacts';
import type { EventFixture, EventUser, ResponseType } from './wire/events';
import type { ClubRecord } from './wire/session';

/** The server returns the invited people of at most this many events at once, because large clubs have long lists. */
export const MAX_EVENTS_PER_REQUEST = 50;

export function isExistingEvent(event: Pick<EventFixture, 'deletedDate'>): boolean {
  const isDeleted = (event.deletedDate ?? -1) > -1;
  return !isDeleted;
}

/** A cancelled event stays in the calendar until it is deleted. */
export function isCancelled(event: Pick<EventFixture, 'cancelledDate'>): boolean {
  return (event.cancelledDate ?? -1) > -1;
}

/** Whether people with this role in an event are asked if they are coming. Umpires and helpers aren't. */
export function isInvitedRole(userType: string): boolean {
  const isHelper = /nonplayer/i.test(userType) && !/manager|coach|captain/i.test(userType);
  return !isHelper && /player|manager|captain/i.test(userType);
}

/** Whether somebody helps at an event, for example as a referee, and therefore isn't asked if they are coming. */
export function isHelper(
  { eventType }: Pick<EventFixture, 'eventType'>,
  eventUser: Pick<EventUser, 'userType'> | null | undefined,
): boolean {
  const userType = eventUser?.userType;
  return eventType !== 'Social' && !!userType && !isInvitedRole(userType);
}

/** Whether somebody is in the team for a match, or came to another event. */
export function isSelected(eventUser: Pick<EventUser, 'selected'> | null | undefined): boolean {
  return (eventUser?.selected ?? -1) > 0;
}

/** Whether somebody is in a team that hasn't been published yet. */
export function isDraftSelected(eventUser: Pick<EventUser, 'draftSelection'> | null | undefined): boolean {
  return (eventUser?.draftSelection ?? -1) > 0;
}

/** Somebody's reply, unless the event has been moved to another day since. */
export function currentResponse(
  eventUser: Pick<EventUser, 'responseType' | 'answeredFor'> | null | undefined,
): ResponseType | undefined {
  const wasEventMoved = !!eventUser?.answeredFor;
  if (wasEventMoved) return undefined;
  return eventUser?.responseType || undefined;
}

/** A draft event becomes visible this long before its start, if its team has been published. */
const DRAFT_VISIBLE_BEFORE_MS = 5 * DAY_MS;

/** Whether the invited people can already see an event. Its managers always can. */
export function isVisibleToInvitees(
  event: Pick<EventFixture, 'publishOptions' | 'startDate'>,
  invited: readonly Pick<EventUser, 'selected' | 'draftSelection'>[],
  now = Date.now(),
): boolean {
  const isDraft = !!event.publishOptions?.draftEvent;
  if (!isDraft || event.startDate < now) return true;

  const isSoon = event.startDate - now < DRAFT_VISIBLE_BEFORE_MS;
  const isTeamPublished = invited.some(isSelected) && !invited.some(isDraftSelected);
  return isSoon && isTeamPublished;
}

/** Whether players have to check in at the venue. */
export function hasCheckIn(
  event: Partial<Pick<EventFixture, 'locationAddress' | 'responseOptions'>>,
): boolean {
  return !!event.locationAddress?.kestroUrl || !!event.responseOptions?.kestroFromEvent;
}

/** Whether visitors of the club's website can see an event. Drafts are hidden until they begin. */
export function isPublicEvent(
  event: Pick<EventFixture, 'publishOptions' | 'startDate' | 'deletedDate'>,
  now = Date.now(),
): boolean {
  const isHiddenDraft = !!event.publishOptions?.draftEvent && event.startDate > now;
  return isExistingEvent(event) && !isHiddenDraft;
}

/**
 * Whether an event is only for groups, such as the committee. Visitors don't see it then, unless one of these groups has a
 * calendar on the website.
 */
export function isForGroupsOnly(
  event: Pick<EventFixture, 'contactLabelIds'>,
  labels: readonly ContactLabel[],
): boolean {
  const invitedLabels = labels.filter((label) => event.contactLabelIds.includes(label.contactLabelId));
  return invitedLabels.length > 0 && !invitedLabels.some(isVisibleOnWebsite);
}

const isVisibleOnWebsite = (label: ContactLabel): boolean =>
  label.displayTeam || label.displayAddressBook || label.displaySubSection || hasSiteCalendar(label);

function hasSiteCalendar(label: ContactLabel): boolean {
  const isDeleted = label.deletedDate > 0;
  return !!label.sitesData?.public && !!label.sitesData.hasCalendar && !isDeleted;
}

/** The event's time, or the beginning of its day if no time is set. */
export function eventStart(event: Pick<EventFixture, 'startDate' | 'matchTime'>): number {
  return event.matchTime > 0 ? event.matchTime : event.startDate;
}

/** Whether an event hasn't started yet. If no time is set, it may still start until the end of its day. */
export function isUpcoming(event: Pick<EventFixture, 'startDate' | 'matchTime'>, now = Date.now()): boolean {
  const hasTime = event.matchTime > 0;
  const latestStart = hasTime ? event.matchTime : event.startDate + DAY_MS;
  return latestStart > now;
}

/**
 * When replies to an event close, or undefined if they stay open. The deadline is counted back from the beginning of the
 * day, not from the event's time. The server does the same, and clubs have chosen their deadlines accordingly.
 */
export function responseDeadline(
  event: Pick<EventFixture, 'startDate' | 'responseOptions'>,
): number | undefined {
  const timeBeforeEvent = event.responseOptions?.availabilityDeadline ?? 0;
  return timeBeforeEvent > 0 ? event.startDate - timeBeforeEvent : undefined;
}

/** After the deadline, only managers of the event can change replies. */
export function deadlinePassed(
  event: Pick<EventFixture, 'startDate' | 'responseOptions'>,
  now = Date.now(),
): boolean {
  const deadline = responseDeadline(event);
  return deadline !== undefined && deadline < now;
}

/** Whether invited people see each other's replies. At socials, only managers see who comes. */
export const areRepliesVisible = ({
  eventType,
  publishOptions,
}: Pick<EventFixture, 'eventType' | 'publishOptions'>): boolean =>
  eventType !== 'Social' && publishOptions?.availabilityVisible !== false;

/**
 * How many places are left at an event without tickets, counted by the replies. Undefined if the number of places is
 * unlimited, or if the replies aren't loaded yet.
 */
export function freePlacesLeft(
  event: Pick<
    EventFixture,
    'eventType' | 'responseOptions' | 'publishOptions' | 'eventUsersData' | 'spacesTaken'
  >,
  invited: readonly Pick<EventUser, 'responseType'>[] | undefined = event.eventUsersData?.data,
): number | undefined {
  const places = event.responseOptions?.spaces ?? 0;
  if (places <= 0 || !invited) return undefined;

  const visiblyTaken = invited.filter(({ responseType }) => responseType === 'Yes').length;
  // If members can't see each other's replies, the server only tells them how many places are taken.
  const takenByOthers = areRepliesVisible(event) ? 0 : (event.spacesTaken ?? 0);
  return Math.max(0, places - visiblyTaken - takenByOthers);
}

/**
 * Whether somebody can't accept an invitation because the event is full. People who have accepted keep their place, even if
 * the event is moved to another day.
 */
export function isFullFor(
  event: Parameters<typeof freePlacesLeft>[0],
  eventUser: Pick<EventUser, 'responseType'> | null | undefined,
): boolean {
  const hasAccepted = eventUser?.responseType === 'Yes';
  return !hasAccepted && freePlacesLeft(event) === 0;
}

/** Whether people have to pay for a place at an event. */
export function sellsTickets(event: Pick<EventFixture, 'spacesAvailable' | 'stripeProductIds'>): boolean {
  const { spacesAvailable = 0 } = event;
  const hasUnlimitedTickets = spacesAvailable === 0 && !!event.stripeProductIds?.length;
  return spacesAvailable > 0 || hasUnlimitedTickets;
}

type Member = Pick<Contact, 'userAccountId'> &
  Partial<Pick<Contact, 'voucherAdministrator' | 'addressLabels' | 'address'>>;
type Managed = Pick<
  EventFixture,
  'eventType' | 'creatorId' | 'contactLabelIds' | 'responseOptions' | 'eventUserStatus'
>;

/**
 * Whether a member manages an event, for example as its creator or as the manager of an invited team. `own` is the
 * member's role in the event. Pass it only if the event was loaded for somebody else.
 */
export function canManageEvent(
  event: Managed,
  member: Member | undefined,
  labels: ReadonlyMap<number, ContactLabel>,
  own: Pick<EventUser, 'userType'> | null | undefined = event.eventUserStatus,
): boolean {
  if (!member) return false;
  if (canManageAllEvents(member)) return true;

  const isCreator = event.creatorId === member.userAccountId;
  const isManagerOfEvent = /manager/i.test(own?.userType ?? '');
  if (isCreator || isManagerOfEvent) return true;

  if (event.responseOptions?.limitManagers) return false;
  return isLabelManager(member, event.contactLabelIds, labels, event.eventType);
}

/** Whether a member would manage an event even if they had no role in it. */
export const canManageWithoutRole = (
  event: Managed,
  member: Member,
  labels: ReadonlyMap<number, ContactLabel>,
) => canManageEvent(event, member, labels, null);

/** Managers can delete the events that they created. If the club allows it, they can delete all events that they manage. */
export function canDeleteEvent(
  event: Pick<EventFixture, 'creatorId'>,
  manager: { userAccountId: number; clubAdmin: boolean },
  club: Pick<ClubRecord, 'clientSettings'>,
): boolean {
  const isCreator = event.creatorId === manager.userAccountId;
  const canManagersDeleteAll = !!club.clientSettings?.['managersDeleteEvents'];
  return isCreator || manager.clubAdmin || canManagersDeleteAll;
}

/** When an event ends, if that is known. If it ends after midnight, its end is stored with the date of the first day. */
export function eventEnd(
  event: Pick<EventFixture, 'startDate' | 'matchTime' | 'endDate'>,
): number | undefined {
  const start = eventStart(event);
  const end = event.endDate ?? -1;
  if (end > start) return end;

  const endOnNextDay = end + DAY_MS;
  const isPlausible = end > 0 && endOnNextDay - start < DAY_MS / 2;
  return isPlausible ? endOnNextDay : undefined;
}

/** An event without an end may go on for this long after midnight. */
const MAX_TIME_AFTER_MIDNIGHT_MS = 3 * HOUR_MS;

/**
 * Whether an event is over. If it has no end, it is over when its day is. `today` is the time at which the current day
 * began.
 */
export function hasEnded(
  event: Pick<EventFixture, 'startDate' | 'matchTime' | 'endDate'>,
  today: number,
  now = Date.now(),
): boolean {
  const end = eventEnd(event);
  if (end) return end < now;

  const start = eventStart(event);
  return start < today && start < now - MAX_TIME_AFTER_MIDNIGHT_MS;
}

export const hasStarted = (event: Pick<EventFixture, 'startDate' | 'matchTime'>, now = Date.now()) =>
  eventStart(event) < now;

/** Whether the labels include every section of a club that has several. */
export function hasAllSections(contactLabelIds: readonly number[], labels: readonly ContactLabel[]): boolean {
  const sections = labels.filter(
    (label) => isLive(label) && isInCurrentSeason(label) && label.displayAddressBook,
  );
  return (
    sections.length > 1 && sections.every(({ contactLabelId }) => contactLabelIds.includes(contactLabelId))
  );
}

/** Whether this is a group for people who have joined the club and aren't on a team yet. */
export const isNewMemberGroup = (label: ContactLabel): boolean =>
  isLive(label) &&
  isInCurrentSeason(label) &&
  label.displayRegistration &&
  !label.displayTeam &&
  !label.displayAddressBook;

/** The teams and groups of an event, in the order in which the event lists them. */
export function calcEvContactLabels(
  event: Pick<EventFixture, 'contactLabelIds'>,
  labels: readonly ContactLabel[],
): ContactLabel[] {
  return event.contactLabelIds.flatMap((id) => labels.find((label) => label.contactLabelId === id) ?? []);
}

/** The sport of an event: the club's, or the one that its teams share if the club is a school or has many sports. */
export function calcSportCode(
  club: Pick<ClubRecord, 'sportCodeId'> | undefined,
  teams: readonly ContactLabel[] = [],
): number {
  const clubSport = club?.sportCodeId ?? -1;
  const hasSeveralSports = [SCHOOL, MULTI_SPORT].includes(clubSport);
  if (club && !hasSeveralSports) return clubSport;

  const teamSport = teams[0]?.sportCodeId ?? -1;
  const isSameForAllTeams = teamSport > 1 && teams.every((team) => team.sportCodeId === teamSport);
  return isSameForAllTeams ? teamSport : clubSport;
}

/** The picture behind an event: its own, its team's, or the club's. */
export function calcBackgroundImage(
  event: Pick<EventFixture, 'imageUrl'>,
  label?: ContactLabel,
  club?: ClubRecord,
): string | undefined {
  const teamImage = typeof label?.imageUrl === 'string' ? label.imageUrl : '';
  return event.imageUrl || teamImage || club?.bannerImage || undefined;
}
