import { eventStart, hasEnded, isCancelled } from '@common/events';
import { labelsById } from '@common/members';
import type { CheckInData, CheckInLocationData, CheckInReportRow, VenueEvent } from '@common/wire/check-in';
import type { EventVenue } from '@common/wire/events';
import { DateTime } from 'luxon';
import { areaState } from '../area-state';
import { labelsOf } from '../contacts/records';
import {
  eventManagerIdsOf,
  findVenueByCheckInCode,
  sendableEvent,
  type Calendar,
  type StoredEvent,
} from '../events/state';
import { refuseUnless, type UntrustedId } from '../handlers';
import { isMissingId, matchesId } from '../record-access';
import { stringOrEmpty } from '../values';
import type { World } from '../world';
import { demoCheckIns } from './demo';

/** The id in check-ins of people who aren’t members of the club. */
const VISITOR_ID = 0;

/** The longest name, email address or phone number in a check-in. */
const MAX_CONTACT_LENGTH = 200;

export interface StoredCheckIn extends CheckInReportRow {
  /** The id of the venue, whose name may change later. */
  addressId?: number;
  /** When the person opened the form, by the clock of their device. */
  startedAt?: number;
}

/** The check-ins at the venues of each club. */
export const checkInsOf = areaState((world) => {
  const checkInsByClub = new Map<string, StoredCheckIn[]>();
  return (club: string): StoredCheckIn[] => {
    const checkIns = checkInsByClub.get(club) ?? demoCheckIns(world, club);
    checkInsByClub.set(club, checkIns);
    return checkIns;
  };
});

/**
 * Returns the data for the check-in page of a venue. Everybody who scans the venue’s QR code can read this data, so it
 * contains no invited people, notes or settings.
 */
export function locationData(world: World, kestroUrl: unknown): CheckInLocationData {
  const location = findVenueByCheckInCode(world, kestroUrl);
  const record = location && world.clubs.get(location.calendar.club);
  refuseUnless(location && record, 'We can’t find this check-in location');
  const { club, title, branding, bannerImage, groupIcon, sportCodeId, clientSettings } = record;
  const { hideEhParticipation } = clientSettings ?? {};
  return {
    address: location.venue,
    club: {
      club,
      title,
      branding,
      bannerImage,
      groupIcon,
      sportCodeId,
      clientSettings: { hideEhParticipation },
    },
    eventFixtures: todaysEvents(location).map((event) => venueEvent(location.calendar, event)),
  };
}

/** Returns the details of an event that everybody may see. */
export function venueEvent({ world, club }: Calendar, event: StoredEvent): VenueEvent {
  const labels = labelsById(labelsOf(world, club));
  const { eventFixtureId, eventType, title, homeFixture, startDate, matchTime, endDate = -1 } = event;
  return {
    eventFixtureId,
    eventType,
    title,
    homeFixture,
    startDate,
    matchTime,
    endDate,
    endTime: endDate,
    matchLocation: event.matchLocation,
    locationAddress: event.locationAddress,
    deletedDate: event.deletedDate,
    contactLabels: event.contactLabelIds.flatMap((id) => labels.get(id) ?? []),
  };
}

/** The data of a check-in as a device has sent it. */
export type SentCheckIn = Omit<CheckInData, 'userAccountId' | 'eventFixtureId'> & {
  userAccountId: UntrustedId | number;
  eventFixtureId: UntrustedId | number;
};

/** Checks somebody in at a venue. For visitors who aren’t signed in, `userId` is 0. */
export function checkInAtVenue(world: World, data: SentCheckIn, userId: number): CheckInReportRow {
  const location = findVenueByCheckInCode(world, data.kestroUrl);
  refuseUnless(location, 'We can’t find this check-in location');
  const { calendar, venue } = location;
  refuseUnless(typeof data.name === 'string' && data.name.trim(), 'A check-in needs a name');
  const isVisitor = isMissingId(data.userAccountId);
  const userAccountId = isVisitor ? VISITOR_ID : findOwnOrDependantId(calendar, userId, data.userAccountId);
  const event = todaysEvents(location).find(({ eventFixtureId }) =>
    matchesId(data.eventFixtureId, eventFixtureId),
  );
  refuseUnless(event || isMissingId(data.eventFixtureId), 'This event doesn’t take place here today');

  const newCheckIn: StoredCheckIn = {
    ...sentDetails(data),
    userAccountId,
    name: stringOrEmpty(data.name, MAX_CONTACT_LENGTH).trim(),
    eventFixtureId: event?.eventFixtureId ?? 0,
    checkInTime: Date.now(),
    clubMarketing: data.clubMarketing === true,
    venueName: venue.venueName,
    addressId: venue.addressId,
    selfCheckIn: data.who === 'myself',
    managerCheckIn: false,
    checkInType: userId ? 'APP' : 'WEB',
    startedAt: data.checkIn ?? 0,
  };
  // The person may have sent the form before, and corrected it since.
  const checkIns = checkInsOf(world)(calendar.club);
  const previousCheckIn = checkIns.find((checkIn) => isSameCheckIn(checkIn, newCheckIn, isVisitor));
  const isNewAtEvent = !!event && previousCheckIn?.eventFixtureId !== event.eventFixtureId;
  replaceOrAddCheckIn(checkIns, previousCheckIn, newCheckIn);
  if (isNewAtEvent) {
    pushAttendance(calendar, event);
  }
  return toReportRow(calendar, newCheckIn);
}

