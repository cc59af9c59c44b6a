import { inject, Service } from '@angular/core';
import { combineLatest, distinctUntilChanged, map, type Observable, Subject } from 'rxjs';
import { ClubService } from './club.service';

/**
 * Whether the data that every page of a club needs has been loaded: the club's teams, and the records of the person and
 * their children. Other services load this data and set these values: undefined while they are loading, true when they
 * are ready, and false if it failed.
 */
@Service()
export class ClubBasicsService {
  private readonly clubs = inject(ClubService);

  readonly labelsLoaded = this.clubs.createClubState<boolean>();
  readonly familyLoaded = this.clubs.createClubState<boolean>();
  readonly hasFailed: Observable<boolean> = combineLatest([this.labelsLoaded, this.familyLoaded]).pipe(
    map((results) => results.includes(false)),
    distinctUntilChanged(),
  );
  /** Emits when the person wants to load the missing data again. */
  readonly retry = new Subject<void>();
}
