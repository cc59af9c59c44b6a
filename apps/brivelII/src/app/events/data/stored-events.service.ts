import { inject, Service } from '@angular/core';
import { yieldToBrowser } from '@app/platform/data/yield-to-browser';
import { ClubService } from '@app/session/data/club.service';
import { removeLongInviteeList } from '@app/session/data/store/rows';
import { StoreCollection, SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { RequestError } from '@app/session/data/websocket.service';
import { FileStoreService } from '@app/shared/data/files/file-store.service';
import { DAY_MS, MINUTE_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';
import { CALENDAR_PAST_MS, comingWeeksRange } from './calendar-range';
import { inCalendarOrder } from './event-order';
import { EventUserMapService } from './event-user-map.service';
import { mergeEvents } from './merge-events';

/** How long the invited people stay on the device after an event. */
const INVITED_KEPT_MS = 7 * DAY_MS;
const CLEANUP_INTERVAL_MS = MINUTE_MS;
const MAX_EVENTS_WITHOUT_CLEANUP = 50;
/** The number of rows that can be stored at once without delaying the screen. */
const ROWS_PER_WRITE = 250;

export interface MergeOptions {
  /** Whether to store the events on the device. If not, they are only shown until the app is closed. */
  persist?: boolean;
  /** Whether to change only events that are already in the calendar. New events can still be found by their id. */
  knownOnly?: boolean;
}

/** The person's calendar in the current club, as it is stored on the device. */
@Service()
export class StoredEventsService {
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly eventUserMap = inject(EventUserMapService);
  private readonly files = inject(FileStoreService);
  private readonly clubs = inject(ClubService);
  private readonly calendar = this.clubs.createClubState<EventFixture[]>();
  /** Events that arrived before the stored calendar was read. */
  private readonly earlyEvents = this.clubs.createClubState<EventFixture[]>();
  /**
   * Events that arrived before the stored calendar was read. They only replace events in it, and aren't added to it.
   */
  private readonly earlyUpdates = this.clubs.createClubState<EventFixture[]>();
  private idIndex?: { events: EventFixture[]; byId: Map<number, EventFixture> };
  /**
   * The ids of events from before the calendar's start. They were loaded on request, and are kept until the app is
   * closed.
   */
  private readonly pastEventIds = this.clubs.createClubState<Set<number>>();
  private lastCleanupAt = 0;

  private readonly comingWeeksSubject = this.clubs.createClubState<EventFixture[]>();

  /** The events in the order of their start. Undefined until they are loaded. */
  readonly events = this.calendar.asObservable();
  /** The events of the coming weeks, which home needs before a long calendar has been read. */
  readonly comingWeeks = this.comingWeeksSubject.asObservable();

  get currentEvents(): EventFixture[] {
    return this.calendar.value ?? [];
  }

  get isLoaded(): boolean {
    return !!this.calendar.value;
  }

  findById(eventFixtureId: number): EventFixture | undefined {
    const events = this.currentEvents;
    const isIndexCurrent = this.idIndex?.events === events;
    if (!this.idIndex || !isIndexCurrent) {
      this.idIndex = { events, byId: new Map(events.map((event) => [event.eventFixtureId, event])) };
    }
    return this.idIndex.byId.get(eventFixtureId);
  }

  /** Publishes the stored events of the coming weeks, if a screen needs them. Returns false if there are none. */
  async loadComingWeeks(): Promise<boolean> {
    const { from, until } = comingWeeksRange();
    const rows = await this.store.getRowsBetween(StoreCollection.EVENT_FIXTURES, 'startDate', from, until);
    return this.publishComingWeeks(rows);
  }

  /** Publishes the events of the coming weeks from the server's answer, because storing a long list takes a second. */
  publishComingWeeks(events: readonly EventFixture[]): boolean {
    const { from, until } = comingWeeksRange();
    const comingEvents = events
      .filter(({ startDate }) => startDate >= from && startDate < until)
      .map(withImageAddress);
    const isNeeded = this.comingWeeksSubject.observed;
    if (!comingEvents.length || !isNeeded) return false;

    const { merged } = mergeEvents(comingEvents, this.earlyEvents.value ?? []);
    this.eventUserMap.updateClubEventMap(merged);
    this.comingWeeksSubject.next(inCalendarOrder(merged));
    return true;
  }

  /** Publishes the club's stored events, unless they were never synced. */
  async loadCalendar(): Promise<void> {
    const rows = await this.store.getCollectionData(StoreCollection.EVENT_FIXTURES);
    if (!rows.length) {
      const lastSyncTime = await this.store.getClubSyncTime(SyncTimeKey.eventFixturesSyncTime);
      if (!lastSyncTime) return;
    }

    const { merged, changed } = this.withEarlyArrivals(rows);
    this.publishCalendar(merged);
    this.eventUserMap.updateClubEventMap(this.currentEvents);
    await this.storeRows(changed, []);
  }

  /** Replaces events by their id, or adds them. Resolves once they are stored. */
  async mergeEvents(
    receivedEvents: readonly EventFixture[],
    { persist = true, knownOnly = false }: MergeOptions = {},
  ) {
    const events = receivedEvents.map(withImageAddress);
    if (!this.isLoaded) {
      this.keepUntilLoaded(events, knownOnly);
      return;
    }

    this.removeOldPictures(events);
    const { merged, changed, notAdded } = mergeEvents(this.currentEvents, events, { knownOnly });
    const toRow = this.createRowConverter(changed);
    const { kept, gone, trimmed } = this.separateOldEvents(merged, persist);
    if (changed.length || gone.length || trimmed.length) {
      this.publishCalendar(kept);
    }
    this.eventUserMap.updateClubEventMap([...changed, ...notAdded]);
    if (!persist) return;

    const keptEvents = new Set(kept);
    const changedRows = changed.filter((event) => keptEvents.has(event)).map(toRow);
    await this.storeRows([...changedRows, ...trimmed], gone);
  }

  private keepUntilLoaded(events: EventFixture[], knownOnly: boolean): void {
    this.eventUserMap.updateClubEventMap(events);
    const waitingEvents = knownOnly ? this.earlyUpdates : this.earlyEvents;
    waitingEvents.next([...(waitingEvents.value ?? []), ...events]);
  }

  private removeOldPictures(newEvents: EventFixture[]): void {
    this.files
      .rmOldFiles(newEvents, this.currentEvents, ['imageUrl'], 'eventFixtureId')
      .catch((error) => console.warn('An old picture stays', error));
  }

  /** Shows events from before the calendar's start, without storing them. */
  async addPastEvents(events: readonly EventFixture[]): Promise<void> {
    const newIds = events.map(({ eventFixtureId }) => eventFixtureId);
    this.pastEventIds.next(new Set([...(this.pastEventIds.value ?? []), ...newIds]));
    await this.mergeEvents(events, { persist: false });
  }

  /** Replaces the whole calendar with what the server has sent. All other events are removed. */
  async replaceCalendar(serverEvents: readonly EventFixture[]): Promise<void> {
    // No other code has these events yet, so they can be changed. Copying thousands of them would delay the screen.
    for (const event of serverEvents) {
      if (lacksImage(event)) {
        event.imageUrl = '';
      }
    }
    const serverIds = new Set(serverEvents.map(({ eventFixtureId }) => eventFixtureId));
    const isOnServer = ({ eventFixtureId }: EventFixture) => serverIds.has(eventFixtureId);
    const removedEvents = this.currentEvents.filter((event) => !isOnServer(event));
    const { merged, changed } = mergeEvents(this.currentEvents.filter(isOnServer), serverEvents);
    const changedRows = changed.map(this.createRowConverter(changed));
    this.publishCalendar(this.withEarlyArrivals(merged).merged);
    this.eventUserMap.updateClubEventMap(changed);
    await this.storeRows(
      changedRows,
      removedEvents.map(({ eventFixtureId }) => eventFixtureId),
    );
  }

  /**
   * Prepares events for the store. The returned function leaves out a long list of invited people if the event is
   * already stored. Call this before the changed events are published.
   */
  private createRowConverter(changedEvents: readonly EventFixture[]): (event: EventFixture) => EventFixture {
    const isStored = ({ eventFixtureId }: EventFixture) => !!this.findById(eventFixtureId);
    const storedEvents = new Set(changedEvents.filter(isStored));
    return (event) => (storedEvents.has(event) ? removeLongInviteeList(event) : event);
  }

  private withEarlyArrivals(events: readonly EventFixture[]) {
    const { merged } = mergeEvents(events, this.earlyEvents.value ?? []);
    return mergeEvents(merged, this.earlyUpdates.value ?? [], { knownOnly: true });
  }

  private publishCalendar(events: EventFixture[]): void {
    this.calendar.next(inCalendarOrder(events));
  }

  /**
   * From time to time, finds what a long calendar doesn't need any more. `gone` contains the events that are more than
   * half a year old, and `trimmed` past events without their invited people.
   */
  private separateOldEvents(events: EventFixture[], persist: boolean) {
    const now = Date.now();
    const isLongCalendar = events.length > MAX_EVENTS_WITHOUT_CLEANUP;
    const isCleanupDue = persist && isLongCalendar && now - this.lastCleanupAt > CLEANUP_INTERVAL_MS;
    if (persist) {
      this.lastCleanupAt = now;
    }
    if (!isCleanupDue) return { kept: events, gone: [], trimmed: [] };

    const gone: number[] = [];
    const kept: EventFixture[] = [];
    const trimmed: EventFixture[] = [];
    for (const event of events) {
      const wasLoadedOnRequest = this.pastEventIds.value?.has(event.eventFixtureId);
      if (wasLoadedOnRequest) {
        kept.push(event);
      } else if (event.startDate <= now - CALENDAR_PAST_MS) {
        gone.push(event.eventFixtureId);
      } else if (event.startDate < now - INVITED_KEPT_MS && hasUnusedInvitedList(event, now)) {
        const trimmedEvent = { ...event, eventUsersData: undefined };
        kept.push(trimmedEvent);
        trimmed.push(trimmedEvent);
      } else {
        kept.push(event);
      }
    }
    return { kept, gone, trimmed };
  }

  private async storeRows(rows: EventFixture[], removedIds: number[]): Promise<void> {
    try {
      if (rows.length > ROWS_PER_WRITE) {
        const { club } = this.clubs.getCurrentClub();
        // Showing the events has already blocked the browser for a while.
        await yieldToBrowser();
        const hasChangedClub = club !== this.clubs.getCurrentClub().club;
        // These events belong to the previous club. They aren't stored, because the next sync of that club loads them
        // again.
        if (hasChangedClub) return;
      }
      for (let start = 0; start < rows.length; start += ROWS_PER_WRITE) {
        const row = rows.slice(start, start + ROWS_PER_WRITE);
        await this.store.updateStore({ collectionName: StoreCollection.EVENT_FIXTURES, row });
      }
      if (removedIds.length) {
        await this.store.removeRows(StoreCollection.EVENT_FIXTURES, removedIds);
      }
    } catch (error) {
      // A `RequestError` needs no report. Either the person has changed to another club, and the rows are stored
      // anyway, or the device is full, and the store itself tells the person.
      if (!(error instanceof RequestError)) {
        console.error('The calendar was not stored', error);
      }
    }
  }
}

/** The server has two ways to say that there is no image. */
function lacksImage({ imageUrl }: EventFixture): boolean {
  return imageUrl === null || Number(imageUrl) === -1;
}

function withImageAddress(event: EventFixture): EventFixture {
  return lacksImage(event) ? { ...event, imageUrl: '' } : event;
}

/**
 * Whether an event has a list of invited people that wasn't loaded again for a day. A newer list may still be on the
 * screen.
 */
function hasUnusedInvitedList({ eventUsersData }: EventFixture, now: number): boolean {
  if (!eventUsersData) return false;

  const wasLoadedRecently = eventUsersData.lastUpdated > now - DAY_MS;
  return !wasLoadedRecently;
}
