import { Injectable } from '@angular/core';
import { HOUR_MS } from '@common/time';

/** Where the device is. */
@Injectable({ providedIn: 'root' })
export class GeoLocationService {
  /** Fails when the person or the device doesn't say. The device asks for permission itself. */
  async getCurrentPosition(): Promise<GeolocationPosition> {
    let position: GeolocationPosition | undefined;
    try {
      position = await new Promise((found, failed) =>
        navigator.geolocation.getCurrentPosition(found, failed, {
          enableHighAccuracy: false,
          timeout: 5000,
          maximumAge: HOUR_MS,
        }),
      );
    } catch {
      throw new Error('coordinates error');
    }
    if (!position?.coords) throw new Error('coordinates timeout');
    return position;
  }
}
