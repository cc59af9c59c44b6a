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

/** The fields of a venue's address, from a place on the map. They replace the whole earlier address. */
export function addressFromPlace({ address_components: components }: Place): Partial<EventVenue> {
  const componentName = (componentType: string) => {
    const component = components.find(({ types }) => types.some((type) => type.includes(componentType)));
    return component?.long_name ?? '';
  };
  const fields = Object.entries(componentTypeByField).map(([field, componentType]) => [
    field,
    componentName(componentType),
  ]);
  return { ...Object.fromEntries(fields), address3: '' };
}

export function coordinatesOf({ geometry }: Place): Coordinates | undefined {
  return geometry && { latitude: geometry.location.lat, longitude: geometry.location.lng };
}

/**
 * The text with which to search for a venue on the map. In England the post code is enough. Elsewhere it is the whole
 * address, if the form is valid. Undefined if too much is missing.
 */
export function venueSearchText(venue: EventVenue, isFormValid: boolean): string | undefined {
  const { venueName, address1, address2, city, state, country } = venue;
  const postCode = venue.postCode?.trim();
  if (!postCode) return undefined;
  if (country === 'England') return `${postCode},${country}`;
  if (!isFormValid) return undefined;
  return [venueName.trim(), address1, address2, city, state, postCode, country].join(',');
}
