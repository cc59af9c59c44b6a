import { inject, Injectable } from '@angular/core';
import { yieldToBrowser } from '@app/platform/data/yield-to-browser';
import { ClubService } from '@app/session/data/club.service';
import { withoutLongInviteeList } from '@app/session/data/store/rows';
import { StoreCollection, SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { RequestError } from '@app/session/data/websocket.service';
import { FileStoreService } from '@app/shared/data/files/file-store.service';
import { DAY_MS, MINUTE_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';
import { inCalendarOrder } from './event-order';
import { EventUserMapService } from './event-user-map.service';
import { mergeEvents } from './merge-events';
import { CALENDAR_PAST_MS, comingWeeksRange } from './reach';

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
@Injectable({ providedIn: 'root' })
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
  private idIndex?: { list: EventFixture[]; byId: Map<number, EventFixture> };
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
    const { currentEvents } = this;
    if (this.idIndex?.list !== currentEvents) {
      this.idIndex = {
        list: currentEvents,
        byId: new Map(currentEvents.map((event) => [event.eventFixtureId, event])),
      };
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
    const coming = events
      .filter(({ startDate }) => startDate >= from && startDate < until)
      .map(withImageAddress);
    if (!coming.length || !this.comingWeeksSubject.observed) return false;

    const { merged } = mergeEvents(coming, this.earlyEvents.value ?? []);
    this.eventUserMap.updateClubEventMap(merged);
    this.comingWeeksSubject.next(inCalendarOrder(merged));
    return true;
  }

  /** Publishes the club's stored events, unless they were never synced. */
  async loadCalendar(): Promise<void> {
    const rows = await this.store.getCollectionData(StoreCollection.EVENT_FIXTURES);
    if (!rows.length && !(await this.store.getClubSyncTime(SyncTimeKey.eventFixturesSyncTime))) return;

    const { merged, changed } = this.withEarlyArrivals(rows);
    this.publishCalendar(merged);
    this.eventUserMap.updateClubEventMap(this.currentEvents);
    await this.storeRows(changed, []);
  }

  /** Replaces events by their id, or adds them. Resolves once they are stored. */
  async mergeEvents(
    incoming: readonly EventFixture[],
    { persist = true, knownOnly = false }: MergeOptions = {},
  ) {
    const arriving = incoming.map(withImageAddress);
    if (!this.isLoaded) {
      this.eventUserMap.updateClubEventMap(arriving);
      const waiting = knownOnly ? this.earlyUpdates : this.earlyEvents;
      waiting.next([...(waiting.value ?? []), ...arriving]);
      return;
    }

    this.files
      .rmOldFiles(arriving, this.currentEvents, ['imageUrl'], 'eventFixtureId')
      .catch((error) => console.warn('An old picture stays', error));
    const { merged, changed, aside } = mergeEvents(this.currentEvents, arriving, knownOnly);
    const rowOf = this.createRowConverter(changed);
    const { kept, gone, trimmed } = this.separateOldEvents(merged, persist);
    if (changed.length || gone.length || trimmed.length) {
      this.publishCalendar(kept);
    }
    this.eventUserMap.updateClubEventMap([...changed, ...aside]);
    if (!persist) return;

    const stays = new Set(kept);
    await this.storeRows([...changed.filter((event) => stays.has(event)).map(rowOf), ...trimmed], gone);
  }

  /** Shows events from before the calendar's start, without storing them. */
  async addPastEvents(events: readonly EventFixture[]): Promise<void> {
    const ids = events.map(({ eventFixtureId }) => eventFixtureId);
    this.pastEventIds.next(new Set([...(this.pastEventIds.value ?? []), ...ids]));
    await this.mergeEvents(events, { persist: false });
  }

  /** Replaces the whole calendar with what the server has sent. All other events are removed. */
  async replaceCalendar(all: readonly EventFixture[]): Promise<void> {
    // No other code has these events yet, so they can be changed. Copying thousands of them would delay the screen.
    for (const event of all) {
      if (lacksImage(event)) {
        event.imageUrl = '';
      }
    }
    const ids = new Set(all.map(({ eventFixtureId }) => eventFixtureId));
    const stays = ({ eventFixtureId }: EventFixture) => ids.has(eventFixtureId);
    const { merged, changed } = mergeEvents(this.currentEvents.filter(stays), all);
    const gone = this.currentEvents
      .filter((event) => !stays(event))
      .map(({ eventFixtureId }) => eventFixtureId);
    const rows = changed.map(this.createRowConverter(changed));
    this.publishCalendar(this.withEarlyArrivals(merged).merged);
    this.eventUserMap.updateClubEventMap(changed);
    await this.storeRows(rows, gone);
  }

  /**
   * Prepares events for the store. The returned function leaves out a long list of invited people if the event is
   * already stored. Call this before the changed events are published.
   */
  private createRowConverter(changed: readonly EventFixture[]): (event: EventFixture) => EventFixture {
    const known = new Set(changed.filter(({ eventFixtureId }) => this.findById(eventFixtureId)));
    return (event) => (known.has(event) ? withoutLongInviteeList(event) : event);
  }

  private withEarlyArrivals(events: readonly EventFixture[]) {
    const { merged } = mergeEvents(events, this.earlyEvents.value ?? []);
    return mergeEvents(merged, this.earlyUpdates.value ?? [], true);
  }

  private publishCalendar(events: EventFixture[]): void {
    this.calendar.next(inCalendarOrder(events));
  }

  /**
   * From time to time, finds what a long calendar doesn't need any more: events that are more than half a year old
   * (`gone`), and the invited people of past events, which are removed from the events in `trimmed`.
   */
  private separateOldEvents(merged: EventFixture[], persist: boolean) {
    const now = Date.now();
    const due =
      persist && merged.length > MAX_EVENTS_WITHOUT_CLEANUP && now - this.lastCleanupAt > CLEANUP_INTERVAL_MS;
    if (persist) {
      this.lastCleanupAt = now;
    }
    if (!due) return { kept: merged, gone: [], trimmed: [] };

    const gone: number[] = [];
    const kept: EventFixture[] = [];
    const trimmed: EventFixture[] = [];
    for (const event of merged) {
      if (this.pastEventIds.value?.has(event.eventFixtureId)) {
        kept.push(event);
      } else if (event.startDate <= now - CALENDAR_PAST_MS) {
        gone.push(event.eventFixtureId);
      } else if (event.startDate < now - INVITED_KEPT_MS && hasUnusedInvitedList(event, now)) {
        const rest = { ...event, eventUsersData: undefined };
        kept.push(rest);
        trimmed.push(rest);
      } else {
        kept.push(event);
      }
    }
    return { kept, gone, trimmed };
  }

  private async storeRows(changed: EventFixture[], gone: number[]): Promise<void> {
    try {
      if (changed.length > ROWS_PER_WRITE) {
        const { club } = this.clubs.getCurrentClub();
        // Showing the events has already blocked the browser for a while.
        await yieldToBrowser();
        // The next sync loads these events again.
        if (club !== this.clubs.getCurrentClub().club) return;
      }
      for (let start = 0; start < changed.length; start += ROWS_PER_WRITE) {
        const row = changed.slice(start, start + ROWS_PER_WRITE);
        await this.store.updateStore({ collectionName: StoreCollection.EVENT_FIXTURES, row });
      }
      if (gone.length) {
        await this.store.removeRows(StoreCollection.EVENT_FIXTURES, gone);
      }
    } catch (error) {
      // Ignore it if the person has changed to another club, where the rows are stored anyway, or if the device is
      // full, which the store reports itself.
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
  return !!eventUsersData && !(eventUsersData.lastUpdated > now - DAY_MS);
}
