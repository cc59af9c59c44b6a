import { Environment } from '@common/environment';
import type { EventFixture, EventVenue } from '@common/wire/events';
import type { DateTime } from 'luxon';

const { demoFixture: demoSettings } = Environment;
const demoVenues = [demoSettings.europeanVenue, demoSettings.pacificVenue, demoSettings.otherVenue];

/** Whether this is a venue of the sample match. */
export function isDemoVenue(
  venue: Pick<EventVenue, 'addressId' | 'addressBookId'> | null | undefined,
): boolean {
  return demoVenues.some(
    ({ addressId, addressBookId }) => addressId === venue?.addressId && addressBookId === venue.addressBookId,
  );
}

/** A sample match on the given day, for a club in this time zone. `text` translates its words. */
export function demoFixture(
  day: DateTime,
  timezone: string,
  addressBookId: number,
  text: (key: string) => string,
): Partial<EventFixture> {
  const opponent = text('events.sample.opponent');
  return {
    eventType: 'Fixture',
    opponent,
    title: `vs ${opponent}`,
    homeFixture: 'Home',
    notificationText: '',
    competitionId: -1,
    firstPrompt: null,
    finalPrompt: null,
    imageUrl: demoSettings.imageUrl,
    startDate: day.toMillis(),
    matchTime: day.set({ hour: 15 }).toMillis(),
    meetTime: day.set({ hour: 14 }).toMillis(),
    addressBookId,
    publishOptions: { teamsheetVisible: true },
    notes: `<p>${text('events.sample.notes')}</p>`,
    ...demoVenueAndKit(timezone, text),
  };
}

function demoVenueAndKit(timezone: string, text: (key: string) => string): Partial<EventFixture> {
  const venueName = text('events.sample.venue');
  if (timezone.includes('Europe')) {
    return {
      locationAddress: { ...demoSettings.europeanVenue, venueName },
      meetLocation: text('events.sample.meet'),
      kit: text('events.sample.kits.europe'),
    };
  }
  if (/Pacific|Australia/.test(timezone)) {
    return {
      locationAddress: { ...demoSettings.pacificVenue, venueName },
      meetLocation: '',
      kit: text('events.sample.kits.pacific'),
    };
  }
  return {
    locationAddress: { ...demoSettings.otherVenue, venueName },
    meetLocation: '',
    kit: text('events.sample.kits.others'),
  };
}
