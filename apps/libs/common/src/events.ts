import { isInCurrentSeason, isLabelManager, isLive } from './members';
import { canManageAllEvents } from './rights';
import { MULTI_SPORT, SCHOOL } from './sports';
import { DAY_MS, HOUR_MS } from './time';
import type { Contact, ContactLabel } from './wire/contacts';
import type { EventFixture, EventUser, ResponseType } from './wire/events';
import type { ClubRecord } from './wire/session';

/** The server returns the invited people of at most this many events at once, because large clubs have long lists. */
export const MAX_EVENTS_PER_REQUEST = 50;

export function isExistingEvent({ deletedDate }: Pick<EventFixture, 'deletedDate'>): boolean {
  return !((deletedDate ?? -1) > -1);
}

/** A cancelled event stays in the calendar until it is deleted. */
export function isCancelled({ cancelledDate }: Pick<EventFixture, 'cancelledDate'>): boolean {
  return (cancelledDate ?? -1) > -1;
}

/** Whether people with this role in an event are asked if they are coming. Umpires and helpers aren't. */
export function isInvitedRole(userType: string): boolean {
  const isInactive = /nonplayer/i.test(userType) && !/manager|coach|captain/i.test(userType);
  return !isInactive && /player|manager|captain/i.test(userType);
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
  return (!eventUser?.answeredFor && eventUser?.responseType) || undefined;
}

/** A draft event becomes visible this long before its start, if its team has been published. */
const DRAFT_SHOWS = 5 * DAY_MS;

/** Whether the invited people can already see an event. Its managers always can. */
export function isVisibleToInvitees(
  { publishOptions, startDate }: Pick<EventFixture, 'publishOptions' | 'startDate'>,
  invited: readonly Pick<EventUser, 'selected' | 'draftSelection'>[],
  now = Date.now(),
): boolean {
  if (!publishOptions?.draftEvent || startDate < now) return true;
  return startDate - now < DRAFT_SHOWS && invited.some(isSelected) && !invited.some(isDraftSelected);
}

/** Whether players have to check in at the venue. */
export const hasCheckIn = ({
  locationAddress,
  responseOptions,
}: Partial<Pick<EventFixture, 'locationAddress' | 'responseOptions'>>): boolean =>
  !!locationAddress?.kestroUrl || !!responseOptions?.kestroFromEvent;

/** Whether visitors of the club's website can see an event. Drafts are hidden until they begin. */
export const isPublicEvent = (
  event: Pick<EventFixture, 'publishOptions' | 'startDate' | 'deletedDate'>,
  now = Date.now(),
): boolean => isExistingEvent(event) && !(event.publishOptions?.draftEvent && event.startDate > now);

/**
 * Whether an event is only for groups, such as the committee. Visitors don't see it then, unless one of these groups has a
 * calendar on the website.
 */
export function isForGroupsOnly(
  { contactLabelIds }: Pick<EventFixture, 'contactLabelIds'>,
  labels: readonly ContactLabel[],
): boolean {
  const own = labels.filter(({ contactLabelId }) => contactLabelIds.includes(contactLabelId));
  const isForAll = (label: ContactLabel) =>
    label.displayTeam || label.displayAddressBook || label.displaySubSection || hasSiteCalendar(label);
  return own.length > 0 && !own.some(isForAll);
}

const hasSiteCalendar = ({ sitesData, deletedDate }: ContactLabel): boolean =>
  !!sitesData?.public && !!sitesData.hasCalendar && !(deletedDate > 0);

/** The event's time, or the beginning of its day if no time is set. */
export function eventStart({ startDate, matchTime }: Pick<EventFixture, 'startDate' | 'matchTime'>): number {
  return matchTime > 0 ? matchTime : startDate;
}

/** Whether an event hasn't started yet. If no time is set, it may still start until the end of its day. */
export const isUpcoming = (
  { startDate, matchTime }: Pick<EventFixture, 'startDate' | 'matchTime'>,
  now = Date.now(),
): boolean => (matchTime > 0 ? matchTime : startDate + DAY_MS) > now;

/**
 * When replies to an event close, or undefined if they stay open. The deadline is counted back from the beginning of the
 * day, not from the event's time. The server does the same, and clubs have chosen their deadlines accordingly.
 */
export function responseDeadline({
  startDate,
  responseOptions,
}: Pick<EventFixture, 'startDate' | 'responseOptions'>): number | undefined {
  const deadline = responseOptions?.availabilityDeadline ?? 0;
  return deadline > 0 ? startDate - deadline : undefined;
}

/** After the deadline, only managers of the event can change replies. */
export function deadlinePassed(
  event: Pick<EventFixture, 'startDate' | 'responseOptions'>,
  now = Date.now(),
): boolean {
  const until = responseDeadline(event);
  return until !== undefined && until < now;
}

