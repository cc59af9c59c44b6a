import { isCancelled, startOf } from '@common/events';
import { labelsById } from '@common/members';
import type { CheckInData, CheckInLocationData, CheckInReportRow, VenueEvent } from '@common/wire/check-in';
import type { EventFixture, EventVenue } from '@common/wire/events';
import { DateTime } from 'luxon';
import { labelsOf } from '../contacts/records';
import { type Calendar, calendarOf } from '../events/state';
import { insist } from '../handlers';
import { areaState, type World } from '../world';
import { demoCheckIns } from './demo';

interface KeptRow extends CheckInReportRow {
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

interface Location {
  venue: EventVenue;
  calendar: Calendar;
}

/** The venue behind a printed code, whichever club's it is. */
function locationAt(world: World, kestroUrl: unknown): Location | undefined {
  const code = typeof kestroUrl === 'string' ? kestroUrl.toLowerCase() : '';
  for (const club of code ? world.clubs.keys() : []) {
    const calendar = calendarOf(world, club);
    const venue = [...calendar.venues.values()].find(
      (one) => one.kestroUrl?.toLowerCase() === code && !((one.deleted ?? -1) > -1),
    );
    if (venue) return { venue, calendar };
  }
  return undefined;
}

/** What anybody may know who stands there: nothing of who is invited, of notes or of settings. */
export function locationData(world: World, kestroUrl: unknown): CheckInLocationData {
  const location = locationAt(world, kestroUrl);
  const record = location && world.clubs.get(location.calendar.club);
  insist(location && record, 'There is no such check-in location');
  const { club, title, branding, bannerImage, groupIcon, sportCodeId, clientSettings } = record;
  const { hideEhParticipation } = clientSettings ?? {};
  return {
    address: location.venue,
    club: {
      ...{ club, title, branding, bannerImage, groupIcon, sportCodeId },
      clientSettings: { hideEhParticipation },
    },
    eventFixtures: todaysEvents(location).map((event) => shownEvent(location.calendar, event)),
  };
}

export function shownEvent({ world, club }: Calendar, event: EventFixture): VenueEvent {
  const labels = labelsById(labelsOf(world, club));
  const { eventFixtureId, eventType, title, homeFixture, startDate, matchTime, endDate = -1 } = event;
  return {
    ...{ eventFixtureId, eventType, title, homeFixture, startDate, matchTime, endDate, endTime: endDate },
    matchLocation: event.matchLocation,
    locationAddress: event.locationAddress,
    deletedDate: event.deletedDate,
    contactLabels: event.contactLabelIds.flatMap((id) => labels.get(id) ?? []),
  };
}

export const text = (value: unknown) => (typeof value === 'string' ? value.slice(0, 200) : '');

/** Who checks in at a venue: `userId` is 0 for a visitor, who speaks for nobody's account. */
export function checkInAt(world: World, data: CheckInData, userId: number): CheckInReportRow {
  const location = locationAt(world, data.kestroUrl);
  insist(location, 'There is no such check-in location');
  const { calendar, venue } = location;
  const { name, number, userAccountId = 0, eventFixtureId = 0, checkIn = 0 } = data;
  insist(typeof name === 'string' && name.trim(), 'A check-in needs a name');
  insist(!userAccountId || speaksFor(world, userId, userAccountId), 'You can only check in your family');
  const event = todaysEvents(location).find((one) => one.eventFixtureId === eventFixtureId);
  insist(event || !eventFixtureId, 'This event is not here today');
  const rows = checkInsOf(world)(calendar.club);
  const known = rows.find((row) => row.name === name.trim() && checkIn > 0 && row.begun === checkIn);
  if (known) return shownRow(calendar, known);
  const row: KeptRow = {
    userAccountId,
    name: text(name).trim(),
    email: text(data.email),
    ...{ number: text(number), mobileNumber: text(number), eventFixtureId },
    checkInTime: Date.now(),
    symptomFree: data.symptomFree === true,
    riskAware: data.riskAware === true,
    clubMarketing: data.clubMarketing === true,
    ehParticipation: data.ehParticipation === true,
    venueName: venue.venueName,
    selfCheckIn: data.who === 'myself',
    managerCheckIn: false,
    checkInType: userId ? 'APP' : 'WEB',
    begun: checkIn,
  };
  rows.push(row);
  return shownRow(calendar, row);
}

export function shownRow(calendar: Calendar, kept: KeptRow): CheckInReportRow {
  const row = { ...kept, begun: undefined };
  const event = calendar.events.get(row.eventFixtureId);
  return event ? { ...row, eventFixture: shownEvent(calendar, event) } : row;
}

/** The later ones last; what is cancelled or still a draft is nothing to come for. */
function todaysEvents({ venue, calendar }: Location): EventFixture[] {
  const zone = calendar.world.clubs.get(calendar.club)?.timezone;
  const today = DateTime.now().setZone(zone);
  return [...calendar.events.values()]
    .filter(
      (event) =>
        event.locationAddress?.addressId === venue.addressId &&
        DateTime.fromMillis(startOf(event), { zone }).hasSame(today, 'day') &&
        !isCancelled(event) &&
        !event.publishOptions?.draftEvent,
    )
    .sort((one, other) => startOf(one) - startOf(other));
}

/** It is the person, or their child in one of the clubs. */
function speaksFor(world: World, userId: number, other: number): boolean {
  if (!userId) return false;
  return (
    userId === other ||
    [...world.clubs.keys()].some((club) => world.membership(club, other)?.guardianIds.includes(userId))
  );
}
