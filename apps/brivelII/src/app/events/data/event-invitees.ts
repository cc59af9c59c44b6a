import { inject } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { injectLater } from '@app/platform/data/inject-later';
import { LoaderService } from '@app/platform/data/loader.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { runInBackground } from '@app/session/data/quietly';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, type RequestOptions } from '@app/session/data/websocket.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { MAX_EVENTS_PER_REQUEST, isCancelled, sellsTickets } from '@common/events';
import { MINUTE_MS } from '@common/time';
import { wait } from '@common/wait';
import type { ContactLabel } from '@common/wire/contacts';
import type {
  EventFixture,
  EventRoleFields,
  EventType,
  EventUser,
  EventUserRequest,
  EventUsersData,
} from '@common/wire/events';
import type { EventInvoiceSummary } from '@common/wire/payments/invoices';
import type { Reply, Request } from '@common/wire/wire';
import { EventSync } from './event-sync';
import { InviteNewsService } from './invite-news.service';
import { replaceOrAddUser, updateUsers, withInvited, withInvoices, withOtherSelections } from './invited';
import { isAnswerMethod } from './pending-answers.service';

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
/** A pencil before the name of an event for which somebody is only in the draft team. */
const DRAFT_MARK = '<i>\u{1F4DD}</i> ';

/** The requests that change one person's entry in the list of invited people, and return the new entry. */
type InvitedUserMethod =
  | 'selectForEvent'
  | 'draftForEvent'
  | 'dropFromEvent'
  | 'setEventUserType'
  | 'userPosition'
  | 'addEventFixtureUser'
  | 'removeEventFixtureUser';

/** The people who are invited to events, with their answers and selections. */
export abstract class EventInvitees extends EventSync {
  protected readonly userActions = inject(UserActionService);
  private readonly loadInvoicesService = injectLater(async () => {
    const { ClubInvoicesService } = await import('@app/payments/invoices/data/club-invoices.service');
    return ClubInvoicesService;
  });
  private readonly news = inject(InviteNewsService);
  private readonly loader = inject(LoaderService);
  protected readonly dates = inject(DateTimeService);

  private readonly eventIdsToLoad = this.clubs.createClubState<Set<number>>();
  /** The events whose invited people a visible card needs. Those of other events are loaded in advance. */
  private readonly eventIdsOnScreen = new Set<number>();
  /** Events with too many invited people to load them in advance. */
  private readonly eventIdsWithLongLists = new Set<number>();
  private readonly storeEventUser = (eventUser: EventUser) => this.respondToEvent(eventUser);
  private loadingTimer?: ReturnType<typeof setTimeout>;
  private lastLoadedAt = 0;

