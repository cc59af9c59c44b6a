import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { ClubService } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { GeocodingService } from '@app/sign-up/data/geocoding.service';
import { HOUR_MS } from '@common/time';
import type { EventFixture, EventVenue } from '@common/wire/events';
import { firstValueFrom } from 'rxjs';
import { EventFixtureService } from './event-fixture.service';
import { EventRightsService } from './event-rights.service';
import { coordinatesOf } from './venue-address';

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
@Injectable({ providedIn: 'root' })
export class EventWeatherService {
  private readonly geocoding = inject(GeocodingService);
  private readonly http = inject(HttpService);
  private readonly events = inject(EventFixtureService);
  private readonly eventRights = inject(EventRightsService);
  private readonly clubs = inject(ClubService);
  private readonly isPuppet = inject(EventPublishService).showPuppet();

  /** Whether the event is soon enough for a forecast, and has a venue. */
  canHaveForecast({ matchTime, locationAddress }: EventFixture): boolean {
    const ahead = matchTime - Date.now();
    return !this.isPuppet && matchTime > 0 && ahead >= 0 && ahead < FORECAST_RANGE_MS && !!locationAddress;
  }

  /** The forecast for an event. Empty if there is none. */
  async loadWeather(event: EventFixture): Promise<Forecast[]> {
    const { weatherNearGame, locationAddress } = event;
    if (!this.canHaveForecast(event) || !locationAddress) return [];
    if (weatherNearGame && weatherNearGame.lastUpdated > Date.now() - FORECAST_VALID_MS) {
      return weatherNearGame.data as Forecast[];
    }
    try {
      const place = locationAddress.latitude
        ? locationAddress
        : await this.findVenueCoordinates(event, locationAddress);
      return place ? await this.fetchForecast(event, place) : [];
    } catch (error) {
      console.warn('There is no forecast', error);
      return [];
    }
  }

  private async fetchForecast(event: EventFixture, place: EventVenue): Promise<Forecast[]> {
    const where = { lat: String(Number(place.latitude)), lon: String(Number(place.longitude)) };
    const answer = await firstValueFrom(
      this.http.get<{ list?: Forecast[] }>('/brivel/weather/5dayFromGeo.jsp', where),
    );
    if (!answer.list) return [];

    const data = forecastAroundMatch(answer.list, event.matchTime);
    await this.events.storeOnDevice(event.eventFixtureId, {
      weatherNearGame: { data, lastUpdated: Date.now() },
    });
    return data;
  }

  /** Finds the coordinates of a venue. A manager's app also saves them for everybody. */
  private async findVenueCoordinates(
    event: EventFixture,
    venue: EventVenue,
  ): Promise<EventVenue | undefined> {
    const address = geocodingAddress(venue);
    if (!address) return undefined;

    const found = await this.geocoding.find({ address });
    const position = found && coordinatesOf(found);
    if (!position) return undefined;

    const place = { ...venue, ...position };
    await this.events.storeOnDevice(event.eventFixtureId, { locationAddress: place });
    const isOurs = venue.addressBookId === this.clubs.getCurrentClub().addressBookId;
    if (isOurs && this.eventRights.canManage(event)) {
      const kept = await this.events.getEventFixtureAddresses();
      // The club may have deleted the venue since.
      const known = kept && kept.find(({ addressId }) => addressId === venue.addressId);
      if (known) {
        await this.events.saveAddress(known, position);
      }
    }
    return place;
  }
}

/** The part of a forecast from three hours before the start of a match to five hours after it. */
export function forecastAroundMatch(list: readonly Forecast[], matchTime: number): Forecast[] {
  return list.filter(({ dt }) => dt * 1000 > matchTime - 3 * HOUR_MS && dt * 1000 < matchTime + 5 * HOUR_MS);
}

function geocodingAddress({
  venueName,
  address1,
  address2,
  city,
  state,
  postCode,
  country,
}: EventVenue): string {
  if (!postCode?.trim()) return '';
  if (country === 'England') return `${postCode},${country}`;
  return [venueName, address1, address2, city, state, postCode, country]
    .map((part) => part?.trim() ?? '')
    .join(',');
}
