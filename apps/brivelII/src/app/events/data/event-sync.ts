import { inject } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { StoredContactsService } from '@app/contacts/data/stored-contacts.service';
import { PassProductUpdateService } from '@app/payments/products/data/pass-product-update.service';
import { ToastService } from '@app/platform/data/toast.service';
import { yieldToBrowser } from '@app/platform/data/yield-to-browser';
import { ClubRegisterService } from '@app/registration/data/club-register.service';
import { ClubService } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { quietly } from '@app/session/data/quietly';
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

/** So long home has the line and the device for itself. */
const AFTER_START = 2000;
/** So long a sync waits for what is stored. */
const PATIENCE = 10_000;
/** A second sync within this time would bring nothing. */
const SYNC_PAUSE = 1000;
/** Answers from before a restart are asked about together. */
const SETTLED = 1500;
const YEAR = 365 * DAY_MS;
/** So many of the coming events are kept up to date with who answered. */
const SOON = 30;
/** And so many of last week's matches. */
const FEW = 5;
/** The server needs a moment to invite who bought a pass. */
const AFTER_PURCHASE = 1000;
/** A single event is asked for again after this time. */
const EVENT_HOLDS = 5000;

/** The events of the current club: their sync, and what other devices do to them. */
export abstract class EventSync {
  protected readonly wss = inject(WebsocketService);
  protected readonly toasts = inject(ToastService);
  protected readonly clubs = inject(ClubService);
  protected readonly addressBook = inject(AddressBookService);
  protected readonly eums = inject(EventUserMapService);
  protected readonly stored = inject(StoredEventsService);
  protected readonly pending = inject(PendingAnswersService);
  protected readonly confirmed = inject(ConfirmedPlacesService);
  protected readonly bsms = inject(SocketSubjectCacheService);
  protected readonly store = inject(StoreWorkerAdapterService);
  protected readonly account = inject(UserAccountService);
  private readonly crs = inject(ClubRegisterService);
  private readonly firstView = inject(FirstViewService);
  protected readonly headless = inject(EventPublishService).showPuppet();

  private readonly shown = this.clubs.createClubState<EventFixture[]>();
  private readonly loaded = new BehaviorSubject(false);
  private readonly failed = this.clubs.createClubState<boolean>();
  private lastSync?: { club: string; at: number; done: Promise<boolean>; isRunning: boolean };

  /**
   * The person's events in the order of their start, the deleted ones too (ask `isLiveEvent`), with answers that are
   * still on their way. Undefined until they are known.
   */
  readonly viewEvents: Observable<EventFixture[] | undefined> = this.shown.asObservable();
  /** The same, and until they are known those of the coming weeks. */
  readonly comingEvents: Observable<EventFixture[] | undefined> = combineLatest([
    this.shown,
    this.stored.comingWeeks,
    this.pending.answers,
  ]).pipe(map(([all, coming]) => all ?? coming?.map((event) => this.pending.inEvent(event))));
  /** The server refused to tell the events, and the device knows none. */
  readonly hasFailed = this.failed.asObservable();
  /** True once the club's stored events are there. */
  readonly eventsLoadedReady = this.loaded.pipe(distinctUntilChanged());

  constructor() {
    combineLatest([this.stored.events, this.pending.answers]).subscribe(([events, answers]) =>
      this.shown.next(answers.size ? events?.map((event) => this.pending.inEvent(event)) : events),
    );
    this.store.clubIsLoaded.subscribe((isLoaded) => {
      this.loaded.next(false);
      if (isLoaded) {
        quietly(this.load(), 'The calendar');
      }
    });
    const isConnected = this.wss.socketConnected.pipe(
      map((state) => state === 'isOpenWs'),
      distinctUntilChanged(),
    );
    combineLatest([this.eventsLoadedReady, isConnected]).subscribe((ready) => {
      if (ready.every(Boolean)) {
        this.refreshPeople();
      }
    });
    this.wss.reconnected.subscribe(() => {
      if (this.loaded.value) {
        quietly(this.wsEventFixtures(), 'The calendar');
      }
    });
    this.wss.pushes('saveEvent').subscribe((push) => quietly(this.hear(push, true), 'The calendar'));
    this.wss.pushes('pushEventUpdate').subscribe((push) => quietly(this.hear(push, false), 'The calendar'));
    // Other teams are other events to know, and those of a team that was left are gone.
    const { rightsChanged, teamsChanged } = inject(StoredContactsService);
    merge(rightsChanged, teamsChanged).subscribe(() => quietly(this.reSyncAll(), 'The calendar'));
    inject(PassProductUpdateService)
      .passProductPurchase.pipe(skip(1), delay(AFTER_PURCHASE))
      .subscribe(() => quietly(this.wsEventFixtures(), 'The calendar'));
    // They leave the device one after another.
    this.pending.settled.pipe(debounceTime(SETTLED)).subscribe((settled = []) => {
      const ids = new Set(settled.map(({ eventFixtureId }) => eventFixtureId));
      if (!ids.size) return;
      const asked = Promise.all([...ids].map((id) => this.refresh(id)));
      quietly(
        asked.finally(() => this.pending.forget(settled)),
        'The calendar',
      );
    });
  }

