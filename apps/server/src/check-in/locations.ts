import { eventStart, hasEnded, isCancelled } from '@common/events';
import { labelsById } from '@common/members';
import type { CheckInData, CheckInLocationData, CheckInReportRow, VenueEvent } from '@common/wire/check-in';
import type { EventVenue } from '@common/wire/events';
import { DateTime } from 'luxon';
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
import { areaState, type World } from '../world';
import { demoCheckIns } from './demo';

/** The longest name, email address or phone number in a check-in. */
export const MAX_CONTACT_LENGTH = 200;

export interface StoredCheckIn extends CheckInReportRow {
  /** The id of the venue. Its name may change later. */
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
 * Returns the data for the check-in page of a venue. Everybody who scans the venue’s QR code sees this page, so it gets no
 * invited people, notes or settings.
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
  const { name, number, checkIn = 0 } = data;
  refuseUnless(typeof name === 'string' && name.trim(), 'A check-in needs a name');
  const isVisitor = isMissingId(data.userAccountId);
  const userAccountId = isVisitor ? 0 : findOwnOrDependantId(calendar, userId, data.userAccountId);
  const event = todaysEvents(location).find(({ eventFixtureId: id }) => matchesId(data.eventFixtureId, id));
  refuseUnless(event || isMissingId(data.eventFixtureId), 'This event doesn’t take place here today');
  const { eventFixtureId = 0 } = event ?? {};
  const newCheckIn: StoredCheckIn = {
    userAccountId,
    name: stringOrEmpty(name, MAX_CONTACT_LENGTH).trim(),
    email: stringOrEmpty(data.email, MAX_CONTACT_LENGTH),
    number: stringOrEmpty(number, MAX_CONTACT_LENGTH),
    mobileNumber: stringOrEmpty(number, MAX_CONTACT_LENGTH),
    eventFixtureId,
    checkInTime: Date.now(),
    symptomFree: data.symptomFree === true,
    riskAware: data.riskAware === true,
    clubMarketing: data.clubMarketing === true,
    ehParticipation: data.ehParticipation === true,
    venueName: venue.venueName,
    addressId: venue.addressId,
    selfCheckIn: data.who === 'myself',
    managerCheckIn: false,
    checkInType: userId ? 'APP' : 'WEB',
    startedAt: checkIn,
  };
  // The person may send the form again, with corrections. Then the first check-in is replaced.
  const checkIns = checkInsOf(world)(calendar.club);
  const previousCheckIn = checkIns.find((known) => isSameCheckIn(known, newCheckIn, isVisitor));
  const wasAtEvent = previousCheckIn?.eventFixtureId === eventFixtureId;
  if (previousCheckIn) {
    Object.assign(previousCheckIn, { ...newCheckIn, checkInTime: previousCheckIn.checkInTime });
  } else {
    checkIns.push(newCheckIn);
  }
  if (event && !wasAtEvent) {
    pushAttendance(calendar, event);
  }
  return toReportRow(calendar, newCheckIn);
}

/**
 * Whether two check-ins come from the same form. This is so if the form was opened at the same time, and the name, phone
 * number or email address is the same.
 */
function isSameCheckIn(previous: StoredCheckIn, next: StoredCheckIn, isVisitor: boolean): boolean {
  const { startedAt = 0, userAccountId, name, number, email } = next;
  const isSameForm = startedAt > 0 && previous.startedAt === startedAt;
  if (!isSameForm || previous.userAccountId !== userAccountId) return false;
  if (previous.name === name) return true;

  // A parent may bring two children who aren’t members of this club. Both have the parent’s phone number, so only their
  // names tell them apart.
  const isChildFromElsewhere = !isVisitor && userAccountId === 0;
  if (isChildFromElsewhere) return false;

  const hasSameNumber = !!number && previous.number === number;
  const hasSameEmail = !!email && previous.email === email;
  return hasSameNumber || hasSameEmail;
}

/** Tells the managers of an event that somebody has checked in, as they may be marking who is present. */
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
  const userAccountId = isAcceptedMember ? checkIn.userAccountId : 0;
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
  const isToday = (event: StoredEvent) => {
    const start = eventStart(event);
    const beganEarlier = start < today.toMillis();
    if (beganEarlier) return !hasEnded(event, today.toMillis());
    return DateTime.fromMillis(start, { zone }).hasSame(today, 'day');
  };
  const isAtVenue = (event: StoredEvent) => event.locationAddress?.addressId === venue.addressId;
  const isPublished = (event: StoredEvent) => !isCancelled(event) && !event.publishOptions?.draftEvent;
  return [...calendar.events.values()]
    .filter((event) => isAtVenue(event) && isToday(event) && isPublished(event))
    .sort((one, other) => eventStart(one) - eventStart(other));
}

/**
 * Returns the requested id if it belongs to the person, or to a dependant of theirs in this club. Otherwise it returns 0,
 * which stands for a visitor.
 */
function findOwnOrDependantId(
  { world, club }: Calendar,
  userId: number,
  requestedId: UntrustedId | number,
): number {
  if (matchesId(requestedId, userId)) return userId;

  const dependants = world.members(club).filter(({ guardianIds }) => guardianIds.includes(userId));
  const requestedDependant = dependants.find((member) => matchesId(requestedId, member.userAccountId));
  return requestedDependant?.userAccountId ?? 0;
}
