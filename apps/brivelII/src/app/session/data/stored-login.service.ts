import { inject, Injectable } from '@angular/core';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import type { LoginDetails } from '@common/wire/session';
import { BehaviorSubject, filter, type Observable } from 'rxjs';

const nobody: LoginDetails = { userAccountId: 0, userHash: '', lastClubCode: '', noPushTokens: true };
const keys = ['userAccountId', 'userHash', 'lastClubCode', 'noPushTokens'] as const;

/** The login details that the device keeps of who chose to be remembered. What can't be kept is only logged. */
@Injectable({ providedIn: 'root' })
export class StoredLoginService {
  private readonly storage = inject(KeyValueStorage);
  private readonly known = new BehaviorSubject<LoginDetails | null | undefined>(undefined);

  /** Waits until the device was asked; null when it keeps none. */
  readonly details: Observable<LoginDetails | null> = this.known.pipe(
    filter((details) => details !== undefined),
  );

  /** What is known by now. */
  get current(): LoginDetails | undefined {
    return this.known.value ?? undefined;
  }

  async load(): Promise<LoginDetails | undefined> {
    if (!this.known.value) {
      const details = await this.read();
      // Somebody may have signed in while the device was looking.
      if (!this.known.value) this.known.next(details.userAccountId && details.userHash ? details : null);
    }
    return this.current;
  }

  async set(details: LoginDetails): Promise<void> {
    this.known.next({ ...nobody, ...details });
    await attempt(Promise.all(keys.map((key) => this.storage.set(key, String(details[key])))));
  }

  async setLastClub(lastClubCode: string): Promise<void> {
    if (!this.current || this.current.lastClubCode === lastClubCode) return;
    this.known.next({ ...this.current, lastClubCode });
    await attempt(this.storage.set('lastClubCode', lastClubCode));
  }

  async empty(): Promise<void> {
    this.known.next(null);
    await attempt(this.storage.remove(...keys));
  }

  private async read(): Promise<LoginDetails> {
    const read = await attempt(Promise.all(keys.map((key) => this.storage.get(key))));
    const [userAccountId, userHash = '', lastClubCode = '', noPushTokens] = read ?? [];
    return {
      userAccountId: Number(userAccountId) || 0,
      userHash,
      lastClubCode,
      noPushTokens: noPushTokens === 'true',
    };
  }
}

async function attempt<T>(work: Promise<T>): Promise<T | undefined> {
  try {
    return await work;
  } catch (error) {
    console.warn('The login details could not be kept or read', error);
    return undefined;
  }
}
