import { inject, Injectable } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import type { PersistedRequest } from '@app/session/data/request-queue';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, type RequestOptions, WebsocketService } from '@app/session/data/websocket.service';
import type { EventFixture, EventUser, EventUserRequest, EventUsersData } from '@common/wire/events';
import type { Request } from '@common/wire/wire';
import { BehaviorSubject, combineLatest, pairwise } from 'rxjs';
import { newcomer } from './invited';
import { isResultChange, type ResultChange, withChange } from './match-result';

/** What each request changes in a person's place at the event. */
const changes = {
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
export type AnswerMethod = keyof typeof changes;

export const isAnswer = (method: string): method is AnswerMethod => Object.hasOwn(changes, method);

interface Pending extends Partial<EventUserRequest> {
  uuid: string;
  eventFixtureId: number;
  /** The changed fields of the person's place. */
  change?: Partial<EventUser>;
  /** Whether the request also invites the person. */
  joins?: boolean;
  /** The changed result of a match. */
  result?: ResultChange;
}

/**
 * Answers, selections and results that the server hasn't confirmed yet. They are shown as if it had, but never stored
 * with the event. So they disappear by themselves if the server refuses.
 */
@Injectable({ providedIn: 'root' })
export class PendingAnswersService {
  private readonly wss = inject(WebsocketService);
  private readonly account = inject(UserAccountService);
  private readonly clubs = inject(ClubService);
  private readonly sent = this.clubs.createClubState<Pending[]>();
  private readonly awaited = new Set<string>();
  private readonly unheard = this.clubs.createClubState<Pending[]>();
  private readonly all = new BehaviorSubject<ReadonlyMap<number, Pending[]>>(new Map());

  /** The unconfirmed changes, by the event's id. */
  readonly answers = this.all.asObservable();
  /**
   * Changes that were sent while no code waited for the answer, for example after a restart. They are still shown until
   * the result has been loaded. Then call `forget`.
   */
  readonly settled = this.unheard.asObservable();

  constructor() {
    const { persistedQueue } = this.wss;
    const { sent, unheard, clubs } = this;
    combineLatest([unheard, persistedQueue, sent, clubs.currentClub]).subscribe(
      ([left = [], kept, own = []]) => {
        const others = kept.filter(({ uuid }) => !this.awaited.has(uuid));
        const pending = [...left, ...others.flatMap((row) => this.read(row)), ...own];
        if (pending.length || this.all.value.size) {
          this.all.next(byEvent(pending));
        }
      },
    );
    persistedQueue.pipe(pairwise()).subscribe(([before, now]) => {
      const waiting = new Set(now.map(({ uuid }) => uuid));
      const settled = before.filter(({ uuid }) => !waiting.has(uuid) && !this.awaited.has(uuid));
      const left = settled.flatMap((row) => this.read(row)).map(withoutNotes);
      if (left.length) {
        unheard.next([...(unheard.value ?? []), ...left]);
      }
    });
  }

  /** Sends an answer. Its effect is shown at once, until `keep` has stored the server's record. */
  async send<M extends AnswerMethod>(
    method: M,
    fields: Request<M> & EventUserRequest,
    keep: (eventUser: EventUser) => Promise<void>,
    options?: RequestOptions,
  ): Promise<EventUser> {
    const { eventFixtureId, targetUserAccountId } = fields;
    const change = changeOf(method, fields, Date.now());
    const joins = method === 'addEventFixtureUser';
    return this.shown({ eventFixtureId, targetUserAccountId, change, joins }, async (uuid) => {
      const { eventUser } = (await this.wss.request(method, fields, { ...options, uuid })) as {
        eventUser: EventUser;
      };
      await keep(eventUser);
      return eventUser;
    });
  }

  /** Shows the change until `send` has finished. */
  async shown<T>(change: Omit<Pending, 'uuid'>, send: (uuid: string) => Promise<T>): Promise<T> {
    const uuid = crypto.randomUUID();
    this.awaited.add(uuid);
    this.sent.next([...(this.sent.value ?? []), { ...change, uuid }]);
    try {
      return await send(uuid);
    } catch (error) {
      // The request is still sent, but nothing here will get the answer.
      if (error instanceof RequestError && ['club', 'late'].includes(error.reason)) {
        this.awaited.delete(uuid);
      }
      throw error;
    } finally {
      this.sent.next(this.sent.value?.filter((other) => other.uuid !== uuid));
    }
  }

  forget(settled: readonly Pending[]): void {
    this.unheard.next(this.unheard.value?.filter((answer) => !settled.includes(answer)));
  }

  inUsers(eventFixtureId: number, users: EventUser[]): EventUser[] {
    const pending = this.all.value.get(eventFixtureId);
    if (!pending) return users;

    const known = new Set(users.map(({ userAccountId }) => userAccountId));
    const joining = pending.flatMap(({ joins, targetUserAccountId: id }) => (joins && id ? id : []));
    const newcomers = [...new Set(joining)].filter((id) => !known.has(id));
    return [...users, ...newcomers.map((id) => newcomer(eventFixtureId, id))].map((user) =>
      withChanges(user, pending),
    );
  }

  inEvent(event: EventFixture): EventFixture {
    const pending = this.all.value.get(event.eventFixtureId);
    if (!pending) return event;

    const { eventUserStatus, eventUsersData } = event;
    const shown = pending.reduce(
      (changed, { result }) => (result ? { ...withChange(changed, result), resultUnsent: true } : changed),
      { ...event },
    );
    if (eventUserStatus) {
      // This place comes with the event, so it belongs to the signed-in person.
      const { userAccountId } = this.account.getCurrentUser();
      shown.eventUserStatus = withChanges({ ...eventUserStatus, userAccountId }, pending);
    }
    if (eventUsersData) {
      shown.eventUsersData = this.inBlock(event.eventFixtureId, eventUsersData);
    }
    return shown;
  }

  /** What a waiting request will change, if the signed-in person has sent it in this club. */
  private read({ uuid, time, userAccountId, wsSendData }: PersistedRequest): Pending[] {
    const { method, club } = wsSendData;
    const here = club === this.clubs.getCurrentClub().club;
    if (!here || userAccountId !== this.account.getCurrentUser().userAccountId) return [];
    if (method === 'saveEvent') {
      const result = wsSendData as unknown as Request<'saveEvent'>;
      return isResultChange(result) ? [{ uuid, eventFixtureId: result.eventFixtureId, result }] : [];
    }
    if (!isAnswer(method)) return [];

    const fields = wsSendData as unknown as Request<AnswerMethod>;
    const { eventFixtureId, targetUserAccountId } = fields;
    const joins = method === 'addEventFixtureUser';
    return [{ uuid, eventFixtureId, targetUserAccountId, change: changeOf(method, fields, time), joins }];
  }

  private inBlock(eventFixtureId: number, block: EventUsersData): EventUsersData {
    return { ...block, data: this.inUsers(eventFixtureId, block.data) };
  }
}

/** Leaves out what happened in the match. As soon as the server has these entries, they would be shown twice. */
function withoutNotes(pending: Pending): Pending {
  if (!pending.result) return pending;

  const { updateFields = {}, before } = pending.result;
  const { homeScore, awayScore, homeFixture } = updateFields;
  const score = { homeScore, awayScore, homeFixture };
  const known = Object.entries(score).filter(([, value]) => value !== undefined);
  return { ...pending, result: { updateFields: Object.fromEntries(known), before } };
}

function changeOf(method: AnswerMethod, fields: unknown, time: number): Partial<EventUser> {
  const change = changes[method](fields as Request<'respondToEvent'> & Request<'draftForEvent'>, time);
  return { ...change, unsent: true };
}

function byEvent(pending: Pending[]): ReadonlyMap<number, Pending[]> {
  const answers = new Map<number, Pending[]>();
  for (const answer of pending) {
    answers.set(answer.eventFixtureId, [...(answers.get(answer.eventFixtureId) ?? []), answer]);
  }
  return answers;
}

/** Applies the waiting changes to a person's place. The latest one counts. */
function withChanges(user: EventUser, pending: Pending[]): EventUser {
  return pending
    .filter(({ targetUserAccountId }) => targetUserAccountId === user.userAccountId)
    .reduce((changed, { change }) => ({ ...changed, ...change }), user);
}