  /**
   * Loads the invited people of one event. If `isOpened` is set, the event's managers can see that the person has
   * viewed it.
   */
  async getInviteData(eventFixtureId: number, forceReload = false, isOpened = false): Promise<boolean> {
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
      await this.storeInvited([[eventFixtureId, invited]]);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (error.reason === 'refused') {
        void this.toasts.presentToast('event.errorGettingInviteData');
      }
      return false;
    }
    const event = this.findEvent(eventFixtureId);
    if (event) {
      await this.checkPaymentData(event);
    }
    return true;
  }

  /**
   * Loads the invited people of an event soon, in one request with those of other events. Does nothing if they are
   * already loaded, unless `forceReload` is set. Set `isAhead` if no screen needs them yet. Then long lists aren't
   * loaded.
   */
  getEventUserStats(eventFixtureId: number, forceReload = false, isAhead = false): void {
    // Check the stored event, too, because it may have lost its invited people since they were loaded.
    const isLoaded =
      this.eventUserMap.hasUsers(eventFixtureId) && !!this.findStoredEvent(eventFixtureId)?.eventUsersData;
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
        await this.getEventFixturesUsers([...idsOnScreen]);
      }
      if (idsAhead.length) {
        await this.getEventFixturesUsers(idsAhead, {}, true);
      }
    } catch (error) {
      const isTimeout = error instanceof RequestError && error.reason === 'late';
      const isSameClub = club === this.clubs.getCurrentClub().club;
      if (!isTimeout || !isSameClub) throw error;

      // Some cards still wait for these people, and nothing else would load them again.
      for (const id of eventIds) {
        this.getEventUserStats(id, true, !idsOnScreen.has(id));
      }
    }
  }

  /** Loads the invited people. Without an answer in time, returns those that are stored on the device. */
  async loadInvitedOrStored(eventFixtureId: number): Promise<EventUser[]> {
    const storedUsers = this.findStoredEvent(eventFixtureId)?.eventUsersData?.data;
    const isConnected = await this.loader.isConnected();
    if (!isConnected) return storedUsers ?? [];

    try {
      const timeLimit = storedUsers ? NEXT_INVITED_TIMEOUT_MS : FIRST_INVITED_TIMEOUT_MS;
      const usersByEvent = await this.getEventFixturesUsers([eventFixtureId], { timeLimit });
      return usersByEvent.get(eventFixtureId) ?? [];
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return storedUsers ?? [];
    }
  }

  /**
   * Loads the invited people of several events, by the event's id. Fails if the server doesn't answer. With `isAhead`,
   * the server leaves out long lists.
   */
  async getEventFixturesUsers(
    eventFixtureIds: number[],
    options?: RequestOptions,
    isAhead = false,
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
    await this.storeInvited([...usersByEvent]);
    return usersByEvent;
  }

  /**
   * Sends a person's answer, or deletes it if the answer is null. It is shown at once, and waits on the device for a
   * network. If the server refuses, the answer is removed, the person is told, and this returns null.
   */
  async saveResponseToEvent(
    { eventFixtureId, userAccountId, responseType, responseMessage }: EventUser,
    sendPush = false,
  ): Promise<EventUser | null> {
    const fields = {
      eventFixtureId,
      targetUserAccountId: userAccountId,
      responseType,
      responseMessage,
      sendPush,
    };
    const errorTitle = responseType ? undefined : 'event.wentWrong';
    return this.sendAnswer('respondToEvent', fields, errorTitle);
  }

  /**
   * Confirms that a selected person will play. Without a network, it waits on the device. Returns null if the server
   * refuses.
   */
  acknowledgeSelection(eventFixtureId: number, targetUserAccountId: number): Promise<EventUser | null> {
    return this.sendAnswer('acknowledgeSelection', { eventFixtureId, targetUserAccountId });
  }

  // The following methods change one member's entry in the list of invited people, and return the new entry. If the
  // server refuses, they show the reason and return false.

  selectForEvent(
    eventFixtureId: number,
    targetUserAccountId: number,
    notifyUser: boolean,
    position = '',
    options: RequestOptions = {},
  ) {
    const fields = { eventFixtureId, targetUserAccountId, notifyUser, position };
    return this.changeInvitedUser('selectForEvent', fields, options);
  }

  draftForEvent(
    eventFixtureId: number,
    targetUserAccountId: number,
    remove: boolean,
    notifyUser: boolean,
    position = '',
    options: RequestOptions = {},
  ) {
    const fields = { eventFixtureId, targetUserAccountId, delete: remove, notifyUser, position };
    return this.changeInvitedUser('draftForEvent', fields, options);
  }

  dropFromEvent(
    eventFixtureId: number,
    targetUserAccountId: number,
    notifyUser: boolean,
    options: RequestOptions = {},
  ) {
    return this.changeInvitedUser(
      'dropFromEvent',
      { eventFixtureId, targetUserAccountId, notifyUser },
      options,
    );
  }

  setEventUserType(eventFixtureId: number, targetUserAccountId: number, fields: EventRoleFields) {
    const role = { eventFixtureId, targetUserAccountId, ...fields };
    return this.changeInvitedUser('setEventUserType', role, { persisted: true });
  }

  userPosition(eventFixtureId: number, targetUserAccountId: number, position: string) {
    const place = { eventFixtureId, targetUserAccountId, position };
    return this.changeInvitedUser('userPosition', place, { persisted: true });
  }

  addEventFixtureUser(eventFixtureId: number, targetUserAccountId: number, sendPrompts: boolean) {
    const guest = { eventFixtureId, targetUserAccountId, sendPrompts };
    return this.changeInvitedUser('addEventFixtureUser', guest, { persisted: true });
  }

  removeEventFixtureUser(eventFixtureId: number, targetUserAccountId: number) {
    return this.changeInvitedUser('removeEventFixtureUser', { eventFixtureId, targetUserAccountId });
  }

  /** Publishes the selected team. */
  async confirmTeam(eventFixtureId: number): Promise<EventFixture | false> {
    const answer = await toastOnError(this.toasts, this.socket.request('teamConfirmed', { eventFixtureId }));
    if (!answer) return false;

    this.userActions.recordOnce('selectedTeam');
    await this.mergeEvents([answer.eventFixture]);
    return this.findEvent(eventFixtureId) ?? answer.eventFixture;
  }

  /**
   * Invites the teams again, either for the given events or for all upcoming ones of these types and teams. Returns the
   * people who are now invited to the first event.
   */
  async resetEventUsers(
    eventFixtureId: number,
    eventFixtureIds?: number[],
    eventTypes?: EventType[],
    contactLabelIds?: number[],
  ): Promise<EventUser[] | false> {
    const fields = { eventFixtureIds, eventTypes, contactLabelIds };
    const answer = await toastOnError(this.toasts, this.socket.request('resetEventUsers', fields));
    if (!answer) return false;

    const loadingUsers = this.getEventFixturesUsers(answer.eventFixtureIds);
    const usersByEvent = await toastOnError(this.toasts, loadingUsers);
    return usersByEvent ? (usersByEvent.get(eventFixtureId) ?? []) : false;
  }

  /** Adds the other events of that day for which people are selected. The invited people have to be loaded before. */
  async getPlayerSelectionData(event: EventFixture, labels: ContactLabel[]): Promise<EventFixture | false> {
    const { eventFixtureId } = event;
    try {
      const selections = await this.socket.request('getPlayerSelection', { eventFixtureId });
      const storedEvent = this.findStoredEvent(eventFixtureId) ?? event;
      if (!storedEvent.eventUsersData) return false;

      const eventWithSelections = this.processOtherSelectionData({
        ...storedEvent,
        eventUsersData: {
          ...storedEvent.eventUsersData,
          selectionDataLastUpdated: Date.now(),
          otherSelectionData: this.otherSelectionTexts(eventFixtureId, selections, labels),
        },
      });
      await this.mergeEvents([eventWithSelections], { knownOnly: true });
      return eventWithSelections;
    } catch (error) {
      return this.reportUnexpectedError(error);
    }
  }

  /** Texts for the other events of that day, by the id of the member who is selected or in the draft team. */
  private otherSelectionTexts(
    eventFixtureId: number,
    { selectedSameDay = {}, draftedSameDay = {} }: Reply<'getPlayerSelection'>,
    labels: ContactLabel[],
  ): Record<string, string[]> {
    const textsByMember: Record<string, string[]> = {};
    const isOtherEvent = (event: EventFixture) =>
      event.eventFixtureId !== eventFixtureId && !isCancelled(event);
    const addTexts = (eventsByMember: Record<string, EventFixture[]>, mark: string) => {
      for (const [memberId, events] of Object.entries(eventsByMember)) {
        const texts = events.filter(isOtherEvent).map((event) => mark + this.sameDayText(event, labels));
        if (texts.length) {
          textsByMember[memberId] = [...(textsByMember[memberId] ?? []), ...texts];
        }
      }
    };
    addTexts(selectedSameDay, '');
    addTexts(draftedSameDay, DRAFT_MARK);
    return textsByMember;
  }

  /** For example "Hillside R v Under 12 Otters,  @ 3:00 PM". */
  private sameDayText(event: EventFixture, labels: ContactLabel[]): string {
    const { opponent, title, contactLabelIds, matchTime } = event;
    const team = labels.find(({ contactLabelId }) => contactLabelId === contactLabelIds[0])?.name;
    const shortTitle = [...(opponent || title)].slice(0, 10).join('');
    const teamText = team ? `${escapeMarkup(team)}, ` : '';
    const timeText = matchTime > 0 ? ` @ ${this.dates.toFormat(matchTime, 'h:mm a')}` : '';
    return `${escapeMarkup(shortTitle)} v ${teamText}${timeText}`;
  }

  /** Adds to each invited person the other events for which they are selected. */
  processOtherSelectionData(event: EventFixture): EventFixture {
    const { eventUsersData } = event;
    if (!eventUsersData?.otherSelectionData) return event;
    const data = withOtherSelections(eventUsersData.data, eventUsersData.otherSelectionData);
    return { ...event, eventUsersData: { ...eventUsersData, data } };
  }

  /**
   * The events for which a member is selected between two times. If the server refuses, tells the person and returns
   * false.
   */
  async getUsersSelectedEvents(
    startDate: number,
    endDate: number,
    targetUserAccountId: number,
  ): Promise<EventUser[] | false> {
    const request = this.socket.request('usersSelectedEvents', { targetUserAccountId, startDate, endDate });
    const answer = await toastOnError(this.toasts, request);
    return answer ? answer.selectedEventUsers : false;
  }

  /** Loads who has paid for a place, if the event sells tickets. Returns true if that has brought something new. */
  async checkPaymentData(
    { eventFixtureId }: Pick<EventFixture, 'eventFixtureId'>,
    forceReload = false,
  ): Promise<boolean> {
    const event = this.findStoredEvent(eventFixtureId);
    const eventUsersData = event?.eventUsersData;
    if (!eventUsersData || !sellsTickets(event)) return false;
    if (!forceReload && hasRecentInvoices(eventUsersData)) return false;

    const invoices = await this.loadInvoicesService();
    const summaries = await invoices.getEventInvoiceSummary(eventFixtureId, forceReload);
    return !!summaries && this.storeInvoices(eventFixtureId, summaries);
  }

  /** Stores what the invoices of an event say. Returns false if the invited people aren't loaded yet. */
  async storeInvoices(eventFixtureId: number, [summary]: EventInvoiceSummary[]): Promise<boolean> {
    const event = this.findStoredEvent(eventFixtureId);
    if (!event || !summary) return false;

    await this.mergeEvents([withInvoices(event, summary)], { knownOnly: true });
    const areInvitedLoaded = !!event.eventUsersData;
    return areInvitedLoaded;
  }

  /** Updates one invited person, or some fields of several. */
  async updateEventUser(eventFixtureId: number, changes: EventUser | Partial<EventUser>[]): Promise<void> {
    const event = this.findStoredEvent(eventFixtureId);
    const users = event?.eventUsersData?.data;
    if (!users) return;
    const changedUsers = Array.isArray(changes)
      ? updateUsers(users, changes)
      : replaceOrAddUser(users, changes);
    await this.storeInvited([[eventFixtureId, changedUsers]]);
  }

  /** Makes the other members' devices load the invited people again. */
  pushEventUpdate(eventFixtureId: number): void {
    this.news.refreshOthersNow(eventFixtureId);
  }

  /** Stores what the server says about a person at an event, such as a new answer. */
  async respondToEvent(eventUser: EventUser): Promise<void> {
    this.confirmedPlaces.addPlace(eventUser);
    const { eventFixtureId, userAccountId } = eventUser;
    const event = this.findStoredEvent(eventFixtureId);
    if (!event) return;

    const invited = event.eventUsersData?.data;
    const isSignedInPerson = userAccountId === this.account.getCurrentUser().userAccountId;
    if (invited) {
      await this.storeInvited([[eventFixtureId, replaceOrAddUser(invited, eventUser)]]);
    } else if (isSignedInPerson) {
      await this.mergeEvents([{ ...event, eventUserStatus: eventUser }], { knownOnly: true });
    }
  }

  private async sendAnswer<M extends 'respondToEvent' | 'acknowledgeSelection'>(
    method: M,
    fields: Request<M> & EventUserRequest,
    errorTitle?: string,
  ): Promise<EventUser | null> {
    try {
      const eventUser = await this.pendingAnswers.sendAnswer(method, fields, this.storeEventUser);
      // Store the answer at once, because many people then put the phone away.
      void this.store.save();
      return eventUser;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      // If the person has changed to another club, their answer still reaches the server. So only a refusal needs a
      // message.
      if (error.reason === 'refused') {
        void this.toasts.presentToast(error.message, errorTitle);
        // Somebody may have taken the last place, so load the invited people again.
        this.getEventUserStats(fields.eventFixtureId, true);
      }
      return null;
    }
  }

  /** Changes one person's entry in the list of invited people. Returns false if the server refuses, after saying why. */
  private async changeInvitedUser<M extends InvitedUserMethod>(
    method: M,
    fields: Request<M>,
    options?: RequestOptions,
  ): Promise<EventUser | false> {
    const eventUser = await toastOnError(this.toasts, this.sendAndStore(method, fields, options));
    if (!eventUser) return false;

    if (method === 'selectForEvent') {
      const isMatch = this.findStoredEvent(eventUser.eventFixtureId)?.eventType === 'Fixture';
      this.userActions.recordOnce(isMatch ? 'selectedTeam' : 'markedAttendance');
    }
    return eventUser;
  }

  /** Sends the change, and stores the person's new entry. Most changes are already shown while they are being sent. */
  private async sendAndStore<M extends InvitedUserMethod>(
    method: M,
    fields: Request<M>,
    options?: RequestOptions,
  ): Promise<EventUser> {
    const person = fields as Request<M> & EventUserRequest;
    const isRemoval = method === 'removeEventFixtureUser';
    const storeResult = isRemoval ? () => this.removeInvited(person) : this.storeEventUser;
    if (isAnswerMethod(method)) return this.pendingAnswers.sendAnswer(method, person, storeResult, options);

    const answer = await this.socket.request(method, fields, options);
    const { eventUser } = answer as unknown as { eventUser: EventUser };
    await storeResult(eventUser);
    return eventUser;
  }

  private async removeInvited(person: EventUserRequest): Promise<void> {
    this.confirmedPlaces.removePlace(person);
    const { eventFixtureId, targetUserAccountId } = person;
    const invited = this.findStoredEvent(eventFixtureId)?.eventUsersData?.data;
    if (invited) {
      const others = invited.filter(({ userAccountId }) => userAccountId !== targetUserAccountId);
      await this.storeInvited([[eventFixtureId, others]]);
    }
  }

  private async storeInvited(usersByEvent: [eventFixtureId: number, users: EventUser[]][]): Promise<void> {
    const signedInId = this.account.getCurrentUser().userAccountId;
    this.eventUserMap.updateMap(usersByEvent);
    const changedEvents = usersByEvent.flatMap(([eventFixtureId, users]) => {
      const event = this.findStoredEvent(eventFixtureId);
      return event ? [withInvited(event, users, signedInId)] : [];
    });
    if (changedEvents.length) {
      await this.mergeEvents(changedEvents, { knownOnly: true });
    }
  }
}

function hasRecentInvoices({ paymentData, paymentDataLastUpdated = 0 }: EventUsersData): boolean {
  return !!paymentData && Date.now() - paymentDataLastUpdated < INVOICES_VALID_MS;
}
