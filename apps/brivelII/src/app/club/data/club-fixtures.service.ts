import { inject, Injectable } from '@angular/core';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { EventUserMapService } from '@app/events/data/event-user-map.service';
import { combineLatest, distinctUntilChanged, from, map, type Observable, startWith, switchMap } from 'rxjs';
import { ClubTeamsService } from './club-teams.service';
import { type FixSection, fixSections } from './fix-sections';

const DAY = 86_400_000;
const BACK = 60 * DAY;
const AHEAD = 45 * DAY;

/** What the club's teams have played, and what comes next. */
@Injectable({ providedIn: 'root' })
export class ClubFixturesService {
  private readonly events = inject(EventFixtureService);
  private readonly known = inject(EventUserMapService);
  private readonly teams = inject(ClubTeamsService);

  /** Undefined while nothing is known; then what the device has, and each change. Asks the server anew each time. */
  readonly sections: Observable<FixSection[] | undefined> = this.teams.followed.pipe(
    distinctUntilChanged((one, other) => idsOf(one).join() === idsOf(other).join()),
    switchMap((teams) =>
      combineLatest([
        this.load(idsOf(teams)),
        this.known.getClubCalendarEvents(),
        this.events.viewEvents,
      ]).pipe(
        map(([loaded, club, own = []]) => {
          // The same event may be in both; the club's calendar has the newer one.
          const events = new Map(own.map((event) => [event.eventFixtureId, event]));
          for (const [id, event] of club) events.set(id, event);
          const sections = fixSections(teams, events.values());
          return sections.length || loaded ? sections : undefined;
        }),
      ),
    ),
  );

  private load(contactLabelIds: number[]): Observable<boolean> {
    const now = Date.now();
    const asked = contactLabelIds.length
      ? this.events.getClubEvents(now - BACK, now + AHEAD, ['Fixture'], contactLabelIds)
      : Promise.resolve([]);
    return from(asked).pipe(
      map(() => true),
      startWith(false),
    );
  }
}

const idsOf = (teams: { contactLabelId: number }[]) => teams.map(({ contactLabelId }) => contactLabelId);
