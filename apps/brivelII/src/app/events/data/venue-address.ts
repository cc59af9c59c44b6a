import type { Place } from '@app/sign-up/data/geocoding.service';
import type { EventVenue } from '@common/wire/events';

const componentTypeByField = {
  address1: 'route',
  address2: 'locality',
  city: 'postal_town',
  state: 'administrative_area_level_2',
  country: 'country',
  postCode: 'postal_code',
} as const;

export type Coordinates = Required<Pick<EventVenue, 'latitude' | 'longitude'>>;

/** The fields of a venue's address, from a place on the map. */
export function addressFromPlace({ address_components: components }: Place): Partial<EventVenue> {
  const named = (kind: string) =>
    components.find(({ types }) => types.some((type) => type.includes(kind)))?.long_name ?? '';
  return Object.fromEntries(
    Object.entries(componentTypeByField).map(([field, kind]) => [field, named(kind)]),
  );
}

export function coordinatesOf({ geometry }: Place): Coordinates | undefined {
  return geometry && { latitude: geometry.location.lat, longitude: geometry.location.lng };
}

/**
 * The text with which to search for a venue on the map. In England the post code is enough. Elsewhere it is the whole
 * address, if the form is valid. Undefined if too much is missing.
 */
export function venueSearchText(venue: EventVenue, isValid: boolean): string | undefined {
  const { venueName, address1, address2, city, state, postCode = '', country } = venue;
  const code = postCode.trim();
  if (!code || (country !== 'England' && !isValid)) return undefined;
  if (country === 'England') return `${code},${country}`;
  return [venueName.trim(), address1, address2, city, state, code, country].join(',');
}
