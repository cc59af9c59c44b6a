import { Injectable } from '@angular/core';

/** Compares ids of records that the server may not have numbered yet. */
@Injectable({ providedIn: 'root' })
export class MatchHelperService {
  /** -1 and 0 stand for no id, so they match nothing. */
  matchNum(one: number | undefined, other: number | undefined): boolean {
    return one !== undefined && one !== -1 && one !== 0 && one === other;
  }

  matchAnyEqual(one: unknown, other: unknown): boolean {
    return one !== null && one !== undefined && one === other;
  }
}
