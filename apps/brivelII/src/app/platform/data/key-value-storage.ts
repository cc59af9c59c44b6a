import { inject, Service } from '@angular/core';
import { filter, fromEvent, map, type Observable } from 'rxjs';
import { PlatformService } from './platform.service';

/** In a browser, all keys begin with this prefix. */
const KEY_PREFIX = 'brivel.';

/** Stores short texts on the device. Data of a club or a person belongs in the database instead. */
@Service()
export class KeyValueStorage {
  private readonly isNative = inject(PlatformService).isNative;

  async get(key: string): Promise<string | undefined> {
    if (this.isNative) {
      const { Preferences } = await import('@capacitor/preferences');
      const { value } = await Preferences.get({ key });
      return value ?? undefined;
    }
    return localStorage.getItem(KEY_PREFIX + key) ?? undefined;
  }

  /** Throws an error if the device is full or the browser blocks storage. */
  async set(key: string, value: string): Promise<void> {
    if (this.isNative) {
      const { Preferences } = await import('@capacitor/preferences');
      await Preferences.set({ key, value });
    } else {
      localStorage.setItem(KEY_PREFIX + key, value);
    }
  }

  /** Emits when another window of the app changes a value. It emits undefined if the value was removed. */
  changesInOtherWindows(key: string): Observable<string | undefined> {
    return fromEvent<StorageEvent>(window, 'storage').pipe(
      filter((event) => event.key === KEY_PREFIX + key),
      map(({ newValue }) => newValue ?? undefined),
    );
  }

  async remove(...keys: string[]): Promise<void> {
    for (const key of keys) {
      if (this.isNative) {
        const { Preferences } = await import('@capacitor/preferences');
        await Preferences.remove({ key });
      } else {
        localStorage.removeItem(KEY_PREFIX + key);
      }
    }
  }
}
