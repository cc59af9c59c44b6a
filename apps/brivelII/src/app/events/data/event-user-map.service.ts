import { inject, Injectable } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import type { EventFixture, EventUser } from '@common/wire/events';
import { map, type Observable } from 'rxjs';
import { mergeNewerEvent } from './merge-events';

const emptyInvitedMap: ReadonlyMap<number, EventUser[]> = new Map();
const emptyEventMap: ReadonlyMap<number, EventFixture> = new Map();

/**
 * The invited people and the events that were loaded for the current club, by the event's id. This includes events
 * outside the person's own calendar. Each change creates a new map.
 */
@Injectable({ providedIn: 'root' })
export class EventUserMapService {
  private readonly clubs = inject(ClubService);
  private readonly invitedByEvent = this.clubs.createClubState<ReadonlyMap<number, EventUser[]>>();
  private readonly eventsById = this.clubs.createClubState<ReadonlyMap<number, EventFixture>>();

  getAllEventsUserMap(): Observable<ReadonlyMap<number, EventUser[]>> {
    return this.invitedByEvent.pipe(map((users) => users ?? emptyInvitedMap));
  }

  getEventUserMap(eventFixtureId: number): EventUser[] {
    return this.invitedByEvent.value?.get(eventFixtureId) ?? [];
  }

  /** Whether the invited people of an event were loaded, even if there are none. */
  hasUsers(eventFixtureId: number): boolean {
    return !!this.invitedByEvent.value?.has(eventFixtureId);
  }

  updateMap(lists: Iterable<readonly [number, EventUser[]]>): void {
    this.invitedByEvent.next(new Map([...(this.invitedByEvent.value ?? []), ...lists]));
  }

  /** Updates only events that are already in the map. */
  updateOnly(lists: Iterable<readonly [number, EventUser[]]>): void {
    this.updateMap([...lists].filter(([id]) => this.hasUsers(id)));
  }

  getClubCalendarEvents(): Observable<ReadonlyMap<number, EventFixture>> {
    return this.eventsById.pipe(map((events) => events ?? emptyEventMap));
  }

  /** The current value of `getClubCalendarEvents()`. */
  get clubCalendarEvents(): ReadonlyMap<number, EventFixture> {
    return this.eventsById.value ?? emptyEventMap;
  }

  updateClubEventMap(events: readonly EventFixture[] | undefined): void {
    if (!events?.length) return;
    const merged = new Map(this.clubCalendarEvents);
    for (const event of events) {
      const known = merged.get(event.eventFixtureId);
      merged.set(event.eventFixtureId, known ? mergeNewerEvent(known, event) : event);
    }
    this.eventsById.next(merged);
  }

  /** Updates only events that are already in the map. */
  updateOnlyClubEventMap(events: readonly EventFixture[] | undefined): void {
    this.updateClubEventMap(
      events?.filter(({ eventFixtureId }) => this.clubCalendarEvents.has(eventFixtureId)),
    );
  }

  dropClubEvents(ids: ReadonlySet<number>): void {
    if (ids.size) {
      this.eventsById.next(new Map([...this.clubCalendarEvents].filter(([id]) => !ids.has(id))));
    }
  }

  clearEventMaps(): void {
    this.invitedByEvent.next(undefined);
    this.eventsById.next(undefined);
  }
}
