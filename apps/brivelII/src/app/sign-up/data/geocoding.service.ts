import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { Environment } from '@common/environment';
import { firstValueFrom } from 'rxjs';

interface Component {
  short_name: string;
  long_name: string;
  types: string[];
}

/** Names a place on the map. */
@Injectable({ providedIn: 'root' })
export class GeocodingService {
  private readonly http = inject(HttpService);

  /** Nothing when the place has no name, or the service no answer. */
  async addressAt({ latitude, longitude }: GeolocationCoordinates): Promise<Component[]> {
    const address = `${Environment.mapsHost}/maps/api/geocode/json`;
    const query = { key: Environment.googleMapsApiKey, latlng: `${latitude},${longitude}` };
    try {
      const { results } = await firstValueFrom(
        this.http.get<{ results?: { address_components: Component[] }[] }>(address, query),
      );
      return results?.[0]?.address_components ?? [];
    } catch {
      console.warn('The map service did not answer');
      return [];
    }
  }
}
