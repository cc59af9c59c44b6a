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
import { comingWeeks, REACH } from './reach';

/** How long the invited people of an event stay on the device after it. */
const INVITED_KEPT = 7 * DAY_MS;
const BETWEEN_CLEARINGS = MINUTE_MS;
const FEW = 50;
/** The number of rows that can be stored at once without delaying the screen. */
const BATCH = 250;

export interface Merge {
  /** Whether to store the events on the device. If not, they are only shown until the app is closed. */
  persist?: boolean;
  /** Doesn't add new events to the calendar. They can still be found by their id. */
  knownOnly?: boolean;
}

/** The person's calendar in the current club, as it is stored on the device. */
@Injectable({ providedIn: 'root' })
export class StoredEventsService {
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly eums = inject(EventUserMapService);
  private readonly files = inject(FileStoreService);
  private readonly clubs = inject(ClubService);
  private readonly held = this.clubs.createClubState<EventFixture[]>();
  /** Events that arrived before the stored calendar was read. */
  private readonly early = this.clubs.createClubState<EventFixture[]>();
  /** Changes that arrived before that, and only apply to events in the calendar. */
  private readonly updates = this.clubs.createClubState<EventFixture[]>();
  private index?: { list: EventFixture[]; byId: Map<number, EventFixture> };
  /**
   * The ids of events from before the calendar's start. They were loaded on request, and are kept until the app is
   * closed.
   */
  private readonly earlier = this.clubs.createClubState<Set<number>>();
  private lastCleared = 0;

  private readonly first = this.clubs.createClubState<EventFixture[]>();

  /** The events in the order of their start. Undefined until they are loaded. */
  readonly events = this.held.asObservable();
  /** The events of the coming weeks, which home needs before a long calendar has been read. */
  readonly comingWeeks = this.first.asObservable();

  get list(): EventFixture[] {
    return this.held.value ?? [];
  }

  get isKnown(): boolean {
    return !!this.held.value;
  }

  get(eventFixtureId: number): EventFixture | undefined {
    const { list } = this;
    if (this.index?.list !== list) {
      this.index = { list, byId: new Map(list.map((event) => [event.eventFixtureId, event])) };
    }
    return this.index.byId.get(eventFixtureId);
  }

  /** Publishes the stored events of the coming weeks, if a screen needs them. Returns false if there are none. */
  async loadComingWeeks(): Promise<boolean> {
    const { from, until } = comingWeeks();
    const rows = await this.store.getRowsBetween(StoreCollection.EVENT_FIXTURES, 'startDate', from, until);
    return this.showComingWeeks(rows);
  }

  /** Publishes the events of the coming weeks from the server's answer, because storing a long list takes a second. */
  showComingWeeks(events: readonly EventFixture[]): boolean {
    const { from, until } = comingWeeks();
    const coming = events
      .filter(({ startDate }) => startDate >= from && startDate < until)
      .map(withImageAddress);
    if (!coming.length || !this.first.observed) return false;

    const { merged } = mergeEvents(coming, this.early.value ?? []);
    this.eums.updateClubEventMap(merged);
    this.first.next(inCalendarOrder(merged));
    return true;
  }

  /** Publishes the club's stored events, unless they were never synced. */
  async load(): Promise<void> {
    const rows = await this.store.getCollectionData(StoreCollection.EVENT_FIXTURES);
    if (!rows.length && !(await this.store.getClubSyncTime(SyncTimeKey.eventFixturesSyncTime))) return;

    const { merged, changed } = this.withEarly(rows);
    this.publish(merged);
    this.eums.updateClubEventMap(this.list);
    await this.write(changed, []);
  }

  /** Replaces events by their id, or adds them. Resolves once they are stored. */
  async merge(incoming: readonly EventFixture[], { persist = true, knownOnly = false }: Merge = {}) {
    const arriving = incoming.map(withImageAddress);
    if (!this.isKnown) {
      this.eums.updateClubEventMap(arriving);
      const waiting = knownOnly ? this.updates : this.early;
      waiting.next([...(waiting.value ?? []), ...arriving]);
      return;
    }

    this.files
      .rmOldFiles(arriving, this.list, ['imageUrl'], 'eventFixtureId')
      .catch((error) => console.warn('An old picture stays', error));
    const { merged, changed, aside } = mergeEvents(this.list, arriving, knownOnly);
    const rowOf = this.rowsOf(changed);
    const { kept, gone, trimmed } = this.clear(merged, persist);
    if (changed.length || gone.length || trimmed.length) {
      this.publish(kept);
    }
    this.eums.updateClubEventMap([...changed, ...aside]);
    if (!persist) return;

    const stays = new Set(kept);
    await this.write([...changed.filter((event) => stays.has(event)).map(rowOf), ...trimmed], gone);
  }