/** The contact details and the answers about health that a person has sent with a check-in. */
export function sentDetails(data: SentCheckIn) {
  const number = stringOrEmpty(data.number, MAX_CONTACT_LENGTH);
  return {
    email: stringOrEmpty(data.email, MAX_CONTACT_LENGTH),
    number,
    mobileNumber: number,
    symptomFree: data.symptomFree === true,
    riskAware: data.riskAware === true,
    ehParticipation: data.ehParticipation === true,
  };
}

/** Stores a check-in. If it replaces a previous one, the time of arrival stays the same. */
function replaceOrAddCheckIn(
  checkIns: StoredCheckIn[],
  previousCheckIn: StoredCheckIn | undefined,
  newCheckIn: StoredCheckIn,
): void {
  if (previousCheckIn) {
    const { checkInTime } = previousCheckIn;
    Object.assign(previousCheckIn, { ...newCheckIn, checkInTime });
  } else {
    checkIns.push(newCheckIn);
  }
}

/**
 * Whether somebody has corrected a form and sent it again. Then both check-ins have the same start time, and the same
 * name, phone number or email address.
 */
function isSameCheckIn(previous: StoredCheckIn, next: StoredCheckIn, isVisitor: boolean): boolean {
  const { startedAt = 0, userAccountId, name, number, email } = next;
  const isSameForm = startedAt > 0 && previous.startedAt === startedAt;
  if (!isSameForm || previous.userAccountId !== userAccountId) return false;
  if (previous.name === name) return true;

  // A parent may bring two children who aren’t members of this club. Both have the parent’s phone number, so only their
  // names tell them apart.
  const isChildFromOtherClub = !isVisitor && userAccountId === VISITOR_ID;
  if (isChildFromOtherClub) return false;

  const hasSameNumber = !!number && previous.number === number;
  const hasSameEmail = !!email && previous.email === email;
  return hasSameNumber || hasSameEmail;
}

/** Tells the managers of an event that somebody has checked in, because the managers may be marking who is present. */
export function pushAttendance({ world, club }: Calendar, event: StoredEvent): void {
  world.push(
    'pushEventUpdate',
    club,
    { eventFixture: sendableEvent(event) },
    eventManagerIdsOf(world, club, event),
  );
}

/** Returns a copy of a check-in that can be sent. People who aren’t accepted members appear as visitors. */
export function toReportRow(calendar: Calendar, checkIn: StoredCheckIn): CheckInReportRow {
  const member = calendar.world.membership(calendar.club, checkIn.userAccountId);
  const isAcceptedMember = !!member && !member.waiting;
  const userAccountId = isAcceptedMember ? checkIn.userAccountId : VISITOR_ID;
  const row = { ...checkIn, userAccountId, startedAt: undefined, addressId: undefined };
  const event = calendar.events.get(row.eventFixtureId);
  return event ? { ...row, eventFixture: venueEvent(calendar, event) } : row;
}

/**
 * Today’s events at a venue, and earlier events that are still going on. Cancelled events and drafts are left out.
 */
function todaysEvents({ venue, calendar }: { venue: EventVenue; calendar: Calendar }): StoredEvent[] {
  const zone = calendar.world.clubs.get(calendar.club)?.timezone;
  const today = DateTime.now().setZone(zone).startOf('day');
  const takesPlaceToday = (event: StoredEvent) => {
    const start = eventStart(event);
    const beganEarlier = start < today.toMillis();
    if (beganEarlier) return !hasEnded(event, today.toMillis());
    return DateTime.fromMillis(start, { zone }).hasSame(today, 'day');
  };
  const isAtVenue = (event: StoredEvent) => event.locationAddress?.addressId === venue.addressId;
  const isPublished = (event: StoredEvent) => !isCancelled(event) && !event.publishOptions?.draftEvent;
  return [...calendar.events.values()]
    .filter((event) => isAtVenue(event) && takesPlaceToday(event) && isPublished(event))
    .sort((one, other) => eventStart(one) - eventStart(other));
}

/**
 * Returns the requested id if it belongs to the signed-in person or to one of their dependants. Otherwise, returns the
 * id for visitors.
 */
function findOwnOrDependantId(
  { world, club }: Calendar,
  userId: number,
  requestedId: UntrustedId | number,
): number {
  if (matchesId(requestedId, userId)) return userId;

  const dependants = world.members(club).filter(({ guardianIds }) => guardianIds.includes(userId));
  const requestedDependant = dependants.find((member) => matchesId(requestedId, member.userAccountId));
  return requestedDependant?.userAccountId ?? VISITOR_ID;
}