  /** The events as they are now; empty until they are known. */
  get events(): EventFixture[] {
    return this.shown.value ?? [];
  }

  /** Brings what changed, since `time` if one is given. False when the server couldn't be asked. */
  async wsEventFixtures(time?: number): Promise<boolean> {
    // Before the device's own events are read, everything would seem to be missing.
    if (!this.loaded.value) {
      await firstValueFrom(race(this.loaded.pipe(filter(Boolean)), timer(PATIENCE)));
    }
    const { club } = this.clubs.getCurrentClub();
    const { lastSync } = this;
    const isRecent = lastSync?.isRunning || Date.now() - (lastSync?.at ?? 0) < SYNC_PAUSE;
    return lastSync?.club === club && isRecent ? lastSync.done : this.start(time);
  }

  /**
   * Fetches the whole calendar afresh, or what changed since `time`. The events stay until the new ones are there.
   * False when the server couldn't be asked.
   */
  async reSyncAll(time?: number): Promise<boolean> {
    if (!(await firstValueFrom(this.store.clubIsLoaded))) return false;
    await this.lastSync?.done;
    this.lastSync = undefined;
    if (time !== undefined) return this.wsEventFixtures(time);
    return this.start(Date.now() - REACH, true);
  }

  /**
   * Looks further back than the calendar reaches. What is found stays as long as the app runs. Answers with how many
   * events those are, or false when the server couldn't be asked.
   */
  async searchEarlier(years = 1): Promise<number | false> {
    if (this.headless || !this.stored.isKnown) return false;
    try {
      const syncTimestamp = Date.now() - REACH - years * YEAR;
      const { eventFixtures } = await this.wss.request('syncEvents', { syncTimestamp });
      const earlier = eventFixtures.filter(
        (event) => isExistingEvent(event) && !this.stored.get(event.eventFixtureId),
      );
      await this.stored.addEarlier(earlier);
      return earlier.length;
    } catch (error) {
      return this.giveUp(error);
    }
  }

  /** The event, now and after every change: undefined while it is looked for, false when there is none for the person. */
  getEvent(
    eventFixtureId: number,
    force = false,
    addressBookId?: number,
  ): Observable<EventFixture | false | undefined> {
    if (!eventFixtureId || eventFixtureId === -1) return of(undefined);

    const elsewhere = !!addressBookId && addressBookId !== this.clubs.getCurrentClub().addressBookId;
    const isHidden = () => {
      const event = this.find(eventFixtureId);
      return !!event && isWithheld(event);
    };
    const calendars = merge(this.eums.getClubCalendarEvents(), this.viewEvents);
    const asked = this.eventsLoadedReady.pipe(
      first(Boolean),
      switchMap(() => calendars.pipe(map(isHidden), distinctUntilChanged())),
      switchMap((isGone, times) => {
        const isKnown = times > 0 || (!force && !this.headless && !!this.find(eventFixtureId));
        if (elsewhere || (isKnown && !isGone)) return of(null);
        // What has left their calendar may still be the person's to see.
        const holds = isGone ? 0 : EVENT_HOLDS;
        return from(this.getEventFixture(eventFixtureId, holds)).pipe(startWith(undefined));
      }),
      startWith(undefined),
    );
    const { answers } = this.pending;
    return combineLatest([this.eums.getClubCalendarEvents(), asked, this.viewEvents, answers]).pipe(
      map(([events, answer]) => {
        const event = this.find(eventFixtureId, events);
        if (event && !(answer === undefined && isWithheld(event))) return event;
        return answer ?? undefined;
      }),
      distinctUntilChanged(),
    );
  }

