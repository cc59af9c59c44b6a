import { Service } from '@angular/core';
import { isNewNavigation } from '@app/platform/data/new-navigation';
import { MINUTE_MS } from '@common/time';
import type { CheckInRecord, PersonValues } from './check-in-record';

const STORAGE_KEY = 'checkIn';
/** How long an unfinished check-in is kept. After that, somebody else may use the club's tablet. */
const LIFETIME_MS = 10 * MINUTE_MS;

/** The state of an unfinished check-in. */
export interface UnfinishedCheckIn {
  record?: CheckInRecord;
  step: 1 | 2 | 3;
  /** What the person has typed into the form. */
  typed?: PersonValues;
  /** What was typed about somebody whom the member is adding (`adding`) or has already added (`added`). */
  adding?: PersonValues;
  added?: PersonValues;
  selectedTarget?: number;
  eventFixtureId?: number;
  noEventListed: boolean;
}

interface StoredCheckIn extends UnfinishedCheckIn {
  /** The venue and the person to whom the check-in belongs. */
  at: string;
  time: number;
}

/**
 * Keeps an unfinished check-in when the page is loaded again in the same tab. Phones do this after people have looked
 * up a number in another app.
 */
@Service()
export class UnfinishedCheckInService {
  private checkInBeforeReload = isNewNavigation() ? undefined : readStoredCheckIn();

  /**
   * Returns the unfinished check-in, but only at the first call. `sessionKey` identifies the venue and the signed-in
   * person. If one of them has changed, returns undefined.
   */
  takeCheckIn(sessionKey: string): UnfinishedCheckIn | undefined {
    const storedCheckIn = this.checkInBeforeReload;
    this.checkInBeforeReload = undefined;
    if (storedCheckIn?.at !== sessionKey) return undefined;

    const age = Date.now() - storedCheckIn.time;
    return age < LIFETIME_MS ? storedCheckIn : undefined;
  }

  storeCheckIn(sessionKey: string, checkIn: UnfinishedCheckIn): void {
    if (!checkIn.record) {
      this.deleteCheckIn();
      return;
    }

    const storedCheckIn: StoredCheckIn = { ...checkIn, at: sessionKey, time: Date.now() };
    try {
      sessionStorage.setItem(STORAGE_KEY, JSON.stringify(storedCheckIn));
    } catch {
      // The browser's storage is full or blocked. If the page is loaded again, the person has to begin again.
    }
  }

  deleteCheckIn(): void {
    sessionStorage.removeItem(STORAGE_KEY);
  }
}

function readStoredCheckIn(): StoredCheckIn | undefined {
  const storedText = sessionStorage.getItem(STORAGE_KEY) ?? 'null';
  return (JSON.parse(storedText) as StoredCheckIn | null) ?? undefined;
}
