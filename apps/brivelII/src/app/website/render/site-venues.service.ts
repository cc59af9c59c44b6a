import { inject, Service } from '@angular/core';
import { EventFixtureUtilsService } from '@app/events/data/event-fixture-utils.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import type { EventVenue } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';
import { savedPageData, shownVenueIds } from '../data/home-page';
import { createLoadingError } from './loaded';

/** A venue with the address of its map. */
export type SiteVenue = EventVenue & { mapUrl: string };

@Service()
export class SiteVenuesService {
  private readonly events = inject(EventFixtureService);
  private readonly eventUtils = inject(EventFixtureUtilsService);

  /** The venues of a page, in the order that the webmaster has chosen. */
  async loadVenuesOfPage(page: SitePage, club: ClubRecord): Promise<SiteVenue[]> {
    const data = savedPageData(page);
    // Until somebody selects venues, the home page and the contact page show default ones, and other pages show none.
    const hasDefaultVenues = ['Contact', 'home'].includes(page.template) && !data.locations;
    const hasSelectedVenues = !!data.locations?.length;
    if (!hasDefaultVenues && !hasSelectedVenues) return [];

    const clubVenues = await this.events.getEventFixtureAddresses();
    if (!clubVenues) throw createLoadingError('The venues');

    const isSmallMap = true;
    return shownVenueIds(data, clubVenues).flatMap((id) => {
      const venue = clubVenues.find(({ addressId }) => addressId === id);
      return venue ? [{ ...venue, mapUrl: this.eventUtils.setUpTheMap(venue, isSmallMap, club) }] : [];
    });
  }
}

/** A link to the venue on Google Maps. */
export function directionsUrl({ venueName, address1, postCode, city }: EventVenue): string {
  const destination = [venueName, address1, postCode, city].map((part) => part ?? '').join(',');
  return `https://www.google.com/maps/place/?q=${encodeURIComponent(destination)}&views=traffic`;
}
