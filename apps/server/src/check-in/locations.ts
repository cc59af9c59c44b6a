import { eventStart, hasEnded, isCancelled } from '@common/events';
import { labelsById } from '@common/members';
import type { CheckInData, CheckInLocationData, CheckInReportRow, VenueEvent } from '@common/wire/check-in';
import type { EventVenue } from '@common/wire/events';
import { DateTime } from 'luxon';
import { labelsOf } from '../contacts/records';
import { type Calendar, type KeptEvent, managersOf, told, venueAt } from '../events/state';
import { refuseUnless, type UntrustedId } from '../handlers';
import { isMissingId, matchesId } from '../record-access';
import { stringOrEmpty } from '../values';
import { areaState, type World } from '../world';
import { demoCheckIns } from './demo';

export interface StoredCheckIn extends CheckInReportRow {
  /** The id of the venue. Its name may change later. */
  addressId?: number;
  /** When the person began to check in, by the clock of their device. */
  startedAt?: number;
}

/** The check-ins at the venues of each club. */
export const checkInsOf = areaState((world) => {
  const clubs = new Map<string, StoredCheckIn[]>();
  return (club: string): StoredCheckIn[] => {
    const rows = clubs.get(club) ?? demoCheckIns(world, club);
    clubs.set(club, rows);
    return rows;
  };
});

/** What everybody may see who scans the code of a venue. It contains no invited people, notes or settings. */
export function locationData(world: World, kestroUrl: unknown): CheckInLocationData {
  const location = venueAt(world, kestroUrl);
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

export function venueEvent({ world, club }: Calendar, event: KeptEvent): VenueEvent {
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

/** Checks somebody in at a venue. `userId` is 0 for visitors without an account, who can’t check in as a member. */
export function checkInAtVenue(world: World, data: SentCheckIn, userId: number): CheckInReportRow {
  const location = venueAt(world, data.kestroUrl);
  refuseUnless(location, 'We can’t find this check-in location');
  const { calendar, venue } = location;
  const { name, number, checkIn = 0 } = data;
  refuseUnless(typeof name === 'string' && name.trim(), 'A check-in needs a name');
  const userAccountId = isMissingId(data.userAccountId)
    ? 0
    : ownOrDependantId(calendar, userId, data.userAccountId);
  const event = todaysEvents(location).find((one) => matchesId(data.eventFixtureId, one.eventFixtureId));
  refuseUnless(event || isMissingId(data.eventFixtureId), 'This event doesn’t take place here today');
  const { eventFixtureId = 0 } = event ?? {};
  const rows = checkInsOf(world)(calendar.club);
  const row: StoredCheckIn = {
    userAccountId,
    name: stringOrEmpty(name, 200).trim(),
    email: stringOrEmpty(data.email, 200),
    number: stringOrEmpty(number, 200),
    mobileNumber: stringOrEmpty(number, 200),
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
  // A parent may bring two children who aren’t members of this club. Both have the parent’s phone number, so only their
  // names tell them apart.
  const isVisitor = isMissingId(data.userAccountId);
  // The person may send the form again with corrections. The time at which they began identifies the first attempt,
  // together with the name, phone number or email address. A father and son may have the same name.
  const known = rows.find(
    (one) =>
      checkIn > 0 &&
      one.startedAt === checkIn &&
      one.userAccountId === userAccountId &&
      (one.name === row.name ||
        ((isVisitor || userAccountId > 0) &&
          ((!!row.number && one.number === row.number) || (!!row.email && one.email === row.email)))),
  );
  const wasThere = !!known && known.eventFixtureId === eventFixtureId;
  if (known) {
    Object.assign(known, { ...row, checkInTime: known.checkInTime });
  } else {
    rows.push(row);
  }
  if (event && !wasThere) {
    pushAttendance(calendar, event);
  }
  return toReportRow(calendar, row);
}

/** Updates the list of managers who are marking who is present. */
export function pushAttendance({ world, club }: Calendar, event: KeptEvent): void {
  world.push('pushEventUpdate', club, { eventFixture: told(event) }, managersOf(world, club, event));
}

/** Prepares a check-in for sending. People who aren’t accepted members appear as visitors. */
export function toReportRow(calendar: Calendar, kept: StoredCheckIn): CheckInReportRow {
  const member = calendar.world.membership(calendar.club, kept.userAccountId);
  const userAccountId = member && !member.waiting ? kept.userAccountId : 0;
  const row = { ...kept, userAccountId, startedAt: undefined, addressId: undefined };
  const event = calendar.events.get(row.eventFixtureId);
  return event ? { ...row, eventFixture: venueEvent(calendar, event) } : row;
}

/**
 * Today’s events at a venue, and those that began earlier and are still going on. Cancelled events and drafts are left
 * out.
 */
function todaysEvents({ venue, calendar }: { venue: EventVenue; calendar: Calendar }): KeptEvent[] {
  const zone = calendar.world.clubs.get(calendar.club)?.timezone;
  const today = DateTime.now().setZone(zone).startOf('day');
  const isToday = (event: KeptEvent) =>
    eventStart(event) < +today
      ? !hasEnded(event, +today)
      : DateTime.fromMillis(eventStart(event), { zone }).hasSame(today, 'day');
  return [...calendar.events.values()]
    .filter(
      (event) =>
        event.locationAddress?.addressId === venue.addressId &&
        isToday(event) &&
        !isCancelled(event) &&
        !event.publishOptions?.draftEvent,
    )
    .sort((one, other) => eventStart(one) - eventStart(other));
}

/**
 * Returns the account for a check-in: the person’s own, or that of a dependant in this club. Everybody else is a
 * visitor, and gets 0.
 */
function ownOrDependantId({ world, club }: Calendar, userId: number, named: UntrustedId | number): number {
  if (matchesId(named, userId)) return userId;
  const child = world
    .members(club)
    .find((one) => matchesId(named, one.userAccountId) && one.guardianIds.includes(userId));
  return child?.userAccountId ?? 0;
}
