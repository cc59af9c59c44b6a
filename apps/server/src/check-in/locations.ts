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

export interface KeptRow extends CheckInReportRow {
  /** The venue, which may get another name. */
  addressId?: number;
  /** When it began on the device of who checked in. */
  begun?: number;
}

/** By club: who was at its venues. */
export const checkInsOf = areaState((world) => {
  const clubs = new Map<string, KeptRow[]>();
  return (club: string): KeptRow[] => {
    const rows = clubs.get(club) ?? demoCheckIns(world, club);
    clubs.set(club, rows);
    return rows;
  };
});

/** What anybody may know who stands there: nothing of who is invited, of notes or of settings. */
export function locationData(world: World, kestroUrl: unknown): CheckInLocationData {
  const location = venueAt(world, kestroUrl);
  const record = location && world.clubs.get(location.calendar.club);
  refuseUnless(location && record, 'There is no such check-in location');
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
    eventFixtures: todaysEvents(location).map((event) => shownEvent(location.calendar, event)),
  };
}

export function shownEvent({ world, club }: Calendar, event: KeptEvent): VenueEvent {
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

/** A check-in as it was sent. */
export type SentCheckIn = Omit<CheckInData, 'userAccountId' | 'eventFixtureId'> & {
  userAccountId: UntrustedId | number;
  eventFixtureId: UntrustedId | number;
};

/** Who checks in at a venue: `userId` is 0 for a visitor, who speaks for nobody's account. */
export function checkInAt(world: World, data: SentCheckIn, userId: number): CheckInReportRow {
  const location = venueAt(world, data.kestroUrl);
  refuseUnless(location, 'There is no such check-in location');
  const { calendar, venue } = location;
  const { name, number, checkIn = 0 } = data;
  refuseUnless(typeof name === 'string' && name.trim(), 'A check-in needs a name');
  const userAccountId = isMissingId(data.userAccountId)
    ? 0
    : accountFor(calendar, userId, data.userAccountId);
  const event = todaysEvents(location).find((one) => matchesId(data.eventFixtureId, one.eventFixtureId));
  refuseUnless(event || isMissingId(data.eventFixtureId), 'This event isn’t here today');
  const { eventFixtureId = 0 } = event ?? {};
  const rows = checkInsOf(world)(calendar.club);
  const row: KeptRow = {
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
    begun: checkIn,
  };
  // Of two children whom one parent brings, both have the parent's number.
  const isVisitor = isMissingId(data.userAccountId);
  // A second try says what holds by now: the person may have mended it before. A father and his son may have the same name.
  const known = rows.find(
    (one) =>
      checkIn > 0 &&
      one.begun === checkIn &&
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
    tellOfArrival(calendar, event);
  }
  return shownRow(calendar, row);
}

/** Who marks at the gate who is there sees it. */
export function tellOfArrival({ world, club }: Calendar, event: KeptEvent): void {
  world.push('pushEventUpdate', club, { eventFixture: told(event) }, managersOf(world, club, event));
}

/** Whom the club doesn't have among its members, it reaches only as a visitor. */
export function shownRow(calendar: Calendar, kept: KeptRow): CheckInReportRow {
  const member = calendar.world.membership(calendar.club, kept.userAccountId);
  const userAccountId = member && !member.waiting ? kept.userAccountId : 0;
  const row = { ...kept, userAccountId, begun: undefined, addressId: undefined };
  const event = calendar.events.get(row.eventFixtureId);
  return event ? { ...row, eventFixture: shownEvent(calendar, event) } : row;
}

/** With what goes on since yesterday. The later ones last; what is cancelled or still a draft is nothing to come for. */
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

/** One's own, or that of whom one answers for in this club. Whoever else comes along is a visitor with a name. */
function accountFor({ world, club }: Calendar, userId: number, named: UntrustedId | number): number {
  if (matchesId(named, userId)) return userId;
  const child = world
    .members(club)
    .find((one) => matchesId(named, one.userAccountId) && one.guardianIds.includes(userId));
  return child?.userAccountId ?? 0;
}
