import { inject, Service } from '@angular/core';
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
@Service()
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
  areInviteesLoaded(eventFixtureId: number): boolean {
    return !!this.invitedByEvent.value?.has(eventFixtureId);
  }

  updateMap(invitedLists: Iterable<readonly [number, EventUser[]]>): void {
    const knownLists = this.invitedByEvent.value ?? emptyInvitedMap;
    this.invitedByEvent.next(new Map([...knownLists, ...invitedLists]));
  }

  /** Updates only events that are already in the map. */
  updateOnly(invitedLists: Iterable<readonly [number, EventUser[]]>): void {
    this.updateMap([...invitedLists].filter(([eventFixtureId]) => this.areInviteesLoaded(eventFixtureId)));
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

    const updatedEvents = new Map(this.clubCalendarEvents);
    for (const event of events) {
      const knownEvent = updatedEvents.get(event.eventFixtureId);
      updatedEvents.set(event.eventFixtureId, knownEvent ? mergeNewerEvent(knownEvent, event) : event);
    }
    this.eventsById.next(updatedEvents);
  }

  /** Updates only events that are already in the map. */
  updateOnlyClubEventMap(events: readonly EventFixture[] | undefined): void {
    const knownEvents = events?.filter(({ eventFixtureId }) => this.clubCalendarEvents.has(eventFixtureId));
    this.updateClubEventMap(knownEvents);
  }

  dropClubEvents(eventFixtureIds: ReadonlySet<number>): void {
    if (!eventFixtureIds.size) return;

    const remainingEvents = [...this.clubCalendarEvents].filter(([id]) => !eventFixtureIds.has(id));
    this.eventsById.next(new Map(remainingEvents));
  }

  clearEventMaps(): void {
    this.invitedByEvent.next(undefined);
    this.eventsById.next(undefined);
  }
}