  /** Asks the server for one event. False when there is none for the person. */
  async getEventFixture(eventFixtureId: number, holds = EVENT_HOLDS): Promise<EventFixture | false> {
    try {
      const { eventFixture, asked } = await this.ask(eventFixtureId, holds);
      await this.mergeEvents([this.confirmed.inEvent(eventFixture, asked)], { knownOnly: true });
      return this.find(eventFixtureId) ?? eventFixture;
    } catch (error) {
      this.giveUp(error);
      return false;
    }
  }

  private async ask(eventFixtureId: number, holds = EVENT_HOLDS) {
    const answer = this.bsms.request('getEventFixture', { eventFixtureId }, eventFixtureId, holds);
    const { lastStart: asked } = this.bsms.getSubject('getEventFixture', eventFixtureId);
    return { ...(await answer), asked };
  }

  /** For events that came with something else. */
  mergeEvents(events: readonly EventFixture[], how?: Merge): Promise<void> {
    return this.stored.merge(events, how);
  }

  abstract getInviteData(eventFixtureId: number, fresh?: boolean, isOpened?: boolean): Promise<boolean>;
  abstract getEventUserStats(eventFixtureId: number, force?: boolean, isAhead?: boolean): void;

  /** The event as it is known now. */
  find(eventFixtureId: number, others = this.eums.clubCalendarEvents): EventFixture | undefined {
    const event = this.known(eventFixtureId, others);
    return event && this.pending.inEvent(event);
  }

  /** The event without the answers that are on their way: those are never stored. */
  protected known(eventFixtureId: number, others = this.eums.clubCalendarEvents): EventFixture | undefined {
    const own = this.stored.get(eventFixtureId);
    return own && !isWithheld(own) ? own : (others.get(eventFixtureId) ?? own);
  }

  /** The members go before the events, which name them. */
  protected bookIsReady(): Promise<boolean> {
    return firstValueFrom(this.addressBook.fullAddressBookReady.pipe(filter(Boolean)));
  }

  protected giveUp(error: unknown): false {
    if (!(error instanceof RequestError)) {
      console.error('The calendar failed', error);
    }
    return false;
  }

  private async load(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    const isHere = () => club === this.clubs.getCurrentClub().club;
    if (!this.headless) {
      if (await this.stored.loadComingWeeks()) {
        await this.firstView.passed();
      }
      if (!isHere()) return;
      await this.stored.load();
    }
    this.loaded.next(true);
    await this.wsEventFixtures();
  }

  /** Of the family, the next ones. */
  private coming(): EventFixture[] {
    return this.stored.list
      .filter(
        (event) =>
          (event.eventUsersData || event.eventUserStatus) &&
          isExistingEvent(event) &&
          event.startDate > Date.now() - DAY_MS,
      )
      .slice(0, SOON);
  }

  /** An answer changes no event, so what others answered meanwhile comes with no sync. */
  private refreshPeople(): void {
    for (const { eventFixtureId } of this.coming()) {
      this.getEventUserStats(eventFixtureId, true, true);
    }
  }

  /** A coach needs them at a ground without a network, also of what was planned since the last start. */
  private learnPeople(club: string): void {
    if (club !== this.clubs.getCurrentClub().club) return;
    for (const { eventFixtureId } of [...this.coming(), ...this.justPlayed()]) {
      this.getEventUserStats(eventFixtureId, false, true);
    }
  }

  /** Results are often written down days later. What was known of the people before stays that long anyway. */
  private justPlayed(): EventFixture[] {
    const [from, until] = [Date.now() - 7 * DAY_MS, Date.now() - DAY_MS];
    const isLacking = (event: EventFixture) =>
      event.eventType === 'Fixture' &&
      !!event.eventUserStatus &&
      !event.eventUsersData &&
      isExistingEvent(event);
    return this.stored.list
      .filter((event) => event.startDate > from && event.startDate <= until && isLacking(event))
      .slice(-FEW);
  }

