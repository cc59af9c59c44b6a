import { isInCurrentSeason, isLabelManager, isLive } from './members';
import { canManageAllEvents } from './rights';
import type { Contact, ContactLabel } from './wire/contacts';
import type { EventFixture, EventUser, ResponseType } from './wire/events';
import type { ClubRecord } from './wire/session';

/** Of how many events the server says at once who is invited: in a large club each is a long list. */
export const MAX_EVENTS_PER_REQUEST = 50;

/** Whether an event still stands in the calendar. */
export function isExistingEvent({ deletedDate }: Pick<EventFixture, 'deletedDate'>): boolean {
  return !((deletedDate ?? -1) > -1);
}

/** It stays in the calendar, marked, until it is deleted. */
export function isCancelled({ cancelledDate }: Pick<EventFixture, 'cancelledDate'>): boolean {
  return (cancelledDate ?? -1) > -1;
}

/** Whether somebody with this part in an event is asked if they come. Umpires and helpers aren't. */
export function isInvitedRole(userType: string): boolean {
  const isInactive = /nonplayer/i.test(userType) && !/manager|coach|captain/i.test(userType);
  return !isInactive && /player|manager|captain/i.test(userType);
}

/** Whether somebody is in the team, or came to what is no match. */
export function isSelected(eventUser: Pick<EventUser, 'selected'> | null | undefined): boolean {
  return (eventUser?.selected ?? -1) > 0;
}

/** The same while the team isn't published. */
export function isDraftSelected(eventUser: Pick<EventUser, 'draftSelection'> | null | undefined): boolean {
  return (eventUser?.draftSelection ?? -1) > 0;
}

/** What somebody has said for the day on which the event is now. */
export function currentResponse(
  eventUser: Pick<EventUser, 'responseType' | 'answeredFor'> | null | undefined,
): ResponseType | undefined {
  return (!eventUser?.answeredFor && eventUser?.responseType) || undefined;
}

/** So long before its start a draft shows once its team stands. */
const DRAFT_SHOWS = 5 * 86_400_000;

/** Whether those who are invited may know of an event. Who manages it always does. */
export function isVisibleToInvitees(
  { publishOptions, startDate }: Pick<EventFixture, 'publishOptions' | 'startDate'>,
  invited: readonly Pick<EventUser, 'selected' | 'draftSelection'>[],
  now = Date.now(),
): boolean {
  if (!publishOptions?.draftEvent || startDate < now) return true;
  return startDate - now < DRAFT_SHOWS && invited.some(isSelected) && !invited.some(isDraftSelected);
}

/** Its players are checked in at the ground. */
export const hasCheckIn = ({
  locationAddress,
  responseOptions,
}: Partial<Pick<EventFixture, 'locationAddress' | 'responseOptions'>>): boolean =>
  !!locationAddress?.kestroUrl || !!responseOptions?.kestroFromEvent;

/** Whether visitors of the club's website may know of an event. What its managers still plan is theirs until it begins. */
export const isPublicEvent = (
  event: Pick<EventFixture, 'publishOptions' | 'startDate' | 'deletedDate'>,
  now = Date.now(),
): boolean => isExistingEvent(event) && !(event.publishOptions?.draftEvent && event.startDate > now);

/** What only groups plan is nothing for visitors, unless one of them has a calendar on the website. */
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

/** When it starts, as far as that is known. */
export function startOf({ startDate, matchTime }: Pick<EventFixture, 'startDate' | 'matchTime'>): number {
  return matchTime > 0 ? matchTime : startDate;
}

const DAY = 86_400_000;

/** Whether it is still to come. While its time isn't known, it may be at any time of its day. */
export const isUpcoming = (
  { startDate, matchTime }: Pick<EventFixture, 'startDate' | 'matchTime'>,
  now = Date.now(),
): boolean => (matchTime > 0 ? matchTime : startDate + DAY) > now;

