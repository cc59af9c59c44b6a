import { inject, Service } from '@angular/core';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { EventUserMapService } from '@app/events/data/event-user-map.service';
import type { Loadable } from '@common/loadable';
import { DAY_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';
import {
  BehaviorSubject,
  combineLatest,
  distinctUntilChanged,
  from,
  map,
  type Observable,
  startWith,
  switchMap,
  tap,
} from 'rxjs';
import { ClubTeamsService } from './club-teams.service';
import { type FixSection, groupMatchesByTeam } from './fix-sections';

const PAST_DAYS_MS = 60 * DAY_MS;
const NEXT_DAYS_MS = 45 * DAY_MS;

/** Loads the results and next matches of the club's teams. */
@Service()
export class ClubFixturesService {
  private readonly events = inject(EventFixtureService);
  private readonly eventUserMap = inject(EventUserMapService);
  private readonly teams = inject(ClubTeamsService);

  /** Emits when the person wants to load the matches again after an error. */
  readonly retries = new BehaviorSubject<void>(undefined);
  /** Whether the server has refused the last request. In this case, some matches may be missing. */
  readonly hasFailed = new BehaviorSubject(false);

  /**
   * Emits the matches that are stored on the device, and then all changes. Each new subscriber causes a request for the
   * latest matches.
   */
  readonly sections: Observable<Loadable<FixSection[]>> = combineLatest([
    this.teams.followedTeams.pipe(
      distinctUntilChanged((one, other) => teamIdsOf(one).join() === teamIdsOf(other).join()),
    ),
    this.retries,
  ]).pipe(
    switchMap(([teams]) =>
      combineLatest([
        this.loadMatches(teamIdsOf(teams)),
        this.eventUserMap.getClubCalendarEvents(),
        this.events.viewEvents,
      ]).pipe(
        map(([loadedMatches, clubEvents, ownEvents = []]) => {
          // An event can be in the person's own list and in the club's calendar. The version from the club's calendar
          // is newer.
          const events = new Map(ownEvents.map((event) => [event.eventFixtureId, event]));
          for (const [id, event] of clubEvents) {
            events.set(id, event);
          }
          const sections = groupMatchesByTeam(teams, events.values());
          return sections.length || loadedMatches ? sections : loadedMatches;
        }),
      ),
    ),
  );

  private loadMatches(teamIds: number[]): Observable<Loadable<EventFixture[]>> {
    const now = Date.now();
    const request = teamIds.length
      ? this.events.getClubEvents(now - PAST_DAYS_MS, now + NEXT_DAYS_MS, ['Fixture'], teamIds)
      : Promise.resolve([]);
    return from(request).pipe(
      startWith(undefined),
      tap((matches) => this.hasFailed.next(matches === false)),
    );
  }
}

const teamIdsOf = (teams: { contactLabelId: number }[]) => teams.map(({ contactLabelId }) => contactLabelId);
