import { inject, Service } from '@angular/core';
import { injectLater } from '@app/platform/data/inject-later';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { runInBackground } from '@app/session/data/run-in-background';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService, type RequestOptions } from '@app/session/data/websocket.service';
import { MAX_EVENTS_PER_REQUEST, sellsTickets } from '@common/events';
import { MINUTE_MS } from '@common/time';
import { wait } from '@common/wait';
import type { EventUser, EventUserRequest, EventUsersData } from '@common/wire/events';
import type { EventInvoiceSummary } from '@common/wire/payments/invoices';
import { ConfirmedPlacesService } from './confirmed-places.service';
import { EventUserMapService } from './event-user-map.service';
import { replaceOrAddUser, updateUsers, withInvited, withInvoices } from './invited';
import { KnownEventsService } from './known-events.service';
import { StoredEventsService } from './stored-events.service';

/** Within this time, the invited people of an event are loaded only once. */
const INVITED_VALID_MS = 3000;
/** After this time, the invoices of an event are loaded again. */
const INVOICES_VALID_MS = MINUTE_MS;
/** How long a person who chooses among invited people waits for the server, if the device knows none of them. */
const FIRST_INVITED_TIMEOUT_MS = 5000;
/**
 * How long they wait if the device has an older list of the invited people. After that, the app shows the older list.
 */
const NEXT_INVITED_TIMEOUT_MS = 1500;
/** Each event's card requests its invited people. The requests within this time are sent as one. */
const COLLECTING_MS = 50;
/** Requests are collected for longer while the person scrolls, because more and more cards appear. */
const COLLECTING_WHILE_SCROLLING_MS = 500;
/** If new cards appear again within this time, the person is scrolling. */
const SCROLLING_MS = 3000;

export interface InviteeOptions {
  forceReload?: boolean;
  /** Whether the person has opened the event. Its managers can then see that they have viewed it. */
  isOpened?: boolean;
}

/** Loads the people who are invited to events, with their answers and payments, and stores them with the event. */
@Service()
export class EventInviteesService {
  private readonly clubs = inject(ClubService);
  private readonly requestCache = inject(SocketSubjectCacheService);
  private readonly confirmedPlaces = inject(ConfirmedPlacesService);
  private readonly toasts = inject(ToastService);
  private readonly knownEvents = inject(KnownEventsService);
  private readonly eventUserMap = inject(EventUserMapService);
  private readonly isPuppet = inject(EventPublishService).showPuppet();
  private readonly loader = inject(LoaderService);
  private readonly socket = inject(WebsocketService);
  private readonly storedEvents = inject(StoredEventsService);
  private readonly account = inject(UserAccountService);

  private readonly loadInvoicesService = injectLater(async () => {
    const { ClubInvoicesService } = await import('@app/payments/invoices/data/club-invoices.service');
    return ClubInvoicesService;
  });
  private readonly eventIdsToLoad = this.clubs.createClubState<Set<number>>();
  /** The events whose invited people a visible card needs. Those of other events are loaded in advance. */
  private readonly eventIdsOnScreen = new Set<number>();
  /** Events with too many invited people to load them in advance. */
  private readonly eventIdsWithLongLists = new Set<number>();
  private loadingTimer?: ReturnType<typeof setTimeout>;
  private lastLoadedAt = 0;

  /** Loads the invited people of one event. Returns false if that fails. */
  async loadInvitees(
    eventFixtureId: number,
    { forceReload = false, isOpened = false }: InviteeOptions = {},
  ): Promise<boolean> {
    const { lastStart } = this.requestCache.getSubject('eventFixtureUsers', eventFixtureId);
    const timeUntilReload = lastStart + INVITED_VALID_MS - Date.now();
    if (forceReload && timeUntilReload > 0) {
      await wait(timeUntilReload);
    }
    const fields = isOpened ? { eventFixtureId, isOpened } : { eventFixtureId };
    const request = this.requestCache.request('eventFixtureUsers', fields, eventFixtureId, INVITED_VALID_MS);
    const requestedAt = this.requestCache.getSubject('eventFixtureUsers', eventFixtureId).lastStart;
    try {
      const { eventUsers } = await request;
      const invited = this.confirmedPlaces.applyToInvited(eventFixtureId, eventUsers, requestedAt);
      await this.storeInviteeLists([[eventFixtureId, invited]]);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (error.reason === 'refused') {
        void this.toasts.presentToast('event.errorGettingInviteData');
      }
      return false;
    }
    const event = this.knownEvents.findEvent(eventFixtureId);
    if (event) {
      await this.loadPayments(eventFixtureId);
    }
    return true;
  }

