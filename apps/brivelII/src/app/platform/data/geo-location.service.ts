import { Service } from '@angular/core';
import { HOUR_MS } from '@common/time';

@Service()
export class GeoLocationService {
  /** Returns the location. Throws an error if the person refuses or the device can't find it. */
  async getCurrentPosition(): Promise<GeolocationPosition> {
    const options = { enableHighAccuracy: false, timeout: 5000, maximumAge: HOUR_MS };
    let position: GeolocationPosition | undefined;
    try {
      position = await new Promise((resolve, reject) => {
        navigator.geolocation.getCurrentPosition(resolve, reject, options);
      });
    } catch {
      throw new Error('coordinates error');
    }
    if (!position?.coords) throw new Error('coordinates timeout');

    return position;
  }
}
