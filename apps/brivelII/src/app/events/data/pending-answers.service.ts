import { inject, Service } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import type { PersistedRequest } from '@app/session/data/request-queue';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, type RequestOptions, WebsocketService } from '@app/session/data/websocket.service';
import type { EventFixture, EventUser, EventUserRequest } from '@common/wire/events';
import type { Request } from '@common/wire/wire';
import { BehaviorSubject, combineLatest, pairwise } from 'rxjs';
import { newEventUser } from './invited';
import { applyResultChange, isOnlyResultChange, type ResultChange } from './match-result';

/** What each request changes in a person's record in the event. */
const placeChangesByMethod = {
  respondToEvent: ({ responseType, responseMessage }: Request<'respondToEvent'>, time: number) => ({
    responseType,
    responseMessage,
    respondedDate: time,
    answeredFor: undefined,
  }),
  acknowledgeSelection: (_: unknown, time: number) => ({ acknowledgedSelection: time }),
  selectForEvent: (_: unknown, time: number) => ({ selected: time, draftSelection: -1 }),
  draftForEvent: ({ delete: isOut }: Request<'draftForEvent'>, time: number) => ({
    draftSelection: isOut ? -1 : time,
  }),
  dropFromEvent: () => ({ selected: -1, draftSelection: -1, acknowledgedSelection: -1 }),
  // This request invites somebody, and changes nothing for people who are already invited.
  addEventFixtureUser: () => ({}),
  userPosition: ({ position }: Request<'userPosition'>) => ({ position }),
  setEventUserType: ({ userType, player }: Request<'setEventUserType'>) => ({
    ...(userType !== undefined && { userType }),
    ...(player !== undefined && { player }),
  }),
};
export type AnswerMethod = keyof typeof placeChangesByMethod;

export const isAnswerMethod = (method: string): method is AnswerMethod =>
  Object.hasOwn(placeChangesByMethod, method);

interface PendingChange extends Partial<EventUserRequest> {
  uuid: string;
  eventFixtureId: number;
  /** The changed fields of the person's record in the event. */
  placeChange?: Partial<EventUser>;
  /** Whether the request also invites the person. */
  invitesPerson?: boolean;
  /** The changed result of a match. */
  resultChange?: ResultChange;
}

/**
 * Answers, selections and results that the server hasn't confirmed yet. They are shown with the event, but never stored
 * with it. So they disappear by themselves if the server refuses.
 */
@Service()
export class PendingAnswersService {
  private readonly socket = inject(WebsocketService);
  private readonly account = inject(UserAccountService);
  private readonly clubs = inject(ClubService);
  private readonly changesBeingSent = this.clubs.createClubState<PendingChange[]>();
  private readonly awaitedUuids = new Set<string>();
  private readonly backgroundChanges = this.clubs.createClubState<PendingChange[]>();
  private readonly changesSubject = new BehaviorSubject<ReadonlyMap<number, PendingChange[]>>(new Map());

  /** The unconfirmed changes, by the event's id. */
  readonly changesByEvent = this.changesSubject.asObservable();
  /**
   * Changes that were sent while no code waited for the answer, for example after a restart. They are shown until the
   * event has been loaded again. Then call `removeSentInBackground`.
   */
  readonly sentInBackground = this.backgroundChanges.asObservable();

  constructor() {
    this.publishUnconfirmedChanges();
    this.collectChangesSentInBackground();
  }

  private publishUnconfirmedChanges(): void {
    const { persistedQueue } = this.socket;
    const { backgroundChanges, changesBeingSent, clubs } = this;
    combineLatest([backgroundChanges, persistedQueue, changesBeingSent, clubs.currentClub]).subscribe(
      ([sentInBackground = [], queuedRequests, beingSent = []]) => {
        // The changes of all other requests are in `changesBeingSent`.
        const unawaitedRequests = queuedRequests.filter(({ uuid }) => !this.awaitedUuids.has(uuid));
        const waiting = unawaitedRequests.flatMap((request) => this.changesInRequest(request));
        const unconfirmed = [...sentInBackground, ...waiting, ...beingSent];
        if (unconfirmed.length || this.changesSubject.value.size) {
          this.changesSubject.next(groupByEvent(unconfirmed));
        }
      },
    );
  }

  private collectChangesSentInBackground(): void {
    this.socket.persistedQueue.pipe(pairwise()).subscribe(([previousRequests, currentRequests]) => {
      const waitingUuids = new Set(currentRequests.map(({ uuid }) => uuid));
      const finishedRequests = previousRequests.filter(
        ({ uuid }) => !waitingUuids.has(uuid) && !this.awaitedUuids.has(uuid),
      );
      const sentChanges = finishedRequests.flatMap((request) => this.changesInRequest(request));
      if (sentChanges.length) {
        const otherChanges = this.backgroundChanges.value ?? [];
        this.backgroundChanges.next([...otherChanges, ...sentChanges.map(withoutStatistics)]);
      }
    });
  }

  /** Sends an answer. Its effect is shown at once, until `storeUser` has stored the server's record. */
  async sendAnswer<M extends AnswerMethod>(
    method: M,
    fields: Request<M> & EventUserRequest,
    storeUser: (eventUser: EventUser) => Promise<void>,
    options?: RequestOptions,
  ): Promise<EventUser> {
    const change = {
      eventFixtureId: fields.eventFixtureId,
      targetUserAccountId: fields.targetUserAccountId,
      placeChange: placeChangeOf(method, fields, Date.now()),
      invitesPerson: method === 'addEventFixtureUser',
    };
    return this.showWhileSending(change, async (uuid) => {
      const reply = await this.socket.request(method, fields, { ...options, uuid });
      const { eventUser } = reply as { eventUser: EventUser };
      await storeUser(eventUser);
      return eventUser;
    });
  }

