import { inject } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { StoredContactsService } from '@app/contacts/data/stored-contacts.service';
import { PassProductUpdateService } from '@app/payments/products/data/pass-product-update.service';
import { ToastService } from '@app/platform/data/toast.service';
import { yieldToBrowser } from '@app/platform/data/yield-to-browser';
import { ClubRegisterService } from '@app/registration/data/club-register.service';
import { ClubService } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { runInBackground } from '@app/session/data/quietly';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { StoreCollection, SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { FirstViewService } from '@app/shared/data/first-view.service';
import { isExistingEvent } from '@common/events';
import { isWaiting } from '@common/members';
import { DAY_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';
import {
  BehaviorSubject,
  combineLatest,
  debounceTime,
  delay,
  distinctUntilChanged,
  filter,
  first,
  firstValueFrom,
  from,
  map,
  merge,
  type Observable,
  of,
  race,
  skip,
  startWith,
  switchMap,
  timer,
} from 'rxjs';
import { ConfirmedPlacesService } from './confirmed-places.service';
import { EventUserMapService } from './event-user-map.service';
import { isWithheld } from './merge-events';
import { PendingAnswersService } from './pending-answers.service';
import { CALENDAR_PAST_MS } from './reach';
import { type MergeOptions, StoredEventsService } from './stored-events.service';

/** How long the app waits before it loads anything in advance, so that the first page appears sooner. */
const PRELOAD_DELAY_MS = 2000;
/** How long a sync waits until the stored events are read. */
const STORED_EVENTS_TIMEOUT_MS = 10_000;
/** A second sync within this time would bring nothing new, so it shares the result of the first. */
const SHARED_SYNC_MS = 1000;
/** Answers from before a restart are sent one after another. After this pause, their results are loaded together. */
const SENT_ANSWERS_DELAY_MS = 1500;
const YEAR_MS = 365 * DAY_MS;
/** The number of the family's next events whose answers are kept up to date. */
const NEXT_EVENTS_COUNT = 30;
/** The number of last week's matches whose invited people are loaded in advance. */
const RECENT_MATCHES_COUNT = 5;
/** The server needs a moment to invite people who have bought a pass. */
const PASS_INVITATION_DELAY_MS = 1000;
/** An answer with more events than this takes the browser so long that it can't react to taps. */
const LONG_ANSWER = 500;
/** After this time, a single event is loaded again. */
const EVENT_VALID_MS = 5000;

/**
 * The server's answer to a request for one event: false if the event doesn't exist for this person, null if no request
 * was necessary, and undefined until the answer arrives.
 */
type LoadedEvent = EventFixture | false | null | undefined;

/** Loads the events of the current club, and applies what other devices change. */
export abstract class EventSync {
  protected readonly socket = inject(WebsocketService);
  protected readonly toasts = inject(ToastService);
  protected readonly clubs = inject(ClubService);
  protected readonly addressBook = inject(AddressBookService);
  protected readonly eventUserMap = inject(EventUserMapService);
  protected readonly storedEvents = inject(StoredEventsService);
  protected readonly pendingAnswers = inject(PendingAnswersService);
  protected readonly confirmedPlaces = inject(ConfirmedPlacesService);
  protected readonly requestCache = inject(SocketSubjectCacheService);
  protected readonly store = inject(StoreWorkerAdapterService);
  protected readonly account = inject(UserAccountService);
  private readonly clubRegister = inject(ClubRegisterService);
  private readonly firstView = inject(FirstViewService);
  protected readonly isPuppet = inject(EventPublishService).showPuppet();

  private readonly calendar = this.clubs.createClubState<EventFixture[]>();
  private readonly areStoredEventsRead = new BehaviorSubject(false);
  private readonly hasSyncFailed = this.clubs.createClubState<boolean>();
  private lastSync?: { club: string; at: number; done: Promise<boolean>; isRunning: boolean };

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
  /** True if the server has refused to send the events, and none are stored on the device. */
  readonly hasFailed = this.hasSyncFailed.asObservable();
  /** True once the club's stored events have been read. */
  readonly eventsLoadedReady = this.areStoredEventsRead.pipe(distinctUntilChanged());

  constructor() {
    combineLatest([this.storedEvents.events, this.pendingAnswers.changesByEvent]).subscribe(
      ([events, answers]) => {
        const hasPendingAnswers = answers.size > 0;
        this.calendar.next(
          hasPendingAnswers ? events?.map((event) => this.pendingAnswers.applyToEvent(event)) : events,
        );
      },
    );
    this.store.clubIsLoaded.subscribe((isLoaded) => {
      this.areStoredEventsRead.next(false);
      if (isLoaded) {
        runInBackground(this.loadCalendar(), 'The calendar');
      }
    });
    this.syncAfterConnecting();
    this.followChangesOfOthers();
    inject(PassProductUpdateService)
      .passProductPurchase.pipe(skip(1), delay(PASS_INVITATION_DELAY_MS))
      .subscribe(() => runInBackground(this.wsEventFixtures(), 'The calendar'));
    this.reloadAnsweredEvents();
  }

  private syncAfterConnecting(): void {
    const isConnected = this.socket.socketConnected.pipe(
      map((state) => state === 'isOpenWs'),
      distinctUntilChanged(),
    );
    combineLatest([this.eventsLoadedReady, isConnected]).subscribe(([areEventsRead, isOpen]) => {
      if (areEventsRead && isOpen) {
        this.reloadAnswers();
      }
    });
    this.socket.reconnected.subscribe(() => {
      if (this.areStoredEventsRead.value) {
        runInBackground(this.wsEventFixtures(), 'The calendar');
      }
    });
  }

  /**
   * Loads again who has answered for the next events. A sync doesn't do this, because it only loads events that have
   * changed.
   */
  private reloadAnswers(): void {
    const [forceReload, isAhead] = [true, true];
    for (const { eventFixtureId } of this.nextFamilyEvents()) {
      this.getEventUserStats(eventFixtureId, forceReload, isAhead);
    }
  }

  private followChangesOfOthers(): void {
    this.socket
      .pushes('saveEvent')
      .subscribe((push) => runInBackground(this.applyPushedEvent(push, true), 'The calendar'));
    this.socket
      .pushes('pushEventUpdate')
      .subscribe((push) => runInBackground(this.applyPushedEvent(push, false), 'The calendar'));
    // Members of other teams see other events, so load all of them again.
    const { rightsChanged, teamsChanged } = inject(StoredContactsService);
    merge(rightsChanged, teamsChanged).subscribe(() => runInBackground(this.reSyncAll(), 'The calendar'));
  }

  /** Updates the calendar after somebody else has changed an event. With `persist`, the event is stored on the device. */
  private async applyPushedEvent(
    { eventFixture, originUuid }: { eventFixture?: EventFixture; originUuid?: string },
    persist: boolean,
  ): Promise<void> {
    const { addressBookId } = this.clubs.getCurrentClub();
    const isOwnChange = originUuid === this.socket.uuid;
    if (!eventFixture || isOwnChange || eventFixture.addressBookId !== addressBookId) return;

    const { eventFixtureId } = eventFixture;
    const needsNewAnswers = this.hasNewDayOrTeams(eventFixture);
    // The pushed event has the answer of the person who changed it, not that of the signed-in person. It also doesn't
    // say how many places are taken. So keep what is stored.
    const { spacesTaken } = this.findStoredEvent(eventFixtureId) ?? eventFixture;
    await this.mergeEvents([{ ...eventFixture, eventUserStatus: undefined, spacesTaken }], { persist });
    if (!persist || needsNewAnswers) {
      await this.getInviteData(eventFixtureId, true);
    }
  }

  /** Loads events again after answers from before a restart of the app were sent. */
  private reloadAnsweredEvents(): void {
    // The answers are sent one after another, so load the results once for all of them.
    this.pendingAnswers.sentInBackground
      .pipe(debounceTime(SENT_ANSWERS_DELAY_MS))
      .subscribe((sentAnswers = []) => {
        const eventIds = new Set(sentAnswers.map(({ eventFixtureId }) => eventFixtureId));
        if (!eventIds.size) return;

        const reloading = Promise.all([...eventIds].map((id) => this.reloadEvent(id)));
        const forgetAnswers = () => this.pendingAnswers.removeSentInBackground(sentAnswers);
        runInBackground(reloading.finally(forgetAnswers), 'The calendar');
      });
  }

  private async reloadEvent(eventFixtureId: number): Promise<void> {
    // The reply to an earlier request doesn't contain the change yet, so send a new request.
    const validFor = 0;
    await this.getEventFixture(eventFixtureId, validFor);
    await this.getInviteData(eventFixtureId, true);
  }

  /** The current value of `viewEvents`, or an empty list until the events are loaded. */
  get events(): EventFixture[] {
    return this.calendar.value ?? [];
  }

  /** Loads what has changed since the last sync, or since `time`. Returns false if that fails. */
  async wsEventFixtures(time?: number): Promise<boolean> {
    // Wait until the stored events have been read. Before that, all of them would seem to be missing.
    if (!this.areStoredEventsRead.value) {
      const eventsAreRead = this.areStoredEventsRead.pipe(filter(Boolean));
      await firstValueFrom(race(eventsAreRead, timer(STORED_EVENTS_TIMEOUT_MS)));
    }
    const { club } = this.clubs.getCurrentClub();
    const { lastSync } = this;
    if (lastSync?.club !== club) return this.startSync(time);

    const isRecent = lastSync.isRunning || Date.now() - lastSync.at < SHARED_SYNC_MS;
    return isRecent ? lastSync.done : this.startSync(time);
  }

  /**
   * Loads the whole calendar again, or only what has changed since `time`. The old events stay until the new ones have
   * arrived. Returns false if that fails.
   */
  async reSyncAll(time?: number): Promise<boolean> {
    const isClubLoaded = await firstValueFrom(this.store.clubIsLoaded);
    if (!isClubLoaded) return false;

    await this.lastSync?.done;
    this.lastSync = undefined;
    if (time !== undefined) return this.wsEventFixtures(time);
    const replacesCalendar = true;
    return this.startSync(Date.now() - CALENDAR_PAST_MS, replacesCalendar);
  }

  /**
   * Loads events from before the calendar's start, and keeps them until the app is closed. Returns how many there are,
   * or false if that fails.
   */
  async searchEarlier(years = 1): Promise<number | false> {
    if (this.isPuppet || !this.storedEvents.isLoaded) return false;

    const syncTimestamp = Date.now() - CALENDAR_PAST_MS - years * YEAR_MS;
    try {
      const { eventFixtures } = await this.socket.request('syncEvents', { syncTimestamp });
      const isMissing = ({ eventFixtureId }: EventFixture) => !this.storedEvents.findById(eventFixtureId);
      const earlierEvents = eventFixtures.filter((event) => isExistingEvent(event) && isMissing(event));
      await this.storedEvents.addPastEvents(earlierEvents);
      return earlierEvents.length;
    } catch (error) {
      return this.reportUnexpectedError(error);
    }
  }

  /**
   * Emits the event now and after every change. Emits undefined while it is being loaded, and false if it doesn't exist
   * for this person.
   */
  getEvent(
    eventFixtureId: number,
    forceReload = false,
    addressBookId?: number,
  ): Observable<EventFixture | false | undefined> {
    if (!eventFixtureId || eventFixtureId === -1) return of(undefined);

    const isOfOtherClub = !!addressBookId && addressBookId !== this.clubs.getCurrentClub().addressBookId;
    return combineLatest([
      this.eventUserMap.getClubCalendarEvents(),
      this.loadIfNeeded(eventFixtureId, forceReload, isOfOtherClub),
      this.viewEvents,
      this.pendingAnswers.changesByEvent,
    ]).pipe(
      map(([clubEvents, loadedEvent]) => {
        const event = this.findEvent(eventFixtureId, clubEvents);
        const isLoading = loadedEvent === undefined;
        const isHidden = isLoading && !!event && isWithheld(event);
        if (event && !isHidden) return event;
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
    const hasLeftCalendar = () => {
      const event = this.findEvent(eventFixtureId);
      return !!event && isWithheld(event);
    };
    const calendarChanges = merge(this.eventUserMap.getClubCalendarEvents(), this.viewEvents);
    return this.eventsLoadedReady.pipe(
      first(Boolean),
      switchMap(() => calendarChanges.pipe(map(hasLeftCalendar), distinctUntilChanged())),
      switchMap((hasLeft, index): Observable<LoadedEvent> => {
        const canUseStored = !forceReload && !this.isPuppet && !!this.findEvent(eventFixtureId);
        const isLoaded = index > 0 || canUseStored;
        if (isOfOtherClub || (isLoaded && !hasLeft)) return of(null);

        // The person may still see an event that has left their own calendar, so ask the server.
        const validFor = hasLeft ? 0 : EVENT_VALID_MS;
        return from(this.getEventFixture(eventFixtureId, validFor)).pipe(startWith(undefined));
      }),
      startWith<LoadedEvent>(undefined),
    );
  }

  /** Loads one event. Returns false if it doesn't exist for this person, or can't be loaded. */
  async getEventFixture(eventFixtureId: number, validFor = EVENT_VALID_MS): Promise<EventFixture | false> {
    try {
      const { eventFixture, requestedAt } = await this.requestEvent(eventFixtureId, validFor);
      const event = this.confirmedPlaces.applyToEvent(eventFixture, requestedAt);
      await this.mergeEvents([event], { knownOnly: true });
      return this.findEvent(eventFixtureId) ?? eventFixture;
    } catch (error) {
      return this.reportUnexpectedError(error);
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
    const requestedAt = this.requestCache.getSubject('getEventFixture', eventFixtureId).lastStart;
    const { eventFixture } = await request;
    return { eventFixture, requestedAt };
  }

  /** Updates the calendar with events that arrived together with something else. */
  mergeEvents(events: readonly EventFixture[], options?: MergeOptions): Promise<void> {
    return this.storedEvents.mergeEvents(events, options);
  }

  abstract getInviteData(eventFixtureId: number, forceReload?: boolean, isOpened?: boolean): Promise<boolean>;
  abstract getEventUserStats(eventFixtureId: number, forceReload?: boolean, isAhead?: boolean): void;

  /** The event as the app knows it, with answers that are still being sent. */
  findEvent(
    eventFixtureId: number,
    clubEvents = this.eventUserMap.clubCalendarEvents,
  ): EventFixture | undefined {
    const event = this.findStoredEvent(eventFixtureId, clubEvents);
    return event && this.pendingAnswers.applyToEvent(event);
  }

  /** The event without answers that are still being sent, because those are never stored. */
  protected findStoredEvent(
    eventFixtureId: number,
    clubEvents = this.eventUserMap.clubCalendarEvents,
  ): EventFixture | undefined {
    const ownEvent = this.storedEvents.findById(eventFixtureId);
    const isInOwnCalendar = ownEvent && !isWithheld(ownEvent);
    return isInOwnCalendar ? ownEvent : (clubEvents.get(eventFixtureId) ?? ownEvent);
  }

  /** Waits for the club's members, because the events refer to them. */
  protected waitForAddressBook(): Promise<boolean> {
    return firstValueFrom(this.addressBook.fullAddressBookReady.pipe(filter(Boolean)));
  }

  /** Logs an error, unless it is a request that has failed. Returns false, so that callers can return this result. */
  protected reportUnexpectedError(error: unknown): false {
    if (!(error instanceof RequestError)) {
      console.error('The calendar failed', error);
    }
    return false;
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
    await this.wsEventFixtures();
  }

  /** The next events to which somebody of the family is invited. */
  private nextFamilyEvents(): EventFixture[] {
    const yesterday = Date.now() - DAY_MS;
    const isFamilyInvited = ({ eventUsersData, eventUserStatus }: EventFixture) =>
      !!eventUsersData || !!eventUserStatus;
    return this.storedEvents.currentEvents
      .filter((event) => isFamilyInvited(event) && isExistingEvent(event) && event.startDate > yesterday)
      .slice(0, NEXT_EVENTS_COUNT);
  }

  /** Loads the invited people of the next events in advance, because coaches need them at grounds without a network. */
  private preloadInvited(club: string): void {
    const hasChangedClub = club !== this.clubs.getCurrentClub().club;
    if (hasChangedClub) return;

    const [forceReload, isAhead] = [false, true];
    for (const { eventFixtureId } of [...this.nextFamilyEvents(), ...this.recentMatchesWithoutInvited()]) {
      this.getEventUserStats(eventFixtureId, forceReload, isAhead);
    }
  }

  /** Last week's matches whose invited people aren't loaded yet. Many results are entered days after the match. */
  private recentMatchesWithoutInvited(): EventFixture[] {
    const weekAgo = Date.now() - 7 * DAY_MS;
    const yesterday = Date.now() - DAY_MS;
    const isRecentMatch = ({ eventType, startDate }: EventFixture) =>
      eventType === 'Fixture' && startDate > weekAgo && startDate <= yesterday;
    const lacksInvited = ({ eventUserStatus, eventUsersData }: EventFixture) =>
      !!eventUserStatus && !eventUsersData;
    return this.storedEvents.currentEvents
      .filter((event) => isRecentMatch(event) && lacksInvited(event) && isExistingEvent(event))
      .slice(-RECENT_MATCHES_COUNT);
  }

  private startSync(time?: number, replacesCalendar = false): Promise<boolean> {
    this.hasSyncFailed.next(false);
    const done = this.sync(time, replacesCalendar);
    const lastSync = { club: this.clubs.getCurrentClub().club, at: Date.now(), done, isRunning: true };
    this.lastSync = lastSync;
    void done.finally(() => {
      lastSync.isRunning = false;
    });
    return done;
  }

  private async sync(time: number | undefined, replacesCalendar: boolean): Promise<boolean> {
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
      return await this.loadChangedEvents(time, replacesCalendar);
    } catch (error) {
      const isRefused = error instanceof RequestError && error.reason === 'refused';
      if (isRefused && !this.storedEvents.isLoaded) {
        runInBackground(this.explainRefusal(), 'The calendar');
      }
      return this.reportUnexpectedError(error);
    }
  }

  /** Loads and stores the events that have changed. Returns false if the person changes to another club meanwhile. */
  private async loadChangedEvents(time: number | undefined, replacesCalendar: boolean): Promise<boolean> {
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
      this.eventUserMap.hasUsers(eventFixtureId),
    );
    if (replacesCalendar || !isLoaded) {
      await this.storedEvents.replaceCalendar(events);
    } else {
      await this.mergeEvents(events);
    }
    if (hasChangedClub()) return false;

    // Somebody may have answered in the meantime.
    for (const { eventFixtureId } of eventsWithInvited) {
      this.getEventUserStats(eventFixtureId, true);
    }
    setTimeout(() => this.preloadInvited(club), PRELOAD_DELAY_MS);
    // Store the time before the request, so that the next sync also brings what changed while the server answered.
    if (syncTimestamp <= knownUntil) {
      await this.store.setClubSyncTime(SyncTimeKey.eventFixturesSyncTime, false, requestedAt);
    }
    return true;
  }

  private async requestChangedEvents(syncTimestamp: number, requestedAt: number): Promise<EventFixture[]> {
    const request = this.socket.request('syncEvents', { syncTimestamp }, { noDuplicates: true });
    const [answer] = await Promise.all([request, this.waitForAddressBook()]);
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
   * Everything that changed up to this time is already on the device. `lastSyncAt` comes from the device's clock, which
   * may be fast. So if the newest change of a stored event is earlier, its time is used instead.
   */
  private lastKnownChange(lastSyncAt: number): number {
    const newestChange = Math.max(0, ...this.storedEvents.currentEvents.map(({ editedDate }) => editedDate));
    return newestChange ? Math.min(newestChange, lastSyncAt) : lastSyncAt;
  }

  /** Whether the event has moved to another day or to other teams, so that the known answers don't apply any more. */
  protected hasNewDayOrTeams({ eventFixtureId, startDate, contactLabelIds }: EventFixture): boolean {
    const storedEvent = this.findStoredEvent(eventFixtureId);
    if (!storedEvent?.eventUsersData) return false;

    const hasSameTeams = storedEvent.contactLabelIds.join() === contactLabelIds.join();
    return storedEvent.startDate !== startDate || !hasSameTeams;
  }
}
