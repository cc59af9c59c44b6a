import { Injectable } from '@angular/core';
import { isNewNavigation } from '@app/platform/data/new-navigation';
import { MINUTE_MS } from '@common/time';
import type { CheckInRecord, PersonValues } from './check-in-record';

const key = 'checkIn';
/** How long an unfinished check-in is kept. After that, somebody else may use the club's tablet. */
const LASTS = 10 * MINUTE_MS;

/** The state of an unfinished check-in. */
export interface UnfinishedCheckIn {
  record?: CheckInRecord;
  step: 1 | 2 | 3;
  /** What the person has typed into the form. */
  typed?: PersonValues;
  /** The details of somebody whom the member is adding, and of somebody whom they have added. */
  adding?: PersonValues;
  added?: PersonValues;
  selectedTarget?: number;
  eventFixtureId?: number;
  noEventListed: boolean;
}

interface Kept extends UnfinishedCheckIn {
  at: string;
  time: number;
}

/**
 * Keeps an unfinished check-in when the page is loaded again in the same tab. Phones do this after people have looked
 * up a number in another app.
 */
@Injectable({ providedIn: 'root' })
export class UnfinishedCheckInService {
  private left = isNewNavigation() ? undefined : read();

  /**
   * Returns the unfinished check-in once. `at` contains the venue and the signed-in person, who have to be the same.
   */
  take(at: string): UnfinishedCheckIn | undefined {
    const { left } = this;
    this.left = undefined;
    return left?.at === at && Date.now() - left.time < LASTS ? left : undefined;
  }

  keep(at: string, unfinished: UnfinishedCheckIn): void {
    try {
      const kept: Kept = { ...unfinished, at, time: Date.now() };
      if (unfinished.record) {
        sessionStorage.setItem(key, JSON.stringify(kept));
      } else {
        this.end();
      }
    } catch {
      // If the device is full, the check-in is kept only until the page is closed.
    }
  }

  end(): void {
    sessionStorage.removeItem(key);
  }
}

function read(): Kept | undefined {
  return (JSON.parse(sessionStorage.getItem(key) ?? 'null') as Kept | null) ?? undefined;
}
