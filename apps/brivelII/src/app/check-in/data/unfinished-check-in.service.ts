import { Injectable } from '@angular/core';
import { isNewNavigation } from '@app/platform/data/new-navigation';
import { MINUTE_MS } from '@common/time';
import type { CheckInRecord, PersonValues } from './check-in-record';

const key = 'checkIn';
/** Of a club's own tablet the next person may hold it by then. */
const LASTS = 10 * MINUTE_MS;

/** How far somebody is. */
export interface UnfinishedCheckIn {
  record?: CheckInRecord;
  step: 1 | 2 | 3;
  /** As they stand in the form. */
  typed?: PersonValues;
  /** Of who is being added to a member's people, and of who was. */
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

/** Phones drop a page while somebody looks up a number: what was typed outlives that, and a reload, in the same tab. */
@Injectable({ providedIn: 'root' })
export class UnfinishedCheckInService {
  private left = isNewNavigation() ? undefined : read();

  /** `at` says where, and who is signed in. */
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
      // On a full device it lasts as long as the page.
    }
  }

  end(): void {
    sessionStorage.removeItem(key);
  }
}

function read(): Kept | undefined {
  return (JSON.parse(sessionStorage.getItem(key) ?? 'null') as Kept | null) ?? undefined;
}
