/*
 * Delivers one event by its id, either as a stream that follows later changes or as a single load.
 * `observeEvent` combines the events that the device knows with the answer from `loadIfNeeded`,
 * and prefers the known event unless it is withheld and the answer is still awaited. `loadEvent`
 * merges what it receives into the stored events before it returns, so that a lookup by id can
 * find the new data.
 */
import { inject, Service } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { logUnexpectedError } from '@app/session/data/run-in-background';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import type { EventFixture } from '@common/wire/events';
import {
  combineLatest,
  distinctUntilChanged,
  first,
  from,
  map,
  merge,
  type Observable,
  of,
  startWith,
  switchMap,
} from 'rxjs';
import { CalendarSyncService } from './calendar-sync.service';
import { ConfirmedPlacesService } from './confirmed-places.service';
import { EventUserMapService } from './event-user-map.service';
import { KnownEventsService } from './known-events.service';
import { isWithheld } from './merge-events';
import { PendingAnswersService } from './pending-answers.service';
import { StoredEventsService } from './stored-events.service';

/** After this time, a single event is loaded again. */
const EVENT_VALID_MS = 5000;

/**
 * The server's answer to a request for one event: false if the event doesn't exist for this person, null if no request
 * was necessary, and undefined until the answer arrives.
 */
type LoadedEvent = EventFixture | false | null | undefined;

/** Finds or loads one event. */
@Service()
export class SingleEventService {
  private readonly clubs = inject(ClubService);
  private readonly eventUserMap = inject(EventUserMapService);
  private readonly knownEvents = inject(KnownEventsService);
  private readonly pendingAnswers = inject(PendingAnswersService);
  private readonly sync = inject(CalendarSyncService);
  /**
   * Read once when the service is created, and kept for its lifetime.
   */
  private readonly isPuppet = inject(EventPublishService).showPuppet();
  private readonly confirmedPlaces = inject(ConfirmedPlacesService);
  private readonly storedEvents = inject(StoredEventsService);
  private readonly requestCache = inject(SocketSubjectCacheService);

  observeEvent(
    eventFixtureId: number,
    forceReload = false,
    addressBookId?: number,
  ): Observable<EventFixture | false | undefined> {
    // Neither 0 nor -1 is looked up: the stream emits undefined once and completes.
    if (!eventFixtureId || eventFixtureId === -1) return of(undefined);

    const isOfOtherClub = !!addressBookId && addressBookId !== this.clubs.getCurrentClub().addressBookId;
    // `combineLatest` emits only after each source has emitted, which is why `loadIfNeeded` starts
    // with undefined. The values of the last two sources aren't used below. They are listed so
    // that their changes repeat the lookup.
    return combineLatest([
      this.eventUserMap.getClubCalendarEvents(),
      this.loadIfNeeded(eventFixtureId, forceReload, isOfOtherClub),
      this.knownEvents.viewEvents,
      this.pendingAnswers.changesByEvent,
    ]).pipe(
      map(([clubEvents, loadedEvent]) => {
        const event = this.knownEvents.findEvent(eventFixtureId, clubEvents);
        const isLoading = loadedEvent === undefined;
        // A withheld event is hidden only while the answer is awaited. After that the lookup comes
        // first again, because `loadEvent` has already merged what it received.
        const isHidden = isLoading && !!event && isWithheld(event);
        if (event && !isHidden) return event;
        // Null becomes undefined here, but false passes through `??`, so callers can tell a
        // missing event from one that isn't known yet.
        return loadedEvent ?? undefined;
      }),
      distinctUntilChanged(),
    );
  }

  /**
   * Loads an event that the device doesn't know, or that has left the person's own calendar.
   */
  private loadIfNeeded(
    eventFixtureId: number,
    forceReload: boolean,
    isOfOtherClub: boolean,
  ): Observable<LoadedEvent> {
    // False also for an event that the device doesn't know. That case is covered by `canUseStored`
    // below.
    const hasLeftCalendar = () => {
      const event = this.knownEvents.findEvent(eventFixtureId);
      return !!event && isWithheld(event);
    };
    // Both streams serve only as signals to look again, as `hasLeftCalendar` ignores their values.
    const calendarChanges = merge(this.eventUserMap.getClubCalendarEvents(), this.knownEvents.viewEvents);
    return this.sync.eventsLoadedReady.pipe(
      first(Boolean),
      switchMap(() => calendarChanges.pipe(map(hasLeftCalendar), distinctUntilChanged())),
      switchMap((hasLeft, index): Observable<LoadedEvent> => {
        // `index` counts the changes of `hasLeft`. For a known event without a forced reload,
        // index 0 gives null and no request. If the event is withheld later, index 1 arrives with
        // `hasLeft` true and the server is asked. If it comes back, index 2 gives null again.
        // `forceReload` therefore matters only at index 0.
        const canUseStored = !forceReload && !this.isPuppet && !!this.knownEvents.findEvent(eventFixtureId);
        const isLoaded = index > 0 || canUseStored;
        if (isOfOtherClub || (isLoaded && !hasLeft)) return of(null);

        // The person may still see an event that has left their own calendar, so ask the server.
        const validFor = hasLeft ? 0 : EVENT_VALID_MS;
        // Starting with undefined replaces the previous answer, so that a withheld event counts as
        // loading again. If `hasLeft` changes meanwhile, `switchMap` ignores this result, but the
        // load itself continues and is still merged.
        return from(this.loadEvent(eventFixtureId, { validFor })).pipe(startWith(undefined));
      }),
      startWith<LoadedEvent>(undefined),
    );
  }

  /**
   * Doesn't reject: a failed request or merge is logged and gives false, just like an event that
   * doesn't exist.
   */
  async loadEvent(eventFixtureId: number, { validFor = EVENT_VALID_MS } = {}): Promise<EventFixture | false> {
    try {
      const { eventFixture, requestedAt } = await this.requestEvent(eventFixtureId, validFor);
      const event = this.confirmedPlaces.applyToEvent(eventFixture, requestedAt);
      await this.storedEvents.mergeEvents([event], { knownOnly: true });
      return this.knownEvents.findEvent(eventFixtureId) ?? eventFixture;
    } catch (error) {
      logUnexpectedError(error, 'The calendar');
      return false;
    }
  }

  /** Requests an event. Within the time `validFor`, all callers share one request. */
  private async requestEvent(eventFixtureId: number, validFor: number) {
    const request = this.requestCache.request(
      'getEventFixture',
      { eventFixtureId },
      eventFixtureId,
      validFor,
    );
    // Has to be read after `request`, which may have started a new request, and before the wait,
    // during which another caller could start a later one. Otherwise the answer could be paired
    // with the wrong time.
    const requestedAt = this.requestCache.getSubject('getEventFixture', eventFixtureId).lastStart;
    const { eventFixture } = await request;
    return { eventFixture, requestedAt };
  }
}
