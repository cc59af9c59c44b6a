/*
 * Builds a sample match for a club and recognises the venues that such a match can have. The texts
 * come from the given `translate`, and the venue and kit are chosen by the time zone. The zone
 * does nothing else: the start, meeting and match times are derived from `day`, in the zone which
 * that already has.
 */
import { Environment } from '@common/environment';
import type { EventFixture, EventVenue } from '@common/wire/events';
import type { DateTime } from 'luxon';

const { demoFixture: demoSettings } = Environment;
const demoVenues = [demoSettings.europeanVenue, demoSettings.pacificVenue, demoSettings.otherVenue];

/** Whether this is a venue of the sample match. */
export function isDemoVenue(
  venue: Pick<EventVenue, 'addressId' | 'addressBookId'> | null | undefined,
): boolean {
  // Both ids have to belong to the same sample venue. Without a venue, the address id is compared
  // with undefined.
  return demoVenues.some(
    (demoVenue) =>
      demoVenue.addressId === venue?.addressId && demoVenue.addressBookId === venue.addressBookId,
  );
}

/** A sample match on the given day, for a club in this time zone. */
export function demoFixture(
  day: DateTime,
  timezone: string,
  addressBookId: number,
  translate: (key: string) => string,
): Partial<EventFixture> {
  const opponent = translate('events.sample.opponent');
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
    notes: `<p>${translate('events.sample.notes')}</p>`,
    ...demoVenueAndKit(timezone, translate),
  };
}

function demoVenueAndKit(timezone: string, translate: (key: string) => string): Partial<EventFixture> {
  // Placed after the spread settings below, so the translated name wins over one that they may
  // contain.
  const venueName = translate('events.sample.venue');
  if (timezone.includes('Europe')) {
    return {
      locationAddress: { ...demoSettings.europeanVenue, venueName },
      meetLocation: translate('events.sample.meet'),
      kit: translate('events.sample.kits.europe'),
    };
  }
  // "Australia/Sydney" and "Pacific/Auckland" match here, while "America/New_York" goes on to the
  // last venue.
  if (/Pacific|Australia/.test(timezone)) {
    return {
      locationAddress: { ...demoSettings.pacificVenue, venueName },
      meetLocation: '',
      kit: translate('events.sample.kits.pacific'),
    };
  }
  return {
    locationAddress: { ...demoSettings.otherVenue, venueName },
    meetLocation: '',
    kit: translate('events.sample.kits.others'),
  };
}
