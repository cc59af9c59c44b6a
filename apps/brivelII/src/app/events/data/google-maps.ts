import { loadExternalScript } from '@app/platform/data/external-script';
import { Environment } from '@common/environment';

/** Google's maps library, with the classes that the app uses. */
export type GoogleMaps = Record<string, new (...needs: unknown[]) => unknown>;

/** Loads Google's maps library when it is first needed. Fails without a key or a connection. */
export async function loadGoogleMaps(): Promise<GoogleMaps> {
  const browserWindow = globalThis as { google?: { maps?: GoogleMaps } };
  const isLoaded = !!browserWindow.google?.maps;
  if (!isLoaded) {
    const key = encodeURIComponent(Environment.googleMapsApiKey);
    await loadExternalScript(`${Environment.mapsLibrary}?key=${key}&libraries=places`);
  }
  const maps = browserWindow.google?.maps;
  if (!maps) throw new Error('Google maps SDK no available');
  return maps;
}
