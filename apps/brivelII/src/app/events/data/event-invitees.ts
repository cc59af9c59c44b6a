import { inject } from '@angular/core';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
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
import type { Request } from '@common/wire/wire';
import { EventSync } from './event-sync';
import { InviteNewsService } from './invite-news.service';
import { fillUsers, putUser, withInvited, withInvoices, withOtherSelections } from './invited';
import { isAnswer } from './pending-answers.service';

/**
 * How long the invited people of an event are shared before they may be loaded again, and below the same for its
 * invoices.
 */
const INVITED_VALID_MS = 3000;
const INVOICES_VALID_MS = MINUTE_MS;
/**
 * How long a choice among invited people waits for the server. If the device already knows some of them, it waits only
 * for the second time.
 */
const FIRST_INVITED_TIMEOUT_MS = 5000;
const NEXT_INVITED_TIMEOUT_MS = 1500;
/**
 * Cards request their invited people one by one. Requests within this time are sent together, and within the second
 * time while somebody scrolls.
 */
const COLLECTING_MS = 50;
const COLLECTING_WHILE_SCROLLING_MS = 500;
const SCROLLING_MS = 3000;

/** The requests that change one person's place in an event, and return it. */
type PlaceMethod =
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
  private readonly invoices = inject(ClubInvoicesService);
  private readonly news = inject(InviteNewsService);
  private readonly loader = inject(LoaderService);
  protected readonly dates = inject(DateTimeService);

  private readonly eventIdsToLoad = this.clubs.createClubState<Set<number>>();
  /** The events for which a screen is waiting. The others are loaded in advance. */
  private readonly eventIdsOnScreen = new Set<number>();
  /** Events with too many invited people to load them in advance. */
  private readonly eventIdsWithLongLists = new Set<number>();
  private readonly storePlace = (eventUser: EventUser) => this.respondToEvent(eventUser);
  private loadingTimer?: ReturnType<typeof setTimeout>;
  private lastLoadedAt = 0;

  /**
   * Loads the invited people of one event. If `isOpened` is set, the event's managers can see that the person has
   * viewed it.
   */
  async getInviteData(eventFixtureId: number, fresh = false, isOpened = false): Promise<boolean> {
    const { lastStart } = this.requestCache.getSubject('eventFixtureUsers', eventFixtureId);
    const early = lastStart + INVITED_VALID_MS - Date.now();
    if (fresh && early > 0) {
      await wait(early);
    }
    const fields = isOpened ? { eventFixtureId, isOpened } : { eventFixtureId };
    const request = this.requestCache.request('eventFixtureUsers', fields, eventFixtureId, INVITED_VALID_MS);
    const { lastStart: asked } = this.requestCache.getSubject('eventFixtureUsers', eventFixtureId);
    try {
      const { eventUsers } = await request;
      await this.storeInvited([
        [eventFixtureId, this.confirmedPlaces.applyToInvited(eventFixtureId, eventUsers, asked)],
      ]);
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
   * Loads the invited people of an event soon, together with those of other events. If they are already loaded, this
   * does nothing unless `force` is set. With `isAhead`, they are loaded for a later screen, but only if the list isn't
   * long.
   */
  getEventUserStats(eventFixtureId: number, force = false, isAhead = false): void {
    // The calendar may have lost the invited people since they were loaded.
    const isKnown =
      this.eventUserMap.hasUsers(eventFixtureId) && !!this.findStoredEvent(eventFixtureId)?.eventUsersData;
    if (this.isPuppet || (!force && isKnown) || (isAhead && this.eventIdsWithLongLists.has(eventFixtureId)))
      return;

    if (!isAhead) {
      this.eventIdsOnScreen.add(eventFixtureId);
    }
    this.eventIdsToLoad.next(new Set([...(this.eventIdsToLoad.value ?? []), eventFixtureId]));
    const pause =
      Date.now() - this.lastLoadedAt < SCROLLING_MS ? COLLECTING_WHILE_SCROLLING_MS : COLLECTING_MS;
    this.loadingTimer ??= setTimeout(() => {
      this.loadingTimer = undefined;
      this.lastLoadedAt = Date.now();
      runInBackground(this.loadCollectedEvents(), 'The calendar');
    }, pause);
  }

  /** The invited people, for a choice among them. Without an answer in time, returns those that the device knows. */
  async loadInvitedOrStored(eventFixtureId: number): Promise<EventUser[]> {
    const known = this.findStoredEvent(eventFixtureId)?.eventUsersData?.data;
    if (!(await this.loader.isConnected())) return known ?? [];
    try {
      const timeLimit = known ? NEXT_INVITED_TIMEOUT_MS : FIRST_INVITED_TIMEOUT_MS;
      const lists = await this.getEventFixturesUsers([eventFixtureId], { timeLimit });
      return lists.get(eventFixtureId) ?? [];
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return known ?? [];
    }
  }

  /** Loads the invited people of several events, by the event's id. Fails if the server doesn't answer. */
  async getEventFixturesUsers(
    eventFixtureIds: number[],
    options?: RequestOptions,
    ahead = false,
  ): Promise<Map<number, EventUser[]>> {
    const lists = new Map<number, EventUser[]>();
    for (let from = 0; from < eventFixtureIds.length; from += MAX_EVENTS_PER_REQUEST) {
      const ids = eventFixtureIds.slice(from, from + MAX_EVENTS_PER_REQUEST);
      const asked = Date.now();
      const fields = { eventFixtureIds: ids, ...(ahead && { ahead }) };
      const { eventUsersMap } = await this.wss.request('eventFixturesUsers', fields, options);
      for (const id of ids) {
        const users = eventUsersMap[id] ?? (ahead ? undefined : []);
        // The server leaves out long lists. They aren't empty.
        if (users) {
          lists.set(id, this.confirmedPlaces.applyToInvited(id, users, asked));
        } else {
          this.eventIdsWithLongLists.add(id);
        }
      }
    }
    await this.storeInvited([...lists]);
    return lists;
  }

  /**
   * Sends a person's answer, or deletes it if the answer is null. It is shown at once, and waits on the device for a
   * network. If the server refuses, the answer is removed, the person is told, and this returns null.
   */
  async saveResponseToEvent(
    { eventFixtureId, userAccountId, responseType, responseMessage }: EventUser,
    sendPush = false,
  ): Promise<EventUser | null> {
    const targetUserAccountId = userAccountId;
    const fields = { eventFixtureId, targetUserAccountId, responseType, responseMessage, sendPush };
    const failed = responseType ? undefined : 'event.wentWrong';
    return this.sendAnswer('respondToEvent', fields, failed);
  }

  /**
   * Confirms that a selected person will play. Without a network, it waits on the device. Returns null if the server
   * refuses.
   */
  acknowledgeSelection(eventFixtureId: number, targetUserAccountId: number): Promise<EventUser | null> {
    return this.sendAnswer('acknowledgeSelection', { eventFixtureId, targetUserAccountId });
  }

  // Each of these methods returns the person's place in the event, or false if the server refuses, after telling the
  // person.

  selectForEvent(
    eventFixtureId: number,
    targetUserAccountId: number,
    notifyUser: boolean,
    position = '',
    options: RequestOptions = {},
  ) {
    const fields = { eventFixtureId, targetUserAccountId, notifyUser, position };
    return this.changePlace('selectForEvent', fields, options);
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
    return this.changePlace('draftForEvent', fields, options);
  }

  dropFromEvent(
    eventFixtureId: number,
    targetUserAccountId: number,
    notifyUser: boolean,
    options: RequestOptions = {},
  ) {
    return this.changePlace('dropFromEvent', { eventFixtureId, targetUserAccountId, notifyUser }, options);
  }

  setEventUserType(eventFixtureId: number, targetUserAccountId: number, fields: EventRoleFields) {
    const role = { eventFixtureId, targetUserAccountId, ...fields };
    return this.changePlace('setEventUserType', role, { persisted: true });
  }

  userPosition(eventFixtureId: number, targetUserAccountId: number, position: string) {
    const place = { eventFixtureId, targetUserAccountId, position };
    return this.changePlace('userPosition', place, { persisted: true });
  }

  addEventFixtureUser(eventFixtureId: number, targetUserAccountId: number, sendPrompts: boolean) {
    const guest = { eventFixtureId, targetUserAccountId, sendPrompts };
    return this.changePlace('addEventFixtureUser', guest, { persisted: true });
  }

  removeEventFixtureUser(eventFixtureId: number, targetUserAccountId: number) {
    return this.changePlace('removeEventFixtureUser', { eventFixtureId, targetUserAccountId });
  }

  /** Publishes the selected team. */
  async confirmTeam(eventFixtureId: number): Promise<EventFixture | false> {
    const answer = await toastOnError(this.toasts, this.wss.request('teamConfirmed', { eventFixtureId }));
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
    const answer = await toastOnError(this.toasts, this.wss.request('resetEventUsers', fields));
    if (!answer) return false;
    const lists = await toastOnError(this.toasts, this.getEventFixturesUsers(answer.eventFixtureIds));
    return lists && (lists.get(eventFixtureId) ?? []);
  }

  /** Adds the other events of that day for which people are selected. The invited people have to be loaded before. */
  async getPlayerSelectionData(event: EventFixture, labels: ContactLabel[]): Promise<EventFixture | false> {
    const { eventFixtureId } = event;
    try {
      const answer = await this.wss.request('getPlayerSelection', { eventFixtureId });
      const known = this.findStoredEvent(eventFixtureId) ?? event;
      if (!known.eventUsersData) return false;
      const { selectedSameDay = {}, draftedSameDay = {} } = answer;
      const otherSelectionData: Record<string, string[]> = {};
      const add = (lists: Record<string, EventFixture[]>, mark: string) => {
        for (const [id, events] of Object.entries(lists)) {
          const others = events.filter(
            (other) => other.eventFixtureId !== eventFixtureId && !isCancelled(other),
          );
          const texts = others.map((other) => mark + this.sameDayText(other, labels));
          if (texts.length) {
            otherSelectionData[id] = [...(otherSelectionData[id] ?? []), ...texts];
          }
        }
      };
      add(selectedSameDay, '');
      add(draftedSameDay, '<i>\u{1F4DD}</i> ');
      const selectionDataLastUpdated = Date.now();
      const marked = this.processOtherSelectionData({
        ...known,
        eventUsersData: { ...known.eventUsersData, selectionDataLastUpdated, otherSelectionData },
      });
      await this.mergeEvents([marked], { knownOnly: true });
      return marked;
    } catch (error) {
      return this.reportUnexpectedError(error);
    }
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
    const request = this.wss.request('usersSelectedEvents', { targetUserAccountId, startDate, endDate });
    const answer = await toastOnError(this.toasts, request);
    return answer && answer.selectedEventUsers;
  }

  /** Loads who has paid for a place, if the event sells tickets. Returns true if that has brought something new. */
  async checkPaymentData(
    { eventFixtureId }: Pick<EventFixture, 'eventFixtureId'>,
    refresh = false,
  ): Promise<boolean> {
    const event = this.findStoredEvent(eventFixtureId);
    const eventUsersData = event?.eventUsersData;
    if (!eventUsersData || !sellsTickets(event) || (!refresh && hasRecentInvoices(eventUsersData)))
      return false;
    const summaries = await this.invoices.getEventInvoiceSummary(eventFixtureId, refresh);
    return !!summaries && this.storeInvoices(eventFixtureId, summaries);
  }

  /** Stores what the invoices of an event say. Returns false if the invited people aren't loaded yet. */
  async storeInvoices(eventFixtureId: number, [summary]: EventInvoiceSummary[]): Promise<boolean> {
    const event = this.findStoredEvent(eventFixtureId);
    if (!event || !summary) return false;
    await this.mergeEvents([withInvoices(event, summary)], { knownOnly: true });
    return !!event.eventUsersData;
  }

  /** Updates one invited person, or some fields of several. */
  async updateEventUser(eventFixtureId: number, changed: EventUser | Partial<EventUser>[]): Promise<void> {
    const event = this.findStoredEvent(eventFixtureId);
    const users = event?.eventUsersData?.data;
    if (!users) return;
    const data = Array.isArray(changed) ? fillUsers(users, changed) : putUser(users, changed);
    await this.storeInvited([[eventFixtureId, data]]);
  }

  /** Makes the other members' devices load the invited people again. */
  pushEventUpdate(eventFixtureId: number): void {
    this.news.now(eventFixtureId);
  }

  /** Applies a person's place in an event, as the server has sent it. */
  async respondToEvent(eventUser: EventUser): Promise<void> {
    this.confirmedPlaces.addPlace(eventUser);
    const { eventFixtureId, userAccountId } = eventUser;
    const event = this.findStoredEvent(eventFixtureId);
    if (!event) return;

    const users = event.eventUsersData?.data;
    if (users) return this.storeInvited([[eventFixtureId, putUser(users, eventUser)]]);
    if (userAccountId !== this.account.getCurrentUser().userAccountId) return;
    await this.mergeEvents([{ ...event, eventUserStatus: eventUser }], { knownOnly: true });
  }

  private async sendAnswer<M extends 'respondToEvent' | 'acknowledgeSelection'>(
    method: M,
    fields: Request<M> & EventUserRequest,
    failed?: string,
  ): Promise<EventUser | null> {
    try {
      const eventUser = await this.pendingAnswers.send(method, fields, this.storePlace);
      // Store the answer at once, because many people then put the phone away.
      void this.store.save();
      return eventUser;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      // If the person has changed to another club, the answer still arrives, so only a refusal needs a message.
      if (error.reason === 'refused') {
        void this.toasts.presentToast(error.message, failed);
        // Somebody may have taken the last place, so load the invited people again.
        this.getEventUserStats(fields.eventFixtureId, true);
      }
      return null;
    }
  }

  private async changePlace<M extends PlaceMethod>(
    method: M,
    fields: Request<M>,
    options?: RequestOptions,
  ): Promise<EventUser | false> {
    const who = fields as Request<M> & EventUserRequest;
    const keep = method === 'removeEventFixtureUser' ? () => this.removeInvited(who) : this.storePlace;
    const eventUser = await toastOnError(
      this.toasts,
      isAnswer(method)
        ? this.pendingAnswers.send(method, who, keep, options)
        : this.wss.request(method, fields, options).then(async (answer) => {
            const { eventUser } = answer as unknown as { eventUser: EventUser };
            await keep(eventUser);
            return eventUser;
          }),
    );
    if (!eventUser) return false;

    if (method === 'selectForEvent') {
      const isMatch = this.findStoredEvent(eventUser.eventFixtureId)?.eventType === 'Fixture';
      this.userActions.recordOnce(isMatch ? 'selectedTeam' : 'markedAttendance');
    }
    return eventUser;
  }

  private async removeInvited(who: EventUserRequest): Promise<void> {
    this.confirmedPlaces.removePlace(who);
    const { eventFixtureId, targetUserAccountId } = who;
    const users = this.findStoredEvent(eventFixtureId)?.eventUsersData?.data;
    const others = users?.filter(({ userAccountId }) => userAccountId !== targetUserAccountId);
    if (others) {
      await this.storeInvited([[eventFixtureId, others]]);
    }
  }

  private async loadCollectedEvents(): Promise<void> {
    const ids = [...(this.eventIdsToLoad.value ?? [])];
    this.eventIdsToLoad.next(undefined);
    if (!ids.length) return;

    const { club } = this.clubs.getCurrentClub();
    const shown = new Set(ids.filter((id) => this.eventIdsOnScreen.delete(id)));
    const ahead = ids.filter((id) => !shown.has(id));
    try {
      if (shown.size) {
        await this.getEventFixturesUsers([...shown]);
      }
      if (ahead.length) {
        await this.getEventFixturesUsers(ahead, {}, true);
      }
    } catch (error) {
      const isSlow = error instanceof RequestError && error.reason === 'late';
      if (!isSlow || club !== this.clubs.getCurrentClub().club) throw error;
      // Some cards still wait for these people, and nothing else would load them again.
      for (const id of ids) {
        this.getEventUserStats(id, true, !shown.has(id));
      }
    }
  }

  private async storeInvited(lists: [number, EventUser[]][]): Promise<void> {
    const viewer = this.account.getCurrentUser().userAccountId;
    this.eventUserMap.updateMap(lists);
    const events = lists.flatMap(([id, users]) => {
      const event = this.findStoredEvent(id);
      return event ? [withInvited(event, users, viewer)] : [];
    });
    if (events.length) {
      await this.mergeEvents(events, { knownOnly: true });
    }
  }

  /** For example "Hillside R v Under 12 Otters,  @ 3:00 PM". */
  private sameDayText({ opponent, title, contactLabelIds, matchTime }: EventFixture, labels: ContactLabel[]) {
    const team = labels.find(({ contactLabelId }) => contactLabelId === contactLabelIds[0])?.name;
    const time = matchTime > 0 ? ` @ ${this.dates.toFormat(matchTime, 'h:mm a')}` : '';
    const against = [...(opponent || title)].slice(0, 10).join('');
    return `${escapeMarkup(against)} v ${team ? `${escapeMarkup(team)}, ` : ''}${time}`;
  }
}

function hasRecentInvoices({ paymentData, paymentDataLastUpdated = 0 }: EventUsersData): boolean {
  return !!paymentData && Date.now() - paymentDataLastUpdated < INVOICES_VALID_MS;
}
