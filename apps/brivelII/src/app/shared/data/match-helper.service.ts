import { Injectable } from '@angular/core';

/** Compares ids of records, which may not have an id yet. */
@Injectable({ providedIn: 'root' })
export class MatchHelperService {
  /** Whether two ids are equal. -1 and 0 mean that there is no id, so they are never equal to anything. */
  matchNum(one: number | undefined, other: number | undefined): boolean {
    return one !== undefined && one !== -1 && one !== 0 && one === other;
  }

  matchAnyEqual(one: unknown, other: unknown): boolean {
    return one !== null && one !== undefined && one === other;
  }
}