  /**
   * Loads the invited people of an event soon, in one request with those of other events. Does nothing if they are
   * already loaded, unless `forceReload` is set. Set `isAhead` if no screen needs them yet. Then long lists aren't
   * loaded.
   */
  loadInviteesSoon(eventFixtureId: number, { forceReload = false, isAhead = false } = {}): void {
    // Check the stored event, too, because it may have lost its invited people since they were loaded.
    const isLoaded =
      this.eventUserMap.areInviteesLoaded(eventFixtureId) &&
      !!this.knownEvents.findStoredEvent(eventFixtureId)?.eventUsersData;
    const isTooLong = isAhead && this.eventIdsWithLongLists.has(eventFixtureId);
    if (this.isPuppet || isTooLong || (isLoaded && !forceReload)) return;

    if (!isAhead) {
      this.eventIdsOnScreen.add(eventFixtureId);
    }
    this.eventIdsToLoad.next(new Set([...(this.eventIdsToLoad.value ?? []), eventFixtureId]));
    const isScrolling = Date.now() - this.lastLoadedAt < SCROLLING_MS;
    const collectingTime = isScrolling ? COLLECTING_WHILE_SCROLLING_MS : COLLECTING_MS;
    this.loadingTimer ??= setTimeout(() => {
      this.loadingTimer = undefined;
      this.lastLoadedAt = Date.now();
      runInBackground(this.loadCollectedEvents(), 'The calendar');
    }, collectingTime);
  }

  /** Loads the invited people of all events for which they were requested since the last time. */
  private async loadCollectedEvents(): Promise<void> {
    const eventIds = [...(this.eventIdsToLoad.value ?? [])];
    this.eventIdsToLoad.next(undefined);
    if (!eventIds.length) return;

    const { club } = this.clubs.getCurrentClub();
    const idsOnScreen = new Set(eventIds.filter((id) => this.eventIdsOnScreen.delete(id)));
    const idsAhead = eventIds.filter((id) => !idsOnScreen.has(id));
    try {
      if (idsOnScreen.size) {
        await this.loadInviteesOfEvents([...idsOnScreen]);
      }
      if (idsAhead.length) {
        await this.loadInviteesOfEvents(idsAhead, { isAhead: true });
      }
    } catch (error) {
      const isTimeout = error instanceof RequestError && error.reason === 'late';
      const isSameClub = club === this.clubs.getCurrentClub().club;
      if (!isTimeout || !isSameClub) throw error;

      // Some cards still wait for these people, and nothing else would load them again.
      for (const id of eventIds) {
        this.loadInviteesSoon(id, { forceReload: true, isAhead: !idsOnScreen.has(id) });
      }
    }
  }

  async loadInviteesOrUseStored(eventFixtureId: number): Promise<EventUser[]> {
    const storedUsers = this.knownEvents.findStoredEvent(eventFixtureId)?.eventUsersData?.data;
    const isConnected = await this.loader.isConnected();
    if (!isConnected) return storedUsers ?? [];

    try {
      const timeLimit = storedUsers ? NEXT_INVITED_TIMEOUT_MS : FIRST_INVITED_TIMEOUT_MS;
      const usersByEvent = await this.loadInviteesOfEvents([eventFixtureId], { timeLimit });
      return usersByEvent.get(eventFixtureId) ?? [];
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return storedUsers ?? [];
    }
  }

  /** With `isAhead`, the server leaves out long lists. */
  async loadInviteesOfEvents(
    eventFixtureIds: number[],
    { isAhead = false, ...options }: RequestOptions & { isAhead?: boolean } = {},
  ): Promise<Map<number, EventUser[]>> {
    const usersByEvent = new Map<number, EventUser[]>();
    for (let start = 0; start < eventFixtureIds.length; start += MAX_EVENTS_PER_REQUEST) {
      const ids = eventFixtureIds.slice(start, start + MAX_EVENTS_PER_REQUEST);
      const requestedAt = Date.now();
      const fields = { eventFixtureIds: ids, ...(isAhead && { ahead: isAhead }) };
      const { eventUsersMap } = await this.socket.request('eventFixturesUsers', fields, options);
      for (const id of ids) {
        const users = eventUsersMap[id];
        const isLeftOut = !users && isAhead;
        if (isLeftOut) {
          this.eventIdsWithLongLists.add(id);
        } else {
          usersByEvent.set(id, this.confirmedPlaces.applyToInvited(id, users ?? [], requestedAt));
        }
      }
    }
    await this.storeInviteeLists([...usersByEvent]);
    return usersByEvent;
  }