/**
 * How many places are left at an event without tickets, counted by the replies. Undefined if the number of places is
 * unlimited, or if the replies aren't loaded yet.
 */
export function freePlacesLeft(
  {
    responseOptions,
    publishOptions,
    eventUsersData,
    spacesTaken = 0,
  }: Pick<EventFixture, 'responseOptions' | 'publishOptions' | 'eventUsersData' | 'spacesTaken'>,
  invited: readonly Pick<EventUser, 'responseType'>[] | undefined = eventUsersData?.data,
): number | undefined {
  const spaces = responseOptions?.spaces ?? 0;
  if (spaces <= 0 || !invited) return undefined;
  const known = invited.filter(({ responseType }) => responseType === 'Yes').length;
  // If members can't see each other's replies, the server only tells them how many places are taken.
  const unseen = publishOptions?.availabilityVisible === false ? spacesTaken : 0;
  return Math.max(0, spaces - known - unseen);
}

/**
 * Whether somebody can't accept an invitation because the event is full. People who have accepted keep their place, even if
 * the event is moved to another day.
 */
export const isFullFor = (
  event: Parameters<typeof freePlacesLeft>[0],
  place: Pick<EventUser, 'responseType'> | null | undefined,
): boolean => place?.responseType !== 'Yes' && freePlacesLeft(event) === 0;

/** Whether people have to pay for a place at an event. */
export const sellsTickets = ({
  spacesAvailable = 0,
  stripeProductIds,
}: Pick<EventFixture, 'spacesAvailable' | 'stripeProductIds'>): boolean =>
  spacesAvailable > 0 || (spacesAvailable === 0 && !!stripeProductIds?.length);

type Member = Pick<Contact, 'userAccountId'> &
  Partial<Pick<Contact, 'voucherAdministrator' | 'addressLabels' | 'address'>>;
type Managed = Pick<
  EventFixture,
  'eventType' | 'creatorId' | 'contactLabelIds' | 'responseOptions' | 'eventUserStatus'
>;

/**
 * Whether a member manages an event: as an administrator, with access to all fixtures of the club, as its creator, with a
 * manager's role in the event, or as a manager of an invited team, unless the event excludes those. `own` is the member's
 * role in the event. It is only needed if the event was loaded for somebody else.
 */
export function canManageEvent(
  event: Managed,
  member: Member | undefined,
  labels: ReadonlyMap<number, ContactLabel>,
  own: Pick<EventUser, 'userType'> | null | undefined = event.eventUserStatus,
): boolean {
  if (!member) return false;
  if (canManageAllEvents(member)) return true;
  if (event.creatorId === member.userAccountId || /manager/i.test(own?.userType ?? '')) return true;
  if (event.responseOptions?.limitManagers) return false;
  return isLabelManager(member, event.contactLabelIds, labels, event.eventType);
}

/** Managers can delete the events that they created. If the club allows it, they can delete all events that they manage. */
export const canDeleteEvent = (
  { creatorId }: Pick<EventFixture, 'creatorId'>,
  { userAccountId, clubAdmin }: { userAccountId: number; clubAdmin: boolean },
  { clientSettings }: Pick<ClubRecord, 'clientSettings'>,
): boolean => creatorId === userAccountId || clubAdmin || !!clientSettings?.['managersDeleteEvents'];

/** When an event ends, if that is known. If it ends after midnight, its end is stored with the date of the first day. */
export function eventEnd(
  event: Pick<EventFixture, 'startDate' | 'matchTime' | 'endDate'>,
): number | undefined {
  const [start, end = -1] = [eventStart(event), event.endDate ?? -1];
  if (end > start) return end;
  const nextDay = end + DAY_MS;
  return end > 0 && nextDay - start < DAY_MS / 2 ? nextDay : undefined;
}

/** An event without an end may go on for this long after midnight. */
const LATE = 3 * HOUR_MS;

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
  return end ? end < now : eventStart(event) < Math.min(today, now - LATE);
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
  if (club && ![SCHOOL, MULTI_SPORT].includes(club.sportCodeId)) return club.sportCodeId;
  const first = teams[0]?.sportCodeId ?? -1;
  const isShared = first > 1 && teams.every(({ sportCodeId }) => sportCodeId === first);
  return isShared ? first : (club?.sportCodeId ?? -1);
}

/** The picture behind an event: its own, its team's, or the club's. */
export function calcBackgroundImage(
  event: Pick<EventFixture, 'imageUrl'>,
  label?: ContactLabel,
  club?: ClubRecord,
): string | undefined {
  const ofTeam = typeof label?.imageUrl === 'string' ? label.imageUrl : '';
  return event.imageUrl || ofTeam || club?.bannerImage || undefined;
}
