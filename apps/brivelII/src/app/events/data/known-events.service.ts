import { inject, Service } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import type { EventFixture } from '@common/wire/events';
import { combineLatest, map, type Observable } from 'rxjs';
import { EventUserMapService } from './event-user-map.service';
import { isWithheld } from './merge-events';
import { PendingAnswersService } from './pending-answers.service';
import { StoredEventsService } from './stored-events.service';

/** The events that the app knows, with answers that are still being sent. */
@Service()
export class KnownEventsService {
  private readonly clubs = inject(ClubService);
  private readonly storedEvents = inject(StoredEventsService);
  private readonly pendingAnswers = inject(PendingAnswersService);
  private readonly eventUserMap = inject(EventUserMapService);

  private readonly calendar = this.clubs.createClubState<EventFixture[]>();
  /**
   * The person's events in the order of their start, with answers that are still being sent. Deleted events are
   * included, so check `isLiveEvent`. Undefined until the events are loaded.
   */
  readonly viewEvents: Observable<EventFixture[] | undefined> = this.calendar.asObservable();
  /** The person's events. Until all of them are loaded, this contains only those of the coming weeks. */
  readonly comingEvents: Observable<EventFixture[] | undefined> = combineLatest([
    this.calendar,
    this.storedEvents.comingWeeks,
    this.pendingAnswers.changesByEvent,
  ]).pipe(
    map(([allEvents, nextEvents]) => {
      return allEvents ?? nextEvents?.map((event) => this.pendingAnswers.applyToEvent(event));
    }),
  );

  constructor() {
    combineLatest([this.storedEvents.events, this.pendingAnswers.changesByEvent]).subscribe(
      ([events, answers]) => {
        const hasPendingAnswers = answers.size > 0;
        this.calendar.next(
          hasPendingAnswers ? events?.map((event) => this.pendingAnswers.applyToEvent(event)) : events,
        );
      },
    );
  }

  /** The current value of `viewEvents`, or an empty list until the events are loaded. */
  get events(): EventFixture[] {
    return this.calendar.value ?? [];
  }

  /** The event as the app knows it, with answers that are still being sent. */
  findEvent(
    eventFixtureId: number,
    clubEvents = this.eventUserMap.clubCalendarEvents,
  ): EventFixture | undefined {
    const event = this.findStoredEvent(eventFixtureId, clubEvents);
    return event && this.pendingAnswers.applyToEvent(event);
  }

  /** The event without answers that are still being sent, because those are never stored. */
  findStoredEvent(
    eventFixtureId: number,
    clubEvents = this.eventUserMap.clubCalendarEvents,
  ): EventFixture | undefined {
    const ownEvent = this.storedEvents.findById(eventFixtureId);
    const isInOwnCalendar = ownEvent && !isWithheld(ownEvent);
    return isInOwnCalendar ? ownEvent : (clubEvents.get(eventFixtureId) ?? ownEvent);
  }

  /** Stores additional data about an event, such as the weather, on this device only. */
  async storeOnDevice(
    eventFixtureId: number,
    data: Partial<Pick<EventFixture, 'weatherNearGame' | 'locationAddress'>>,
  ): Promise<void> {
    const event = this.findStoredEvent(eventFixtureId);
    if (event) {
      await this.storedEvents.mergeEvents([{ ...event, ...data }], { knownOnly: true });
    }
  }

  /** Whether the event has moved to another day or to other teams, so that the known answers don't apply any more. */
  hasNewDayOrTeams({ eventFixtureId, startDate, contactLabelIds }: EventFixture): boolean {
    const storedEvent = this.findStoredEvent(eventFixtureId);
    if (!storedEvent?.eventUsersData) return false;

    const hasSameTeams = storedEvent.contactLabelIds.join() === contactLabelIds.join();
    return storedEvent.startDate !== startDate || !hasSameTeams;
  }
}
