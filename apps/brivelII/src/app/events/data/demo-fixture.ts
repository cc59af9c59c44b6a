import { Environment } from '@common/environment';
import type { EventFixture, EventVenue } from '@common/wire/events';
import type { DateTime } from 'luxon';

const { demoFixture: settings } = Environment;
const venues = [settings.europeanVenue, settings.pacificVenue, settings.otherVenue];

/** Whether an event takes place where the sample match does. */
export function isDemoVenue(
  venue: Pick<EventVenue, 'addressId' | 'addressBookId'> | null | undefined,
): boolean {
  return venues.some(
    ({ addressId, addressBookId }) => addressId === venue?.addressId && addressBookId === venue.addressBookId,
  );
}

/** A sample match on that day, for clubs of that time zone. */
export function demoFixture(day: DateTime, timezone: string, addressBookId: number): Partial<EventFixture> {
  return {
    eventType: 'Fixture',
    opponent: 'Opposition Team',
    title: 'vs Opposition Team',
    homeFixture: 'Home',
    notificationText: '',
    competitionId: -1,
    firstPrompt: null,
    finalPrompt: null,
    imageUrl: settings.imageUrl,
    startDate: day.toMillis(),
    matchTime: day.set({ hour: 15 }).toMillis(),
    meetTime: day.set({ hour: 14 }).toMillis(),
    addressBookId,
    publishOptions: { teamsheetVisible: true },
    notes:
      '<p>Here you can include any other information such as equipment reminders, match tea information or some insipirational pre-match words!</p>',
    ...placeAndKit(timezone),
  };
}

function placeAndKit(timezone: string): Partial<EventFixture> {
  if (timezone.includes('Europe')) {
    return {
      locationAddress: settings.europeanVenue,
      meetLocation: settings.europeanMeetLocation,
      kit: 'Home Kit - Blue Top, Navy Shorts, Blue Socks',
    };
  }
  if (/Pacific|Australia/.test(timezone)) {
    return { locationAddress: settings.pacificVenue, meetLocation: '', kit: 'Whites' };
  }
  return {
    locationAddress: settings.otherVenue,
    meetLocation: '',
    kit: 'Home Kit- White tops, navy socks, navy cap',
  };
}
