import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { Environment } from '@common/environment';
import { firstValueFrom } from 'rxjs';

interface Component {
  short_name: string;
  long_name: string;
  types: string[];
}

/** A place as the map service knows it. */
export interface Place {
  address_components: Component[];
  geometry?: { location: { lat: number; lng: number } };
}

/** Names and finds places on the map. */
@Injectable({ providedIn: 'root' })
export class GeocodingService {
  private readonly http = inject(HttpService);

  /** Nothing when the place has no name, or the service no answer. */
  async addressAt({ latitude, longitude }: GeolocationCoordinates): Promise<Component[]> {
    return (await this.find({ latlng: `${latitude},${longitude}` }))?.address_components ?? [];
  }

  /** The first place that fits an address, or lies at "51.5,-0.1"; undefined when there is none, or no answer. */
  async find(what: { address: string } | { latlng: string }): Promise<Place | undefined> {
    const address = `${Environment.mapsHost}/maps/api/geocode/json`;
    const query = { key: Environment.googleMapsApiKey, ...what };
    try {
      const { results } = await firstValueFrom(this.http.get<{ results?: Place[] }>(address, query));
      return results?.[0];
    } catch {
      console.warn('The map service did not answer');
      return undefined;
    }
  }
}