  /** Shows the change until `send` has finished. */
  async showWhileSending<T>(
    change: Omit<PendingChange, 'uuid'>,
    send: (uuid: string) => Promise<T>,
  ): Promise<T> {
    const uuid = crypto.randomUUID();
    this.awaitedUuids.add(uuid);
    this.changesBeingSent.next([...(this.changesBeingSent.value ?? []), { ...change, uuid }]);
    try {
      return await send(uuid);
    } catch (error) {
      // The request will still be sent, but this code won't get its answer.
      const isStillWaiting = error instanceof RequestError && ['club', 'late'].includes(error.reason);
      if (isStillWaiting) {
        this.awaitedUuids.delete(uuid);
      }
      throw error;
    } finally {
      const otherChanges = this.changesBeingSent.value?.filter((other) => other.uuid !== uuid);
      this.changesBeingSent.next(otherChanges);
    }
  }

  removeSentInBackground(changes: readonly PendingChange[]): void {
    const remainingChanges = this.backgroundChanges.value?.filter((change) => !changes.includes(change));
    this.backgroundChanges.next(remainingChanges);
  }

  /** Adds the unconfirmed changes to the invited people of an event. */
  applyToInvited(eventFixtureId: number, users: EventUser[]): EventUser[] {
    const changes = this.changesSubject.value.get(eventFixtureId);
    if (!changes) return users;

    const knownIds = new Set(users.map(({ userAccountId }) => userAccountId));
    const newlyInvitedIds = new Set<number>();
    for (const { invitesPerson, targetUserAccountId } of changes) {
      if (invitesPerson && targetUserAccountId && !knownIds.has(targetUserAccountId)) {
        newlyInvitedIds.add(targetUserAccountId);
      }
    }
    const newUsers = [...newlyInvitedIds].map((id) => newEventUser(eventFixtureId, id));
    return [...users, ...newUsers].map((user) => applyPlaceChanges(user, changes));
  }

  /** Adds the unconfirmed changes to an event and its invited people. */
  applyToEvent(event: EventFixture): EventFixture {
    const changes = this.changesSubject.value.get(event.eventFixtureId);
    if (!changes) return event;

    let changedEvent = { ...event };
    for (const { resultChange } of changes) {
      if (resultChange) {
        changedEvent = { ...applyResultChange(changedEvent, resultChange), resultUnsent: true };
      }
    }
    const { eventUserStatus, eventUsersData } = event;
    if (eventUserStatus) {
      // This record comes with the event, so it belongs to the signed-in person.
      const { userAccountId } = this.account.getCurrentUser();
      changedEvent.eventUserStatus = applyPlaceChanges({ ...eventUserStatus, userAccountId }, changes);
    }
    if (eventUsersData) {
      const data = this.applyToInvited(event.eventFixtureId, eventUsersData.data);
      changedEvent.eventUsersData = { ...eventUsersData, data };
    }
    return changedEvent;
  }

  /**
   * What a request in the queue will change. Empty if it comes from another person or club, or changes no answers and
   * results.
   */
  private changesInRequest(request: PersistedRequest): PendingChange[] {
    const { uuid, time, wsSendData } = request;
    const { method, club } = wsSendData;
    if (club !== this.clubs.getCurrentClub().club) return [];
    if (request.userAccountId !== this.account.getCurrentUser().userAccountId) return [];

    if (method === 'saveEvent') {
      const resultChange = wsSendData as unknown as Request<'saveEvent'>;
      const { eventFixtureId } = resultChange;
      return isOnlyResultChange(resultChange) ? [{ uuid, eventFixtureId, resultChange }] : [];
    }
    if (!isAnswerMethod(method)) return [];

    const fields = wsSendData as unknown as Request<AnswerMethod>;
    const change: PendingChange = {
      uuid,
      eventFixtureId: fields.eventFixtureId,
      targetUserAccountId: fields.targetUserAccountId,
      placeChange: placeChangeOf(method, fields, time),
      invitesPerson: method === 'addEventFixtureUser',
    };
    return [change];
  }
}

/** Leaves out entries such as goals. The server already has them, so they would be shown twice. */
function withoutStatistics(change: PendingChange): PendingChange {
  if (!change.resultChange) return change;

  const { updateFields = {}, before } = change.resultChange;
  const { homeScore, awayScore, homeFixture } = updateFields;
  const changedFields = Object.entries({ homeScore, awayScore, homeFixture }).filter(
    ([, value]) => value !== undefined,
  );
  return { ...change, resultChange: { updateFields: Object.fromEntries(changedFields), before } };
}

function placeChangeOf(method: AnswerMethod, fields: unknown, time: number): Partial<EventUser> {
  const change = placeChangesByMethod[method](
    fields as Request<'respondToEvent'> & Request<'draftForEvent'>,
    time,
  );
  return { ...change, unsent: true };
}

function groupByEvent(changes: PendingChange[]): ReadonlyMap<number, PendingChange[]> {
  const changesByEvent = new Map<number, PendingChange[]>();
  for (const change of changes) {
    const earlierChanges = changesByEvent.get(change.eventFixtureId) ?? [];
    changesByEvent.set(change.eventFixtureId, [...earlierChanges, change]);
  }
  return changesByEvent;
}

/** Applies the unconfirmed changes to a person's record in the event, in the order in which they were made. */
function applyPlaceChanges(user: EventUser, changes: PendingChange[]): EventUser {
  let changedUser = user;
  for (const { targetUserAccountId, placeChange } of changes) {
    if (targetUserAccountId === user.userAccountId) {
      changedUser = { ...changedUser, ...placeChange };
    }
  }
  return changedUser;
}
