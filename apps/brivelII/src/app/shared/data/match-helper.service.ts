import { Service } from '@angular/core';

/** Compares ids of records, which may not have an id yet. */
@Service()
export class MatchHelperService {
  /** Whether two ids are equal. -1 and 0 mean that there is no id, so they are never equal to anything. */
  matchNum(id: number | undefined, otherId: number | undefined): boolean {
    const isMissing = id === undefined || id === -1 || id === 0;
    return !isMissing && id === otherId;
  }

  matchAnyEqual(value: unknown, otherValue: unknown): boolean {
    return value !== null && value !== undefined && value === otherValue;
  }
}
