import { inject, Injectable } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import type { PersistedRequest } from '@app/session/data/request-queue';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { EventFixture, EventUser, EventUserRequest, EventUsersData } from '@common/wire/events';
import type { Reply, Request } from '@common/wire/wire';
import { BehaviorSubject, combineLatest, pairwise, Subject } from 'rxjs';

/** Both wait on the device until the server answers, also over a restart. */
type AnswerMethod = 'respondToEvent' | 'acknowledgeSelection';

interface Pending extends EventUserRequest {
  uuid: string;
  /** What the answer changes. */
  change: Partial<EventUser>;
}

/**
 * Answers that the server hasn't confirmed yet. They show as if it had: laid over what is stored, they vanish by
 * themselves when it refuses.
 */
@Injectable({ providedIn: 'root' })
export class PendingAnswersService {
  private readonly wss = inject(WebsocketService);
  private readonly user = inject(UserAccountService);
  private readonly clubs = inject(ClubService);
  private readonly sent = this.clubs.hold<Pending[]>();
  private readonly awaited = new Set<string>();
  private readonly unheard = new Subject<number>();
  private readonly all = new BehaviorSubject<ReadonlyMap<number, Pending[]>>(new Map());

  /** By the event. */
  readonly answers = this.all.asObservable();
  /** Events with an answer that arrived without anybody waiting for it, as after a restart. */
  readonly settled = this.unheard.asObservable();

  constructor() {
    const { persistedQueue } = this.wss;
    combineLatest([this.sent, persistedQueue, this.clubs.currentClub]).subscribe(([sent = [], kept]) => {
      const pending = [...kept.flatMap((row) => this.read(row)), ...sent];
      if (pending.length || this.all.value.size) this.all.next(byEvent(pending));
    });
    persistedQueue.pipe(pairwise()).subscribe(([before, now]) => {
      const waiting = new Set(now.map(({ uuid }) => uuid));
      const settled = before.filter(({ uuid }) => !waiting.has(uuid) && !this.awaited.has(uuid));
      for (const { eventFixtureId } of settled.flatMap((row) => this.read(row)))
        this.unheard.next(eventFixtureId);
    });
  }

  /** Sends an answer. What it changes shows at once. */
  async send<M extends AnswerMethod>(method: M, fields: Request<M> & EventUserRequest): Promise<Reply<M>> {
    const uuid = crypto.randomUUID();
    const { eventFixtureId, targetUserAccountId } = fields;
    const pending = {
      uuid,
      eventFixtureId,
      targetUserAccountId,
      change: changeOf(method, fields, Date.now()),
    };
    this.awaited.add(uuid);
    this.sent.next([...(this.sent.value ?? []), pending]);
    try {
      return await this.wss.request(method, fields, { uuid });
    } catch (error) {
      // It goes out all the same, but nobody here will hear of it.
      if (error instanceof RequestError && error.reason === 'club') this.awaited.delete(uuid);
      throw error;
    } finally {
      this.sent.next(this.sent.value?.filter((other) => other.uuid !== uuid));
    }
  }

  inUsers(eventFixtureId: number, users: EventUser[]): EventUser[] {
    const pending = this.all.value.get(eventFixtureId);
    if (!pending) return users;
    return users.map((user) => withChanges(user, pending));
  }

  inEvent(event: EventFixture): EventFixture {
    const pending = this.all.value.get(event.eventFixtureId);
    if (!pending) return event;
    const { eventUserStatus, eventUsersData } = event;
    const shown: EventFixture = { ...event };
    if (eventUserStatus) {
      // It comes with the event, so it is the signed-in person's.
      const { userAccountId } = this.user.getCurrentUser();
      shown.eventUserStatus = withChanges({ ...eventUserStatus, userAccountId }, pending);
    }
    if (eventUsersData) shown.eventUsersData = this.inBlock(event.eventFixtureId, eventUsersData);
    return shown;
  }

  /** What a request on the device will change, when it is the person's answer in this club. */
  private read({ uuid, time, userAccountId, wsSendData }: PersistedRequest): Pending[] {
    const { method, club } = wsSendData;
    if (method !== 'respondToEvent' && method !== 'acknowledgeSelection') return [];
    const here = club === this.clubs.getCurrentClub().club;
    if (!here || userAccountId !== this.user.getCurrentUser().userAccountId) return [];
    const fields = wsSendData as unknown as Request<AnswerMethod>;
    const { eventFixtureId, targetUserAccountId } = fields;
    return [{ uuid, eventFixtureId, targetUserAccountId, change: changeOf(method, fields, time) }];
  }

  private inBlock(eventFixtureId: number, block: EventUsersData): EventUsersData {
    return { ...block, data: this.inUsers(eventFixtureId, block.data) };
  }
}

function changeOf(method: AnswerMethod, fields: Request<AnswerMethod>, time: number): Partial<EventUser> {
  if (method === 'acknowledgeSelection') return { acknowledgedSelection: time, unsent: true };
  const { responseType, responseMessage } = fields as Request<'respondToEvent'>;
  return { responseType, responseMessage, respondedDate: time, unsent: true };
}

function byEvent(pending: Pending[]): ReadonlyMap<number, Pending[]> {
  const answers = new Map<number, Pending[]>();
  for (const answer of pending) {
    answers.set(answer.eventFixtureId, [...(answers.get(answer.eventFixtureId) ?? []), answer]);
  }
  return answers;
}

/** The latest answer counts. */
function withChanges(user: EventUser, pending: Pending[]): EventUser {
  return pending
    .filter(({ targetUserAccountId }) => targetUserAccountId === user.userAccountId)
    .reduce((changed, { change }) => ({ ...changed, ...change }), user);
}
