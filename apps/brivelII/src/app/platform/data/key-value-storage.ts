import { Injectable } from '@angular/core';

const prefix = 'brivel.';

/** Small texts that the device keeps, each under a key. What a club or a person owns belongs in the store. */
@Injectable({ providedIn: 'root' })
export class KeyValueStorage {
  async get(key: string): Promise<string | undefined> {
    return localStorage.getItem(prefix + key) ?? undefined;
  }

  /** Fails when the device has no room or keeps nothing. */
  async set(key: string, value: string): Promise<void> {
    localStorage.setItem(prefix + key, value);
  }

  async remove(...keys: string[]): Promise<void> {
    for (const key of keys) localStorage.removeItem(prefix + key);
  }
}