  private start(time?: number, whole = false): Promise<boolean> {
    this.failed.next(false);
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
      if (this.headless || this.crs.isRegForm()) return false;
      // Who waits to be let in has none.
      if (isWaiting(this.account.getCurrentUser())) {
        if (!this.stored.isKnown) {
          await this.stored.replace([]);
        }
        return false;
      }
      const last = await this.store.getClubSyncTime(SyncTimeKey.eventFixturesSyncTime);
      if (club !== this.clubs.getCurrentClub().club) return false;
      const { isKnown } = this.stored;
      const known = last && isKnown ? this.knownUntil(last) : Date.now() - REACH;
      const syncTimestamp = isKnown || whole ? (time ?? known) : known;
      const sent = Date.now();
      const asked = this.wss.request('syncEvents', { syncTimestamp }, { noDuplicates: true });
      const [answer] = await Promise.all([asked, this.bookIsReady()]);
      const eventFixtures = answer.eventFixtures.map((event) => this.confirmed.inEvent(event, sent));
      // To read a long answer is work enough for one task.
      if (eventFixtures.length > 500) {
        await yieldToBrowser();
      }
      if (!isKnown && this.stored.showComingWeeks(eventFixtures)) {
        await this.firstView.passed();
      }
      if (club !== this.clubs.getCurrentClub().club) return false;
      const seen = eventFixtures.filter(({ eventFixtureId }) => this.eums.hasUsers(eventFixtureId));
      if (whole || !isKnown) {
        await this.stored.replace(eventFixtures);
      } else {
        await this.mergeEvents(eventFixtures);
      }
      if (club !== this.clubs.getCurrentClub().club) return false;
      // Somebody may have answered.
      for (const { eventFixtureId } of seen) {
        this.getEventUserStats(eventFixtureId, true);
      }
      setTimeout(() => this.learnPeople(club), AFTER_START);
      // What changed while the server answered comes with the next sync.
      if (syncTimestamp <= known) {
        await this.store.setClubSyncTime(SyncTimeKey.eventFixturesSyncTime, false, sent);
      }
      return true;
    } catch (error) {
      const isRefused = error instanceof RequestError && error.reason === 'refused';
      if (isRefused && !this.stored.isKnown) {
        quietly(this.explainRefusal(), 'The calendar');
      }
      return this.giveUp(error);
    }
  }

  /** Whom the club has yet to accept has no events; of others' events nobody could say anything. */
  private async explainRefusal(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    const person = await firstValueFrom(this.account.currentUser.pipe(filter(({ address }) => !!address)));
    if (club !== this.clubs.getCurrentClub().club) return;
    if (isWaiting(person)) {
      await this.stored.replace([]);
    } else {
      this.failed.next(true);
    }
  }

  /** The server's clock counts, so the newest event does, unless it came by itself, ahead of others. */
  private knownUntil(lastSync: number): number {
    const newest = this.stored.list.reduce((latest, { editedDate }) => Math.max(latest, editedDate), 0);
    return newest ? Math.min(newest, lastSync) : lastSync;
  }

  private async hear(
    push: { eventFixture?: EventFixture; originUuid?: string },
    persist: boolean,
  ): Promise<void> {
    const { eventFixture, originUuid } = push;
    const { addressBookId } = this.clubs.getCurrentClub();
    if (!eventFixture || originUuid === this.wss.uuid || eventFixture.addressBookId !== addressBookId) return;

    const { eventFixtureId } = eventFixture;
    const isForOthers = this.isForOthers(eventFixture);
    // Whose place it names is that of who caused the push, and how many are gone isn't said to all at once.
    const { spacesTaken } = this.known(eventFixtureId) ?? eventFixture;
    await this.mergeEvents([{ ...eventFixture, eventUserStatus: undefined, spacesTaken }], { persist });
    if (!persist || isForOthers) {
      await this.getInviteData(eventFixtureId, true);
    }
  }

  /** What people answered was for another day, or others are asked by now. */
  protected isForOthers({ eventFixtureId, startDate, contactLabelIds }: EventFixture): boolean {
    const known = this.known(eventFixtureId);
    const isSame = known?.startDate === startDate && `${known.contactLabelIds}` === `${contactLabelIds}`;
    return !!known?.eventUsersData && !isSame;
  }

  private async refresh(eventFixtureId: number): Promise<void> {
    // An answer from before the change arrived would take it back.
    await this.getEventFixture(eventFixtureId, 0);
    await this.getInviteData(eventFixtureId, true);
  }
}
