import { inject, Injectable } from '@angular/core';
import { yieldToBrowser } from '@app/platform/data/yield-to-browser';
import { ClubService } from '@app/session/data/club.service';
import { replacingRow } from '@app/session/data/store/rows';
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

/** So long after an event its invited people stay on the device. */
const INVITED_KEPT = 7 * DAY_MS;
const BETWEEN_CLEARINGS = MINUTE_MS;
const FEW = 50;
/** So many rows go to the store at once without the screen noticing. */
const BATCH = 250;

export interface Merge {
  /** False for what is only shown, as long as the app runs. */
  persist?: boolean;
  /** Events that the calendar doesn't hold yet stay out of it; they are found by their id all the same. */
  knownOnly?: boolean;
}

/** The person's calendar in the current club, as the device keeps it. */
@Injectable({ providedIn: 'root' })
export class StoredEventsService {
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly eums = inject(EventUserMapService);
  private readonly files = inject(FileStoreService);
  private readonly clubs = inject(ClubService);
  private readonly held = this.clubs.createClubState<EventFixture[]>();
  /** What came before the calendar was known. */
  private readonly early = this.clubs.createClubState<EventFixture[]>();
  /** What came so early of events that count only if the calendar holds them. */
  private readonly updates = this.clubs.createClubState<EventFixture[]>();
  private index?: { list: EventFixture[]; byId: Map<number, EventFixture> };
  /** Older than what is kept: they were asked for, and stay while the app runs. */
  private readonly earlier = this.clubs.createClubState<Set<number>>();
  private lastCleared = 0;

  private readonly first = this.clubs.createClubState<EventFixture[]>();

  /** In the order of their start; undefined until they are known. */
  readonly events = this.held.asObservable();
  /** Those of the coming weeks, for home, which has to stand before a long calendar is read. */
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

  /** Publishes what is stored of the coming weeks, if somebody wants that. False when there is nothing. */
  async loadComingWeeks(): Promise<boolean> {
    const { from, until } = comingWeeks();
    const rows = await this.store.getRowsBetween(StoreCollection.EVENT_FIXTURES, 'startDate', from, until);
    return this.showComingWeeks(rows);
  }

  /** The same of a long answer, which is work for a second. */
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

  /** Publishes what is stored of the current club, unless that was never synced. */
  async load(): Promise<void> {
    const rows = await this.store.getCollectionData(StoreCollection.EVENT_FIXTURES);
    if (!rows.length && !(await this.store.getClubSyncTime(SyncTimeKey.eventFixturesSyncTime))) return;

    const { merged, changed } = this.withEarly(rows);
    this.publish(merged);
    this.eums.updateClubEventMap(this.list);
    await this.write(changed, []);
  }

  /** Puts events in the place of those with the same id. Resolves once they are stored. */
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

  /** Shows events from before the calendar begins. They aren't stored. */
  async addEarlier(events: readonly EventFixture[]): Promise<void> {
    const ids = events.map(({ eventFixtureId }) => eventFixtureId);
    this.earlier.next(new Set([...(this.earlier.value ?? []), ...ids]));
    await this.merge(events, { persist: false });
  }

  /** These, fresh from the server, are the whole calendar: what isn't among them is gone. */
  async replace(all: readonly EventFixture[]): Promise<void> {
    // Nobody has them yet, and copies of thousands would hold up the screen.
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
   * How changed events go to the store, asked for before they are published. Of one that it has, it would only drop a long
   * list of invited people again.
   */
  private rowsOf(changed: readonly EventFixture[]): (event: EventFixture) => EventFixture {
    const known = new Set(changed.filter(({ eventFixtureId }) => this.get(eventFixtureId)));
    return (event) => (known.has(event) ? replacingRow(event) : event);
  }

  private withEarly(events: readonly EventFixture[]) {
    const { merged } = mergeEvents(events, this.early.value ?? []);
    return mergeEvents(merged, this.updates.value ?? [], true);
  }

  private publish(events: EventFixture[]): void {
    this.held.next(inCalendarOrder(events));
  }

  /** Now and then, when the calendar is long, it loses what lies more than half a year back. */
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
        // To show them is work enough for one task.
        await yieldToBrowser();
        // The next sync brings them again.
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
      // The club was changed, which is done all the same, or the device is full, which the store tells.
      if (!(error instanceof RequestError)) {
        console.error('The calendar was not stored', error);
      }
    }
  }
}

/** The server says in two ways that there is no picture. */
function lacksImage({ imageUrl }: EventFixture): boolean {
  return imageUrl === null || Number(imageUrl) === -1;
}

function withImageAddress(event: EventFixture): EventFixture {
  return lacksImage(event) ? { ...event, imageUrl: '' } : event;
}

/** Its invited people lie here, and nobody has looked at them lately: a page may show them. */
function isLeft({ eventUsersData }: EventFixture, now: number): boolean {
  return !!eventUsersData && !(eventUsersData.lastUpdated > now - DAY_MS);
}
