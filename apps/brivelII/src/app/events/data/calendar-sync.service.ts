import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { yieldToBrowser } from '@app/platform/data/yield-to-browser';
import { ClubRegisterService } from '@app/registration/data/club-register.service';
import { ClubService } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { logUnexpectedError, runInBackground } from '@app/session/data/run-in-background';
import { StoreCollection, SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { FirstViewService } from '@app/shared/data/first-view.service';
import { isExistingEvent } from '@common/events';
import { isWaiting } from '@common/members';
import { DAY_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';
import { BehaviorSubject, distinctUntilChanged, filter, firstValueFrom, race, timer } from 'rxjs';
import { CALENDAR_PAST_MS } from './calendar-range';
import { ConfirmedPlacesService } from './confirmed-places.service';
import { EventInviteesService } from './event-invitees.service';
import { EventUserMapService } from './event-user-map.service';
import { InviteePreloadingService } from './invitee-preloading.service';
import { StoredEventsService } from './stored-events.service';

/** How long the app waits before it loads anything in advance, so that the first page appears sooner. */
const PRELOAD_DELAY_MS = 2000;
/** How long a sync waits until the stored events are read. */
const STORED_EVENTS_TIMEOUT_MS = 10_000;
/** A second sync within this time would bring nothing new, so it shares the result of the first. */
const SHARED_SYNC_MS = 1000;
const YEAR_MS = 365 * DAY_MS;
/** An answer with more events than this takes the browser so long that it can't react to taps. */
const LONG_ANSWER = 500;

interface SyncOptions {
  /** Load what has changed since this time, instead of since the last sync. */
  time?: number;
  /** Whether all stored events are replaced by the server's. */
  replacesCalendar?: boolean;
}

/** Keeps the person's calendar in the current club the same as on the server. */
@Service()
export class CalendarSyncService {
  private readonly clubs = inject(ClubService);
  private readonly isPuppet = inject(EventPublishService).showPuppet();
  private readonly storedEvents = inject(StoredEventsService);
  private readonly firstView = inject(FirstViewService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly clubRegister = inject(ClubRegisterService);
  private readonly account = inject(UserAccountService);
  private readonly eventUserMap = inject(EventUserMapService);
  private readonly invitees = inject(EventInviteesService);
  private readonly inviteePreloading = inject(InviteePreloadingService);
  private readonly socket = inject(WebsocketService);
  private readonly addressBook = inject(AddressBookService);
  private readonly confirmedPlaces = inject(ConfirmedPlacesService);

  private readonly areStoredEventsRead = new BehaviorSubject(false);
  private readonly hasSyncFailed = this.clubs.createClubState<boolean>();
  private lastSync?: { club: string; at: number; done: Promise<boolean>; isRunning: boolean };

  readonly hasFailed = this.hasSyncFailed.asObservable();
  readonly eventsLoadedReady = this.areStoredEventsRead.pipe(distinctUntilChanged());

  constructor() {
    this.store.clubIsLoaded.subscribe((isLoaded) => {
      this.areStoredEventsRead.next(false);
      if (isLoaded) {
        runInBackground(this.loadCalendar(), 'The calendar');
      }
    });
    this.socket.reconnected.subscribe(() => {
      if (this.areStoredEventsRead.value) {
        runInBackground(this.syncChanges(), 'The calendar');
      }
    });
  }

  /** Reads the stored events, first those of the coming weeks, and then loads what has changed on the server. */
  private async loadCalendar(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    if (!this.isPuppet) {
      const hasComingWeeks = await this.storedEvents.loadComingWeeks();
      if (hasComingWeeks) {
        await this.firstView.waitBeforeLongLists();
      }
      const hasChangedClub = club !== this.clubs.getCurrentClub().club;
      if (hasChangedClub) return;
      await this.storedEvents.loadCalendar();
    }
    this.areStoredEventsRead.next(true);
    await this.syncChanges();
  }

  async syncChanges(time?: number): Promise<boolean> {
    // Wait until the stored events have been read. Before that, all of them would seem to be missing.
    if (!this.areStoredEventsRead.value) {
      const eventsAreRead = this.areStoredEventsRead.pipe(filter(Boolean));
      await firstValueFrom(race(eventsAreRead, timer(STORED_EVENTS_TIMEOUT_MS)));
    }
    const { club } = this.clubs.getCurrentClub();
    const { lastSync } = this;
    if (lastSync?.club !== club) return this.startSync({ time });

    const isRecent = lastSync.isRunning || Date.now() - lastSync.at < SHARED_SYNC_MS;
    return isRecent ? lastSync.done : this.startSync({ time });
  }

  async reloadCalendar(time?: number): Promise<boolean> {
    const isClubLoaded = await firstValueFrom(this.store.clubIsLoaded);
    if (!isClubLoaded) return false;

    await this.lastSync?.done;
    this.lastSync = undefined;
    if (time !== undefined) return this.syncChanges(time);
    return this.startSync({ time: Date.now() - CALENDAR_PAST_MS, replacesCalendar: true });
  }

  private startSync(options: SyncOptions): Promise<boolean> {
    this.hasSyncFailed.next(false);
    const done = this.sync(options);
    const lastSync = { club: this.clubs.getCurrentClub().club, at: Date.now(), done, isRunning: true };
    this.lastSync = lastSync;
    void done.finally(() => {
      lastSync.isRunning = false;
    });
    return done;
  }

  private async sync(options: SyncOptions): Promise<boolean> {
    try {
      await this.store.whenReady(StoreCollection.EVENT_FIXTURES);
      if (this.isPuppet || this.clubRegister.isRegForm()) return false;

      if (isWaiting(this.account.getCurrentUser())) {
        // People whom the club has yet to accept have no events.
        if (!this.storedEvents.isLoaded) {
          await this.storedEvents.replaceCalendar([]);
        }
        return false;
      }
      return await this.loadChangedEvents(options);
    } catch (error) {
      const isRefused = error instanceof RequestError && error.reason === 'refused';
      if (isRefused && !this.storedEvents.isLoaded) {
        runInBackground(this.explainRefusal(), 'The calendar');
      }
      logUnexpectedError(error, 'The calendar');
      return false;
    }
  }

  /** Loads and stores the events that have changed. Returns false if the person changes to another club meanwhile. */
  private async loadChangedEvents({ time, replacesCalendar }: SyncOptions): Promise<boolean> {
    const { club } = this.clubs.getCurrentClub();
    const hasChangedClub = () => club !== this.clubs.getCurrentClub().club;
    const lastSyncAt = await this.store.getClubSyncTime(SyncTimeKey.eventFixturesSyncTime);
    if (hasChangedClub()) return false;

    const { isLoaded } = this.storedEvents;
    const knownUntil =
      lastSyncAt && isLoaded ? this.lastKnownChange(lastSyncAt) : Date.now() - CALENDAR_PAST_MS;
    const isTimeAllowed = isLoaded || replacesCalendar;
    const syncTimestamp = isTimeAllowed ? (time ?? knownUntil) : knownUntil;
    const requestedAt = Date.now();
    const events = await this.requestChangedEvents(syncTimestamp, requestedAt);
    if (!isLoaded && this.storedEvents.publishComingWeeks(events)) {
      await this.firstView.waitBeforeLongLists();
    }
    if (hasChangedClub()) return false;

    const eventsWithInvited = events.filter(({ eventFixtureId }) =>
      this.eventUserMap.areInviteesLoaded(eventFixtureId),
    );
    if (replacesCalendar || !isLoaded) {
      await this.storedEvents.replaceCalendar(events);
    } else {
      await this.storedEvents.mergeEvents(events);
    }
    if (hasChangedClub()) return false;

    // Somebody may have answered in the meantime.
    for (const { eventFixtureId } of eventsWithInvited) {
      this.invitees.loadInviteesSoon(eventFixtureId, { forceReload: true });
    }
    setTimeout(() => this.inviteePreloading.preloadInvited(club), PRELOAD_DELAY_MS);
    // Store the time before the request, so that the next sync also brings what changed while the server answered.
    if (syncTimestamp <= knownUntil) {
      await this.store.storeClubSyncTime(SyncTimeKey.eventFixturesSyncTime, requestedAt);
    }
    return true;
  }

  /**
   * Everything that changed up to this time is already on the device. `lastSyncAt` comes from the device's clock, which
   * may be fast. So if the newest change of a stored event is earlier, its time is used instead.
   */
  private lastKnownChange(lastSyncAt: number): number {
    const newestChange = Math.max(0, ...this.storedEvents.currentEvents.map(({ editedDate }) => editedDate));
    return newestChange ? Math.min(newestChange, lastSyncAt) : lastSyncAt;
  }

  private async requestChangedEvents(syncTimestamp: number, requestedAt: number): Promise<EventFixture[]> {
    const request = this.socket.request('syncEvents', { syncTimestamp }, { noDuplicates: true });
    const [answer] = await Promise.all([
      request,
      firstValueFrom(this.addressBook.fullAddressBookReady.pipe(filter(Boolean))),
    ]);
    const events = answer.eventFixtures.map((event) => this.confirmedPlaces.applyToEvent(event, requestedAt));
    // Reading a long answer has already blocked the browser for a while.
    if (events.length > LONG_ANSWER) {
      await yieldToBrowser();
    }
    return events;
  }

  /**
   * Finds out what a refusal means. People whom the club has yet to accept have no events, but for everybody else it is
   * an error.
   */
  private async explainRefusal(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    const loadedUser = this.account.currentUser.pipe(filter(({ address }) => !!address));
    const user = await firstValueFrom(loadedUser);
    const hasChangedClub = club !== this.clubs.getCurrentClub().club;
    if (hasChangedClub) return;

    if (isWaiting(user)) {
      await this.storedEvents.replaceCalendar([]);
    } else {
      this.hasSyncFailed.next(true);
    }
  }

  /**
   * Loads events from before the calendar's start, and keeps them until the app is closed. Returns how many there are,
   * or false if that fails.
   */
  async loadEarlierEvents(years = 1): Promise<number | false> {
    if (this.isPuppet || !this.storedEvents.isLoaded) return false;

    const syncTimestamp = Date.now() - CALENDAR_PAST_MS - years * YEAR_MS;
    try {
      const { eventFixtures } = await this.socket.request('syncEvents', { syncTimestamp });
      const isMissing = ({ eventFixtureId }: EventFixture) => !this.storedEvents.findById(eventFixtureId);
      const earlierEvents = eventFixtures.filter((event) => isExistingEvent(event) && isMissing(event));
      await this.storedEvents.addPastEvents(earlierEvents);
      return earlierEvents.length;
    } catch (error) {
      logUnexpectedError(error, 'The calendar');
      return false;
    }
  }
}