  async loadPayments(eventFixtureId: number, { forceReload = false } = {}): Promise<boolean> {
    const event = this.knownEvents.findStoredEvent(eventFixtureId);
    const eventUsersData = event?.eventUsersData;
    if (!eventUsersData || !sellsTickets(event)) return false;
    if (!forceReload && hasRecentInvoices(eventUsersData)) return false;

    const invoices = await this.loadInvoicesService();
    const summaries = await invoices.getEventInvoiceSummary(eventFixtureId, forceReload);
    return !!summaries && this.storeInvoices(eventFixtureId, summaries);
  }

  /** Stores what the invoices of an event say. Returns false if the invited people aren't loaded yet. */
  async storeInvoices(eventFixtureId: number, summaries: EventInvoiceSummary[]): Promise<boolean> {
    const [summary] = summaries;
    const event = this.knownEvents.findStoredEvent(eventFixtureId);
    if (!event || !summary) return false;

    await this.storedEvents.mergeEvents([withInvoices(event, summary)], { knownOnly: true });
    const areInvitedLoaded = !!event.eventUsersData;
    return areInvitedLoaded;
  }

  async updateInvitees(eventFixtureId: number, changes: EventUser | Partial<EventUser>[]): Promise<void> {
    const event = this.knownEvents.findStoredEvent(eventFixtureId);
    const users = event?.eventUsersData?.data;
    if (!users) return;
    const changedUsers = Array.isArray(changes)
      ? updateUsers(users, changes)
      : replaceOrAddUser(users, changes);
    await this.storeInviteeLists([[eventFixtureId, changedUsers]]);
  }

  /** Stores what the server says about a person at an event, such as a new answer. */
  async storeInvitee(eventUser: EventUser): Promise<void> {
    this.confirmedPlaces.addPlace(eventUser);
    const { eventFixtureId, userAccountId } = eventUser;
    const event = this.knownEvents.findStoredEvent(eventFixtureId);
    if (!event) return;

    const invited = event.eventUsersData?.data;
    const isSignedInPerson = userAccountId === this.account.getCurrentUser().userAccountId;
    if (invited) {
      await this.storeInviteeLists([[eventFixtureId, replaceOrAddUser(invited, eventUser)]]);
    } else if (isSignedInPerson) {
      await this.storedEvents.mergeEvents([{ ...event, eventUserStatus: eventUser }], { knownOnly: true });
    }
  }

  async removeInvitee(person: EventUserRequest): Promise<void> {
    this.confirmedPlaces.removePlace(person);
    const { eventFixtureId, targetUserAccountId } = person;
    const invited = this.knownEvents.findStoredEvent(eventFixtureId)?.eventUsersData?.data;
    if (invited) {
      const others = invited.filter(({ userAccountId }) => userAccountId !== targetUserAccountId);
      await this.storeInviteeLists([[eventFixtureId, others]]);
    }
  }

  private async storeInviteeLists(
    usersByEvent: [eventFixtureId: number, users: EventUser[]][],
  ): Promise<void> {
    const signedInId = this.account.getCurrentUser().userAccountId;
    this.eventUserMap.updateMap(usersByEvent);
    const changedEvents = usersByEvent.flatMap(([eventFixtureId, users]) => {
      const event = this.knownEvents.findStoredEvent(eventFixtureId);
      return event ? [withInvited(event, users, signedInId)] : [];
    });
    if (changedEvents.length) {
      await this.storedEvents.mergeEvents(changedEvents, { knownOnly: true });
    }
  }
}

function hasRecentInvoices({ paymentData, paymentDataLastUpdated = 0 }: EventUsersData): boolean {
  return !!paymentData && Date.now() - paymentDataLastUpdated < INVOICES_VALID_MS;
}