  /** Shows events from before the calendar's start, without storing them. */
  async addEarlier(events: readonly EventFixture[]): Promise<void> {
    const ids = events.map(({ eventFixtureId }) => eventFixtureId);
    this.earlier.next(new Set([...(this.earlier.value ?? []), ...ids]));
    await this.merge(events, { persist: false });
  }

  /** Replaces the whole calendar with what the server has sent. All other events are removed. */
  async replace(all: readonly EventFixture[]): Promise<void> {
    // No other code has these events yet, so they can be changed. Copying thousands of them would delay the screen.
    for (const event of all) {
      if (lacksImage(event)) {
        event.imageUrl = '';
      }
    }
    const ids = new Set(all.map(({ eventFixtureId }) => eventFixtureId));
    const stays = ({ eventFixtureId }: EventFixture) => ids.has(eventFixtureId);
    const { merged, changed } = mergeEvents(this.list.filter(stays), all);
    const gone = this.list.filter((event) => !stays(event)).map(({ eventFixtureId }) => eventFixtureId);
    const rows = changed.map(this.rowsOf(changed));
    this.publish(this.withEarly(merged).merged);
    this.eums.updateClubEventMap(changed);
    await this.write(rows, gone);
  }

  /**
   * Prepares events for the store. The returned function leaves out a long list of invited people if the event is
   * already stored. Call this before the changed events are published.
   */
  private rowsOf(changed: readonly EventFixture[]): (event: EventFixture) => EventFixture {
    const known = new Set(changed.filter(({ eventFixtureId }) => this.get(eventFixtureId)));
    return (event) => (known.has(event) ? withoutLongInviteeList(event) : event);
  }

  private withEarly(events: readonly EventFixture[]) {
    const { merged } = mergeEvents(events, this.early.value ?? []);
    return mergeEvents(merged, this.updates.value ?? [], true);
  }

  private publish(events: EventFixture[]): void {
    this.held.next(inCalendarOrder(events));
  }

  /** From time to time, removes events from a long calendar that are more than half a year old. */
  private clear(merged: EventFixture[], persist: boolean) {
    const now = Date.now();
    const due = persist && merged.length > FEW && now - this.lastCleared > BETWEEN_CLEARINGS;
    if (persist) {
      this.lastCleared = now;
    }
    if (!due) return { kept: merged, gone: [], trimmed: [] };

    const gone: number[] = [];
    const kept: EventFixture[] = [];
    const trimmed: EventFixture[] = [];
    for (const event of merged) {
      if (this.earlier.value?.has(event.eventFixtureId)) {
        kept.push(event);
      } else if (event.startDate <= now - REACH) {
        gone.push(event.eventFixtureId);
      } else if (event.startDate < now - INVITED_KEPT && isLeft(event, now)) {
        const rest = { ...event, eventUsersData: undefined };
        kept.push(rest);
        trimmed.push(rest);
      } else {
        kept.push(event);
      }
    }
    return { kept, gone, trimmed };
  }

  private async write(changed: EventFixture[], gone: number[]): Promise<void> {
    try {
      if (changed.length > BATCH) {
        const { club } = this.clubs.getCurrentClub();
        // Showing the events has already blocked the browser for a while.
        await yieldToBrowser();
        // The next sync loads these events again.
        if (club !== this.clubs.getCurrentClub().club) return;
      }
      for (let start = 0; start < changed.length; start += BATCH) {
        const row = changed.slice(start, start + BATCH);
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

/** Whether an event's invited people are stored, but weren't loaded for a day. Newer ones may be on the screen. */
function isLeft({ eventUsersData }: EventFixture, now: number): boolean {
  return !!eventUsersData && !(eventUsersData.lastUpdated > now - DAY_MS);
}
