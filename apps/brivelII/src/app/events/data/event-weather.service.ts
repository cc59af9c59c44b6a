import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { ClubService } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { GeocodingService } from '@app/sign-up/data/geocoding.service';
import { HOUR_MS } from '@common/time';
import type { EventFixture, EventVenue } from '@common/wire/events';
import { firstValueFrom } from 'rxjs';
import { EventFixtureService } from './event-fixture.service';
import { EventRightsService } from './event-rights.service';
import { KnownEventsService } from './known-events.service';
import { type Coordinates, coordinatesOf } from './venue-address';

/** How far ahead there are forecasts. */
const FORECAST_RANGE_MS = 120 * HOUR_MS;
/** After this time, a forecast is loaded again. */
const FORECAST_VALID_MS = 2 * HOUR_MS;

/** One step of a forecast, as the server returns it. */
export interface Forecast {
  /** The time, in seconds. */
  dt: number;
  /** The temperature, in kelvin. */
  main: { temp: number };
  wind?: { speed: number };
  weather: { icon: string; description: string }[];
}

/** Loads the weather around the start of an event, if it is only a few days away. */
@Service()
export class EventWeatherService {
  private readonly geocoding = inject(GeocodingService);
  private readonly http = inject(HttpService);
  private readonly events = inject(EventFixtureService);
  private readonly knownEvents = inject(KnownEventsService);
  private readonly eventRights = inject(EventRightsService);
  private readonly clubs = inject(ClubService);
  private readonly isPuppet = inject(EventPublishService).showPuppet();

  /** Whether the event is soon enough for a forecast, and has a venue. */
  canHaveForecast({ matchTime, locationAddress }: EventFixture): boolean {
    if (this.isPuppet || !locationAddress || !(matchTime > 0)) return false;

    const timeUntilMatch = matchTime - Date.now();
    return timeUntilMatch >= 0 && timeUntilMatch < FORECAST_RANGE_MS;
  }

  /** The forecast for an event. Empty if there is none. */
  async loadWeather(event: EventFixture): Promise<Forecast[]> {
    const { weatherNearGame: storedForecast, locationAddress: venue } = event;
    if (!this.canHaveForecast(event) || !venue) return [];

    if (storedForecast && storedForecast.lastUpdated > Date.now() - FORECAST_VALID_MS) {
      return storedForecast.data as Forecast[];
    }
    try {
      const locatedVenue = venue.latitude ? venue : await this.findVenueCoordinates(event, venue);
      return locatedVenue ? await this.fetchForecast(event, locatedVenue) : [];
    } catch (error) {
      console.warn('There is no forecast', error);
      return [];
    }
  }

  private async fetchForecast(event: EventFixture, venue: EventVenue): Promise<Forecast[]> {
    const coordinates = { lat: String(Number(venue.latitude)), lon: String(Number(venue.longitude)) };
    const { list: forecasts } = await firstValueFrom(
      this.http.get<{ list?: Forecast[] }>('/brivel/weather/5dayFromGeo.jsp', coordinates),
    );
    if (!forecasts) return [];

    const data = forecastAroundMatch(forecasts, event.matchTime);
    const weatherNearGame = { data, lastUpdated: Date.now() };
    await this.knownEvents.storeOnDevice(event.eventFixtureId, { weatherNearGame });
    return data;
  }

  /** Finds the coordinates of a venue. A manager's app also saves them for everybody. */
  private async findVenueCoordinates(
    event: EventFixture,
    venue: EventVenue,
  ): Promise<EventVenue | undefined> {
    const address = geocodingAddress(venue);
    if (!address) return undefined;

    const place = await this.geocoding.findPlace({ address });
    const coordinates = place && coordinatesOf(place);
    if (!coordinates) return undefined;

    const locatedVenue = { ...venue, ...coordinates };
    await this.knownEvents.storeOnDevice(event.eventFixtureId, { locationAddress: locatedVenue });
    const isOwnVenue = venue.addressBookId === this.clubs.getCurrentClub().addressBookId;
    if (isOwnVenue && this.eventRights.canManage(event)) {
      await this.saveCoordinates(venue, coordinates);
    }
    return locatedVenue;
  }

  private async saveCoordinates({ addressId }: EventVenue, coordinates: Coordinates): Promise<void> {
    const clubVenues = await this.events.getEventFixtureAddresses();
    // If the club has deleted this venue, there is nothing to update.
    const clubVenue = clubVenues && clubVenues.find((venue) => venue.addressId === addressId);
    if (clubVenue) {
      await this.events.saveAddress(clubVenue, coordinates);
    }
  }
}

/** The part of a forecast from three hours before the start of a match to five hours after it. */
export function forecastAroundMatch(forecasts: readonly Forecast[], matchTime: number): Forecast[] {
  const start = matchTime - 3 * HOUR_MS;
  const end = matchTime + 5 * HOUR_MS;
  return forecasts.filter(({ dt: seconds }) => seconds * 1000 > start && seconds * 1000 < end);
}

function geocodingAddress(venue: EventVenue): string {
  const { venueName, address1, address2, city, state, postCode, country } = venue;
  if (!postCode?.trim()) return '';
  // In England, a post code is exact enough.
  if (country === 'England') return `${postCode},${country}`;

  const parts = [venueName, address1, address2, city, state, postCode, country];
  return parts.map((part) => part?.trim() ?? '').join(',');
}
