import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { Environment } from '@common/environment';
import { firstValueFrom } from 'rxjs';

interface AddressPart {
  short_name: string;
  long_name: string;
  types: string[];
}

/** A place as the map service returns it. */
export interface Place {
  address_components: AddressPart[];
  geometry?: { location: { lat: number; lng: number } };
}

/** Finds the address of a position, or the position of an address. */
@Service()
export class GeocodingService {
  private readonly http = inject(HttpService);

  /** The parts of the address at this position. The list is empty if there is no address, or if the request fails. */
  async addressPartsAt({ latitude, longitude }: GeolocationCoordinates): Promise<AddressPart[]> {
    const place = await this.findPlace({ latlng: `${latitude},${longitude}` });
    return place?.address_components ?? [];
  }

  /**
   * Finds the first place for an address, or for a position such as "51.5,-0.1". Returns undefined if there is none, or
   * if the request fails.
   */
  async findPlace(addressOrPosition: { address: string } | { latlng: string }): Promise<Place | undefined> {
    const url = `${Environment.mapsHost}/maps/api/geocode/json`;
    const query = { key: Environment.googleMapsApiKey, ...addressOrPosition };
    try {
      const { results } = await firstValueFrom(this.http.get<{ results?: Place[] }>(url, query));
      return results?.[0];
    } catch {
      console.warn('The map service did not answer');
      return undefined;
    }
  }
}
