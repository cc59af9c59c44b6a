import { Environment } from '@common/environment';
import type { EventFixture, EventVenue } from '@common/wire/events';
import type { DateTime } from 'luxon';

const { demoFixture: settings } = Environment;
const venues = [settings.europeanVenue, settings.pacificVenue, settings.otherVenue];

/** Whether this is a venue of the sample match. */
export function isDemoVenue(
  venue: Pick<EventVenue, 'addressId' | 'addressBookId'> | null | undefined,
): boolean {
  return venues.some(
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
    imageUrl: settings.imageUrl,
    startDate: day.toMillis(),
    matchTime: day.set({ hour: 15 }).toMillis(),
    meetTime: day.set({ hour: 14 }).toMillis(),
    addressBookId,
    publishOptions: { teamsheetVisible: true },
    notes: `<p>${text('events.sample.notes')}</p>`,
    ...placeAndKit(timezone, text),
  };
}

function placeAndKit(timezone: string, text: (key: string) => string): Partial<EventFixture> {
  const venueName = text('events.sample.venue');
  if (timezone.includes('Europe')) {
    return {
      locationAddress: { ...settings.europeanVenue, venueName },
      meetLocation: text('events.sample.meet'),
      kit: text('events.sample.kits.europe'),
    };
  }
  if (/Pacific|Australia/.test(timezone)) {
    return {
      locationAddress: { ...settings.pacificVenue, venueName },
      meetLocation: '',
      kit: text('events.sample.kits.pacific'),
    };
  }
  return {
    locationAddress: { ...settings.otherVenue, venueName },
    meetLocation: '',
    kit: text('events.sample.kits.others'),
  };
}
