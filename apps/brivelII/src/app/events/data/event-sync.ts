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
import { REACH } from './reach';
import { type Merge, StoredEventsService } from './stored-events.service';

/** After the start, home has the connection and the device to itself for this time. */
const PRELOAD_DELAY_MS = 2000;
/** How long a sync waits until the stored events are read. */
const STORED_EVENTS_TIMEOUT_MS = 10_000;
/** A second sync within this time would bring nothing new, so it shares the result of the first. */
const SHARED_SYNC_MS = 1000;
/** Answers from before a restart are sent one after another. After this pause, their results are loaded together. */
const SENT_ANSWERS_DELAY_MS = 1500;
const YEAR_MS = 365 * DAY_MS;
/** The number of upcoming events whose answers are kept up to date. */
const NEXT_EVENTS_COUNT = 30;
/** The number of last week's matches whose invited people are loaded in advance. */
const RECENT_MATCHES_COUNT = 5;
/** The server needs a moment to invite people who have bought a pass. */
const PASS_INVITATION_DELAY_MS = 1000;
/** After this time, a single event is loaded again. */
const EVENT_VALID_MS = 5000;

/** Loads the events of the current club, and applies what other devices change. */
export abstract class EventSync {
  protected readonly wss = inject(WebsocketService);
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
  private readonly register = inject(ClubRegisterService);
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
    this.pendingAnswers.answers,
  ]).pipe(map(([all, coming]) => all ?? coming?.map((event) => this.pendingAnswers.inEvent(event))));
  /** Whether the server has refused to send the events, and the device has none either. */
  readonly hasFailed = this.hasSyncFailed.asObservable();
  /** True once the club's stored events have been read. */
  readonly eventsLoadedReady = this.areStoredEventsRead.pipe(distinctUntilChanged());

  constructor() {
    combineLatest([this.storedEvents.events, this.pendingAnswers.answers]).subscribe(([events, answers]) =>
      this.calendar.next(answers.size ? events?.map((event) => this.pendingAnswers.inEvent(event)) : events),
    );
    this.store.clubIsLoaded.subscribe((isLoaded) => {
      this.areStoredEventsRead.next(false);
      if (isLoaded) {
        runInBackground(this.loadCalendar(), 'The calendar');
      }
    });
    const isConnected = this.wss.socketConnected.pipe(
      map((state) => state === 'isOpenWs'),
      distinctUntilChanged(),
    );
    combineLatest([this.eventsLoadedReady, isConnected]).subscribe((ready) => {
      if (ready.every(Boolean)) {
        this.reloadAnswers();
      }
    });
    this.wss.reconnected.subscribe(() => {
      if (this.areStoredEventsRead.value) {
        runInBackground(this.wsEventFixtures(), 'The calendar');
      }
    });
    this.wss
      .pushes('saveEvent')
      .subscribe((push) => runInBackground(this.applyPushedEvent(push, true), 'The calendar'));
    this.wss
      .pushes('pushEventUpdate')
      .subscribe((push) => runInBackground(this.applyPushedEvent(push, false), 'The calendar'));
    // Members of other teams see other events, so load all of them again.
    const { rightsChanged, teamsChanged } = inject(StoredContactsService);
    merge(rightsChanged, teamsChanged).subscribe(() => runInBackground(this.reSyncAll(), 'The calendar'));
    inject(PassProductUpdateService)
      .passProductPurchase.pipe(skip(1), delay(PASS_INVITATION_DELAY_MS))
      .subscribe(() => runInBackground(this.wsEventFixtures(), 'The calendar'));
    // The answers are sent one after another, so load the results once for all of them.
    this.pendingAnswers.settled.pipe(debounceTime(SENT_ANSWERS_DELAY_MS)).subscribe((settled = []) => {
      const ids = new Set(settled.map(({ eventFixtureId }) => eventFixtureId));
      if (!ids.size) return;
      const asked = Promise.all([...ids].map((id) => this.reloadEvent(id)));
      runInBackground(
        asked.finally(() => this.pendingAnswers.forget(settled)),
        'The calendar',
      );
    });
  }

  /** The current value of `viewEvents`, or an empty list until the events are loaded. */
  get events(): EventFixture[] {
    return this.calendar.value ?? [];
  }

  /** Loads what has changed since the last sync, or since `time`. Returns false if that fails. */
  async wsEventFixtures(time?: number): Promise<boolean> {
    // Wait until the stored events have been read. Before that, all of them would seem to be missing.
    if (!this.areStoredEventsRead.value) {
      await firstValueFrom(
        race(this.areStoredEventsRead.pipe(filter(Boolean)), timer(STORED_EVENTS_TIMEOUT_MS)),
      );
    }
    const { club } = this.clubs.getCurrentClub();
    const { lastSync } = this;
    const isRecent = lastSync?.isRunning || Date.now() - (lastSync?.at ?? 0) < SHARED_SYNC_MS;
    return lastSync?.club === club && isRecent ? lastSync.done : this.startSync(time);
  }

  /**
   * Loads the whole calendar again, or only what has changed since `time`. The old events stay until the new ones have
   * arrived. Returns false if that fails.
   */
  async reSyncAll(time?: number): Promise<boolean> {
    if (!(await firstValueFrom(this.store.clubIsLoaded))) return false;
    await this.lastSync?.done;
    this.lastSync = undefined;
    if (time !== undefined) return this.wsEventFixtures(time);
    return this.startSync(Date.now() - REACH, true);
  }

  /**
   * Loads events from before the calendar's start, and keeps them until the app is closed. Returns how many there are,
   * or false if that fails.
   */
  async searchEarlier(years = 1): Promise<number | false> {
    if (this.isPuppet || !this.storedEvents.isKnown) return false;
    try {
      const syncTimestamp = Date.now() - REACH - years * YEAR_MS;
      const { eventFixtures } = await this.wss.request('syncEvents', { syncTimestamp });
      const earlier = eventFixtures.filter(
        (event) => isExistingEvent(event) && !this.storedEvents.get(event.eventFixtureId),
      );
      await this.storedEvents.addEarlier(earlier);
      return earlier.length;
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
    force = false,
    addressBookId?: number,
  ): Observable<EventFixture | false | undefined> {
    if (!eventFixtureId || eventFixtureId === -1) return of(undefined);

    const elsewhere = !!addressBookId && addressBookId !== this.clubs.getCurrentClub().addressBookId;
    const isHidden = () => {
      const event = this.findEvent(eventFixtureId);
      return !!event && isWithheld(event);
    };
    const calendars = merge(this.eventUserMap.getClubCalendarEvents(), this.viewEvents);
    const asked = this.eventsLoadedReady.pipe(
      first(Boolean),
      switchMap(() => calendars.pipe(map(isHidden), distinctUntilChanged())),
      switchMap((isGone, times) => {
        const isKnown = times > 0 || (!force && !this.isPuppet && !!this.findEvent(eventFixtureId));
        if (elsewhere || (isKnown && !isGone)) return of(null);
        // The person may still see an event that has left their own calendar, so ask the server.
        const holds = isGone ? 0 : EVENT_VALID_MS;
        return from(this.getEventFixture(eventFixtureId, holds)).pipe(startWith(undefined));
      }),
      startWith(undefined),
    );
    const { answers } = this.pendingAnswers;
    return combineLatest([this.eventUserMap.getClubCalendarEvents(), asked, this.viewEvents, answers]).pipe(
      map(([events, answer]) => {
        const event = this.findEvent(eventFixtureId, events);
        if (event && !(answer === undefined && isWithheld(event))) return event;
        return answer ?? undefined;
      }),
      distinctUntilChanged(),
    );
  }

  /** Loads one event. Returns false if it doesn't exist for this person, or can't be loaded. */
  async getEventFixture(eventFixtureId: number, holds = EVENT_VALID_MS): Promise<EventFixture | false> {
    try {
      const { eventFixture, asked } = await this.requestEvent(eventFixtureId, holds);
      await this.mergeEvents([this.confirmedPlaces.applyToEvent(eventFixture, asked)], { knownOnly: true });
      return this.findEvent(eventFixtureId) ?? eventFixture;
    } catch (error) {
      this.reportUnexpectedError(error);
      return false;
    }
  }

  private async requestEvent(eventFixtureId: number, holds = EVENT_VALID_MS) {
    const answer = this.requestCache.request('getEventFixture', { eventFixtureId }, eventFixtureId, holds);
    const { lastStart: asked } = this.requestCache.getSubject('getEventFixture', eventFixtureId);
    return { ...(await answer), asked };
  }

  /** Updates the calendar with events that arrived together with something else. */
  mergeEvents(events: readonly EventFixture[], how?: Merge): Promise<void> {
    return this.storedEvents.merge(events, how);
  }

  abstract getInviteData(eventFixtureId: number, fresh?: boolean, isOpened?: boolean): Promise<boolean>;
  abstract getEventUserStats(eventFixtureId: number, force?: boolean, isAhead?: boolean): void;

  /** The event as the app knows it, with answers that are still being sent. */
  findEvent(eventFixtureId: number, others = this.eventUserMap.clubCalendarEvents): EventFixture | undefined {
    const event = this.findStoredEvent(eventFixtureId, others);
    return event && this.pendingAnswers.inEvent(event);
  }

  /** The event without answers that are still being sent, because those are never stored. */
  protected findStoredEvent(
    eventFixtureId: number,
    others = this.eventUserMap.clubCalendarEvents,
  ): EventFixture | undefined {
    const own = this.storedEvents.get(eventFixtureId);
    return own && !isWithheld(own) ? own : (others.get(eventFixtureId) ?? own);
  }

  /** Waits for the club's members, because the events refer to them. */
  protected waitForAddressBook(): Promise<boolean> {
    return firstValueFrom(this.addressBook.fullAddressBookReady.pipe(filter(Boolean)));
  }

  protected reportUnexpectedError(error: unknown): false {
    if (!(error instanceof RequestError)) {
      console.error('The calendar failed', error);
    }
    return false;
  }

  private async loadCalendar(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    const isHere = () => club === this.clubs.getCurrentClub().club;
    if (!this.isPuppet) {
      if (await this.storedEvents.loadComingWeeks()) {
        await this.firstView.waitBeforeLongLists();
      }
      if (!isHere()) return;
      await this.storedEvents.load();
    }
    this.areStoredEventsRead.next(true);
    await this.wsEventFixtures();
  }

  /** The next events to which somebody of the family is invited. */
  private nextFamilyEvents(): EventFixture[] {
    return this.storedEvents.list
      .filter(
        (event) =>
          (event.eventUsersData || event.eventUserStatus) &&
          isExistingEvent(event) &&
          event.startDate > Date.now() - DAY_MS,
      )
      .slice(0, NEXT_EVENTS_COUNT);
  }

  /**
   * Loads the answers to the next events again. They aren't part of a sync, because an answer doesn't change its event.
   */
  private reloadAnswers(): void {
    for (const { eventFixtureId } of this.nextFamilyEvents()) {
      this.getEventUserStats(eventFixtureId, true, true);
    }
  }

  /** Loads the invited people of the next events in advance, because coaches need them at grounds without a network. */
  private preloadInvited(club: string): void {
    if (club !== this.clubs.getCurrentClub().club) return;
    for (const { eventFixtureId } of [...this.nextFamilyEvents(), ...this.recentMatchesWithoutInvited()]) {
      this.getEventUserStats(eventFixtureId, false, true);
    }
  }

  /** Last week's matches whose invited people aren't loaded yet. Many results are entered days after the match. */
  private recentMatchesWithoutInvited(): EventFixture[] {
    const [from, until] = [Date.now() - 7 * DAY_MS, Date.now() - DAY_MS];
    const isLacking = (event: EventFixture) =>
      event.eventType === 'Fixture' &&
      !!event.eventUserStatus &&
      !event.eventUsersData &&
      isExistingEvent(event);
    return this.storedEvents.list
      .filter((event) => event.startDate > from && event.startDate <= until && isLacking(event))
      .slice(-RECENT_MATCHES_COUNT);
  }

  private startSync(time?: number, whole = false): Promise<boolean> {
    this.hasSyncFailed.next(false);
    const done = this.sync(time, whole);
    const lastSync = { club: this.clubs.getCurrentClub().club, at: Date.now(), done, isRunning: true };
    this.lastSync = lastSync;
    void done.finally(() => (lastSync.isRunning = false));
    return done;
  }

  private async sync(time?: number, whole = false): Promise<boolean> {
    try {
      await this.store.whenReady(StoreCollection.EVENT_FIXTURES);
      const { club } = this.clubs.getCurrentClub();
      if (this.isPuppet || this.register.isRegForm()) return false;
      // People whom the club has yet to accept have no events.
      if (isWaiting(this.account.getCurrentUser())) {
        if (!this.storedEvents.isKnown) {
          await this.storedEvents.replace([]);
        }
        return false;
      }
      const last = await this.store.getClubSyncTime(SyncTimeKey.eventFixturesSyncTime);
      if (club !== this.clubs.getCurrentClub().club) return false;
      const { isKnown } = this.storedEvents;
      const known = last && isKnown ? this.lastKnownChange(last) : Date.now() - REACH;
      const syncTimestamp = isKnown || whole ? (time ?? known) : known;
      const sent = Date.now();
      const asked = this.wss.request('syncEvents', { syncTimestamp }, { noDuplicates: true });
      const [answer] = await Promise.all([asked, this.waitForAddressBook()]);
      const eventFixtures = answer.eventFixtures.map((event) =>
        this.confirmedPlaces.applyToEvent(event, sent),
      );
      // Reading a long answer has already blocked the browser for a while.
      if (eventFixtures.length > 500) {
        await yieldToBrowser();
      }
      if (!isKnown && this.storedEvents.showComingWeeks(eventFixtures)) {
        await this.firstView.waitBeforeLongLists();
      }
      if (club !== this.clubs.getCurrentClub().club) return false;
      const seen = eventFixtures.filter(({ eventFixtureId }) => this.eventUserMap.hasUsers(eventFixtureId));
      if (whole || !isKnown) {
        await this.storedEvents.replace(eventFixtures);
      } else {
        await this.mergeEvents(eventFixtures);
      }
      if (club !== this.clubs.getCurrentClub().club) return false;
      // Somebody may have answered in the meantime.
      for (const { eventFixtureId } of seen) {
        this.getEventUserStats(eventFixtureId, true);
      }
      setTimeout(() => this.preloadInvited(club), PRELOAD_DELAY_MS);
      // Store the time before the request, so that the next sync also brings what changed while the server answered.
      if (syncTimestamp <= known) {
        await this.store.setClubSyncTime(SyncTimeKey.eventFixturesSyncTime, false, sent);
      }
      return true;
    } catch (error) {
      const isRefused = error instanceof RequestError && error.reason === 'refused';
      if (isRefused && !this.storedEvents.isKnown) {
        runInBackground(this.explainRefusal(), 'The calendar');
      }
      return this.reportUnexpectedError(error);
    }
  }

  /**
   * Finds out what a refusal means. People whom the club has yet to accept have no events, but for everybody else it is
   * an error.
   */
  private async explainRefusal(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    const person = await firstValueFrom(this.account.currentUser.pipe(filter(({ address }) => !!address)));
    if (club !== this.clubs.getCurrentClub().club) return;
    if (isWaiting(person)) {
      await this.storedEvents.replace([]);
    } else {
      this.hasSyncFailed.next(true);
    }
  }

  /**
   * The time up to which all changes are known. It is taken from the newest event, because that has the server's time
   * and not the device's. An event that was pushed may be newer than the last sync, and then that counts.
   */
  private lastKnownChange(lastSync: number): number {
    const newest = this.storedEvents.list.reduce((latest, { editedDate }) => Math.max(latest, editedDate), 0);
    return newest ? Math.min(newest, lastSync) : lastSync;
  }

  private async applyPushedEvent(
    push: { eventFixture?: EventFixture; originUuid?: string },
    persist: boolean,
  ): Promise<void> {
    const { eventFixture, originUuid } = push;
    const { addressBookId } = this.clubs.getCurrentClub();
    if (!eventFixture || originUuid === this.wss.uuid || eventFixture.addressBookId !== addressBookId) return;

    const { eventFixtureId } = eventFixture;
    const isForOthers = this.hasNewDayOrTeams(eventFixture);
    // A push contains the place of the person who caused it, and doesn't say how many places are taken. Keep both as
    // they are.
    const { spacesTaken } = this.findStoredEvent(eventFixtureId) ?? eventFixture;
    await this.mergeEvents([{ ...eventFixture, eventUserStatus: undefined, spacesTaken }], { persist });
    if (!persist || isForOthers) {
      await this.getInviteData(eventFixtureId, true);
    }
  }

  /** Whether the event has moved to another day or to other teams, so that the known answers don't apply any more. */
  protected hasNewDayOrTeams({ eventFixtureId, startDate, contactLabelIds }: EventFixture): boolean {
    const known = this.findStoredEvent(eventFixtureId);
    const isSame = known?.startDate === startDate && `${known.contactLabelIds}` === `${contactLabelIds}`;
    return !!known?.eventUsersData && !isSame;
  }

  private async reloadEvent(eventFixtureId: number): Promise<void> {
    // An answer that was requested before the change would undo it.
    await this.getEventFixture(eventFixtureId, 0);
    await this.getInviteData(eventFixtureId, true);
  }
}