/**
 * Until when members may answer; undefined for as long as they like. It counts from the day, not from the event's time:
 * the server closes answers then, and clubs have set their deadlines by it.
 */
export function responseDeadline({
  startDate,
  responseOptions,
}: Pick<EventFixture, 'startDate' | 'responseOptions'>): number | undefined {
  const deadline = responseOptions?.availabilityDeadline ?? 0;
  return deadline > 0 ? startDate - deadline : undefined;
}

/** Then only managers of the event change answers. */
export function deadlinePassed(
  event: Pick<EventFixture, 'startDate' | 'responseOptions'>,
  now = Date.now(),
): boolean {
  const until = responseDeadline(event);
  return until !== undefined && until < now;
}

/**
 * Places that cost nothing go by the answers, those that are sold by their tickets. Undefined for any number, and while
 * the answers are not known.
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
  // Where people don't see each other's answers, they are told how many places the others have.
  const unseen = publishOptions?.availabilityVisible === false ? spacesTaken : 0;
  return Math.max(0, spaces - known - unseen);
}

/** Whether somebody can't say yes any more. Who did so for the day from which it was moved still has the place. */
export const isFullFor = (
  event: Parameters<typeof freePlacesLeft>[0],
  place: Pick<EventUser, 'responseType'> | null | undefined,
): boolean => place?.responseType !== 'Yes' && freePlacesLeft(event) === 0;

/** A place at it costs something. */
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
 * Whether a member manages an event: as an administrator, with access to the club's fixtures, as its creator, with a
 * manager's part in it, or as a manager of an invited team, unless the event limits those. `own` is the member's place
 * in the event, when the event is seen by somebody else.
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

/** Managers delete what they made themselves, and where the club lets them all that they manage. */
export const canDeleteEvent = (
  { creatorId }: Pick<EventFixture, 'creatorId'>,
  { userAccountId, clubAdmin }: { userAccountId: number; clubAdmin: boolean },
  { clientSettings }: Pick<ClubRecord, 'clientSettings'>,
): boolean => creatorId === userAccountId || clubAdmin || !!clientSettings?.['managersDeleteEvents'];

/** When it ends, if that is known. A party that ends after midnight has all its times on its first day. */
export function endOf(event: Pick<EventFixture, 'startDate' | 'matchTime' | 'endDate'>): number | undefined {
  const [start, end = -1] = [startOf(event), event.endDate ?? -1];
  if (end > start) return end;
  const nextDay = end + DAY;
  return end > 0 && nextDay - start < DAY / 2 ? nextDay : undefined;
}

/** So long what has no end may go on after midnight. */
const LATE = 3 * 3_600_000;

/** Whether its end has passed, or its day when it has none; `today` is the midnight with which this one began. */
export function hasEnded(
  event: Pick<EventFixture, 'startDate' | 'matchTime' | 'endDate'>,
  today: number,
  now = Date.now(),
): boolean {
  const end = endOf(event);
  return end ? end < now : startOf(event) < Math.min(today, now - LATE);
}

/** Whether it has begun: then there are results and fees. */
export const hasStarted = (event: Pick<EventFixture, 'startDate' | 'matchTime'>, now = Date.now()) =>
  startOf(event) < now;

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

/** The event's teams, in their order. */
export function calcEvContactLabels(
  event: Pick<EventFixture, 'contactLabelIds'>,
  labels: readonly ContactLabel[],
): ContactLabel[] {
  return event.contactLabelIds.flatMap((id) => labels.find((label) => label.contactLabelId === id) ?? []);
}

const SCHOOL_SPORT = 2902;
const MANY_SPORTS = 4966;

/** The sport of an event: the club's, or in a school or a club of many sports that of its teams. */
export function calcSportCode(
  club: Pick<ClubRecord, 'sportCodeId'> | undefined,
  teams: readonly ContactLabel[] = [],
): number {
  if (club && ![SCHOOL_SPORT, MANY_SPORTS].includes(club.sportCodeId)) return club.sportCodeId;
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
