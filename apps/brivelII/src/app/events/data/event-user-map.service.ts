import { inject, Injectable } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import type { EventFixture, EventUser } from '@common/wire/events';
import { map, type Observable } from 'rxjs';
import { inPlaceOf } from './merge-events';

const noUsers: ReadonlyMap<number, EventUser[]> = new Map();
const noEvents: ReadonlyMap<number, EventFixture> = new Map();

/**
 * Everything that was loaded for the current club, by the event's id: the invited people, and all events, including
 * those outside the person's own calendar. Each change creates a new map.
 */
@Injectable({ providedIn: 'root' })
export class EventUserMapService {
  private readonly clubs = inject(ClubService);
  private readonly users = this.clubs.createClubState<ReadonlyMap<number, EventUser[]>>();
  private readonly events = this.clubs.createClubState<ReadonlyMap<number, EventFixture>>();

  getAllEventsUserMap(): Observable<ReadonlyMap<number, EventUser[]>> {
    return this.users.pipe(map((users) => users ?? noUsers));
  }

  getEventUserMap(eventFixtureId: number): EventUser[] {
    return this.users.value?.get(eventFixtureId) ?? [];
  }

  /** Whether the invited people of an event were loaded, even if there are none. */
  hasUsers(eventFixtureId: number): boolean {
    return !!this.users.value?.has(eventFixtureId);
  }

  updateMap(lists: Iterable<readonly [number, EventUser[]]>): void {
    this.users.next(new Map([...(this.users.value ?? []), ...lists]));
  }

  /** Updates only events that are already in the map. */
  updateOnly(lists: Iterable<readonly [number, EventUser[]]>): void {
    this.updateMap([...lists].filter(([id]) => this.hasUsers(id)));
  }

  getClubCalendarEvents(): Observable<ReadonlyMap<number, EventFixture>> {
    return this.events.pipe(map((events) => events ?? noEvents));
  }

  /** The current value of `getClubCalendarEvents()`. */
  get clubCalendarEvents(): ReadonlyMap<number, EventFixture> {
    return this.events.value ?? noEvents;
  }

  updateClubEventMap(events: readonly EventFixture[] | undefined): void {
    if (!events?.length) return;
    const merged = new Map(this.clubCalendarEvents);
    for (const event of events) {
      const known = merged.get(event.eventFixtureId);
      merged.set(event.eventFixtureId, known ? inPlaceOf(known, event) : event);
    }
    this.events.next(merged);
  }

  /** Updates only events that are already in the map. */
  updateOnlyClubEventMap(events: readonly EventFixture[] | undefined): void {
    this.updateClubEventMap(
      events?.filter(({ eventFixtureId }) => this.clubCalendarEvents.has(eventFixtureId)),
    );
  }

  dropClubEvents(ids: ReadonlySet<number>): void {
    if (ids.size) {
      this.events.next(new Map([...this.clubCalendarEvents].filter(([id]) => !ids.has(id))));
    }
  }

  clearEventMaps(): void {
    this.users.next(undefined);
    this.events.next(undefined);
  }
}
