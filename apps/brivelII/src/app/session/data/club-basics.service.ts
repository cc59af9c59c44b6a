import { inject, Injectable } from '@angular/core';
import { combineLatest, distinctUntilChanged, map, type Observable, Subject } from 'rxjs';
import { ClubService } from './club.service';

/**
 * What every page of a club stands on: its teams, and who the person and their children are there. Whoever loads it
 * says here how that went: undefined while it is asked for, and false when it couldn't be had.
 */
@Injectable({ providedIn: 'root' })
export class ClubBasicsService {
  private readonly clubs = inject(ClubService);

  readonly labels = this.clubs.createClubState<boolean>();
  readonly family = this.clubs.createClubState<boolean>();
  readonly hasFailed: Observable<boolean> = combineLatest([this.labels, this.family]).pipe(
    map((parts) => parts.includes(false)),
    distinctUntilChanged(),
  );
  /** The person wants what is missing to be asked for once more. */
  readonly retry = new Subject<void>();
}
