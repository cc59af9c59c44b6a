import { inject, Injectable } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import type { PersistedRequest } from '@app/session/data/request-queue';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, type RequestOptions, WebsocketService } from '@app/session/data/websocket.service';
import type { EventFixture, EventUser, EventUserRequest, EventUsersData } from '@common/wire/events';
import type { Request } from '@common/wire/wire';
import { BehaviorSubject, combineLatest, pairwise } from 'rxjs';
import { newEventUser } from './invited';
import { applyResultChange, isOnlyResultChange, type ResultChange } from './match-result';

/** What each request changes in a person's place at the event. */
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
  /** The changed fields of the person's place. */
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
@Injectable({ providedIn: 'root' })
export class PendingAnswersService {
  private readonly wss = inject(WebsocketService);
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
    const { persistedQueue } = this.wss;
    const { changesBeingSent, backgroundChanges, clubs } = this;
    combineLatest([backgroundChanges, persistedQueue, changesBeingSent, clubs.currentClub]).subscribe(
      ([left = [], kept, own = []]) => {
        const others = kept.filter(({ uuid }) => !this.awaitedUuids.has(uuid));
        const pending = [...left, ...others.flatMap((row) => this.changesInRequest(row)), ...own];
        if (pending.length || this.changesSubject.value.size) {
          this.changesSubject.next(groupByEvent(pending));
        }
      },
    );
    persistedQueue.pipe(pairwise()).subscribe(([before, now]) => {
      const waiting = new Set(now.map(({ uuid }) => uuid));
      const settled = before.filter(({ uuid }) => !waiting.has(uuid) && !this.awaitedUuids.has(uuid));
      const left = settled.flatMap((row) => this.changesInRequest(row)).map(withoutStatistics);
      if (left.length) {
        backgroundChanges.next([...(backgroundChanges.value ?? []), ...left]);
      }
    });
  }

  /** Sends an answer. Its effect is shown at once, until `keep` has stored the server's record. */
  async sendAnswer<M extends AnswerMethod>(
    method: M,
    fields: Request<M> & EventUserRequest,
    storeUser: (eventUser: EventUser) => Promise<void>,
    options?: RequestOptions,
  ): Promise<EventUser> {
    const { eventFixtureId, targetUserAccountId } = fields;
    const change = placeChangeOf(method, fields, Date.now());
    const joins = method === 'addEventFixtureUser';
    return this.showWhileSending(
      { eventFixtureId, targetUserAccountId, placeChange: change, invitesPerson: joins },
      async (uuid) => {
        const { eventUser } = (await this.wss.request(method, fields, { ...options, uuid })) as {
          eventUser: EventUser;
        };
        await storeUser(eventUser);
        return eventUser;
      },
    );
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
      if (error instanceof RequestError && ['club', 'late'].includes(error.reason)) {
        this.awaitedUuids.delete(uuid);
      }
      throw error;
    } finally {
      this.changesBeingSent.next(this.changesBeingSent.value?.filter((other) => other.uuid !== uuid));
    }
  }

  removeSentInBackground(settled: readonly PendingChange[]): void {
    this.backgroundChanges.next(this.backgroundChanges.value?.filter((answer) => !settled.includes(answer)));
  }

  applyToInvited(eventFixtureId: number, users: EventUser[]): EventUser[] {
    const pending = this.changesSubject.value.get(eventFixtureId);
    if (!pending) return users;

    const known = new Set(users.map(({ userAccountId }) => userAccountId));
    const joining = pending.flatMap(({ invitesPerson, targetUserAccountId: id }) =>
      invitesPerson && id ? id : [],
    );
    const newcomers = [...new Set(joining)].filter((id) => !known.has(id));
    return [...users, ...newcomers.map((id) => newEventUser(eventFixtureId, id))].map((user) =>
      applyPlaceChanges(user, pending),
    );
  }

  applyToEvent(event: EventFixture): EventFixture {
    const pending = this.changesSubject.value.get(event.eventFixtureId);
    if (!pending) return event;

    const { eventUserStatus, eventUsersData } = event;
    const shown = pending.reduce(
      (changed, { resultChange }) =>
        resultChange ? { ...applyResultChange(changed, resultChange), resultUnsent: true } : changed,
      { ...event },
    );
    if (eventUserStatus) {
      // This place comes with the event, so it belongs to the signed-in person.
      const { userAccountId } = this.account.getCurrentUser();
      shown.eventUserStatus = applyPlaceChanges({ ...eventUserStatus, userAccountId }, pending);
    }
    if (eventUsersData) {
      shown.eventUsersData = this.applyToInvitedData(event.eventFixtureId, eventUsersData);
    }
    return shown;
  }

  /**
   * What a request in the queue will change. Empty if it comes from another person or club, or changes no answers and
   * results.
   */
  private changesInRequest({ uuid, time, userAccountId, wsSendData }: PersistedRequest): PendingChange[] {
    const { method, club } = wsSendData;
    const here = club === this.clubs.getCurrentClub().club;
    if (!here || userAccountId !== this.account.getCurrentUser().userAccountId) return [];
    if (method === 'saveEvent') {
      const result = wsSendData as unknown as Request<'saveEvent'>;
      return isOnlyResultChange(result)
        ? [{ uuid, eventFixtureId: result.eventFixtureId, resultChange: result }]
        : [];
    }
    if (!isAnswerMethod(method)) return [];

    const fields = wsSendData as unknown as Request<AnswerMethod>;
    const { eventFixtureId, targetUserAccountId } = fields;
    const joins = method === 'addEventFixtureUser';
    return [
      {
        uuid,
        eventFixtureId,
        targetUserAccountId,
        placeChange: placeChangeOf(method, fields, time),
        invitesPerson: joins,
      },
    ];
  }

  private applyToInvitedData(eventFixtureId: number, block: EventUsersData): EventUsersData {
    return { ...block, data: this.applyToInvited(eventFixtureId, block.data) };
  }
}

/** Leaves out entries such as goals. The server already has them, so they would be shown twice. */
function withoutStatistics(pending: PendingChange): PendingChange {
  if (!pending.resultChange) return pending;

  const { updateFields = {}, before } = pending.resultChange;
  const { homeScore, awayScore, homeFixture } = updateFields;
  const score = { homeScore, awayScore, homeFixture };
  const known = Object.entries(score).filter(([, value]) => value !== undefined);
  return { ...pending, resultChange: { updateFields: Object.fromEntries(known), before } };
}

function placeChangeOf(method: AnswerMethod, fields: unknown, time: number): Partial<EventUser> {
  const change = placeChangesByMethod[method](
    fields as Request<'respondToEvent'> & Request<'draftForEvent'>,
    time,
  );
  return { ...change, unsent: true };
}

function groupByEvent(pending: PendingChange[]): ReadonlyMap<number, PendingChange[]> {
  const answers = new Map<number, PendingChange[]>();
  for (const answer of pending) {
    answers.set(answer.eventFixtureId, [...(answers.get(answer.eventFixtureId) ?? []), answer]);
  }
  return answers;
}

/** Applies the waiting changes to a person's place. The latest one counts. */
function applyPlaceChanges(user: EventUser, pending: PendingChange[]): EventUser {
  return pending
    .filter(({ targetUserAccountId }) => targetUserAccountId === user.userAccountId)
    .reduce((changed, { placeChange }) => ({ ...changed, ...placeChange }), user);
}
