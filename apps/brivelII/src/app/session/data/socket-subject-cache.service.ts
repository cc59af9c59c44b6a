import { inject, Service } from '@angular/core';
import type { Method, Reply, Request } from '@common/wire/wire';
import { BehaviorSubject } from 'rxjs';
import { ClubService } from './club.service';
import { WebsocketService } from './websocket.service';

/** The last answer to a request. `lastStart` is the time at which the request was sent, or 0 if it never was. */
export interface SharedAnswer<Data> {
  lastStart: number;
  socketBehaviourSubject: BehaviorSubject<Data | undefined>;
  answer?: Promise<Data>;
}

/**
 * Shares one request and its answer between components that need the same data. When the club changes, all answers are
 * deleted.
 */
@Service()
export class SocketSubjectCacheService {
  private readonly socket = inject(WebsocketService);
  private bsMap = new Map<string, SharedAnswer<unknown>>();

  constructor() {
    inject(ClubService).beforeClubChange.subscribe(() => this.clearMaps());
  }

  /**
   * Returns the shared answer to a request. `key` distinguishes requests with the same method, for example by an id.
   */
  getSubject<M extends Method>(method: M, key: string | number): SharedAnswer<Reply<M>> {
    const name = `${method}_${key}`;
    const knownAnswer = this.bsMap.get(name);
    if (knownAnswer) return knownAnswer as SharedAnswer<Reply<M>>;

    const socketBehaviourSubject = new BehaviorSubject<Reply<M> | undefined>(undefined);
    const newAnswer: SharedAnswer<Reply<M>> = { lastStart: 0, socketBehaviourSubject };
    this.bsMap.set(name, newAnswer as SharedAnswer<unknown>);
    return newAnswer;
  }

  /** Sends a request, unless the same one was sent less than `maxAgeMs` milliseconds ago. */
  request<M extends Method>(
    method: M,
    fields: Request<M>,
    key: string | number,
    maxAgeMs: number,
  ): Promise<Reply<M>> {
    const shared = this.getSubject(method, key);
    const isRecent = Date.now() - shared.lastStart < maxAgeMs;
    if (shared.answer && isRecent) return shared.answer;

    const answer = this.socket.request(method, fields);
    shared.lastStart = Date.now();
    shared.socketBehaviourSubject.next(undefined);
    shared.answer = answer;
    publishWhenAnswered(shared, answer);
    return answer;
  }

  clearMaps(): void {
    this.bsMap = new Map();
  }
}

/** Publishes the answer as soon as it arrives, unless the request was sent again in the meantime. */
function publishWhenAnswered<Data>(shared: SharedAnswer<Data>, answer: Promise<Data>): void {
  const isLatestAnswer = () => shared.answer === answer;
  const publish = (data: Data) => {
    if (isLatestAnswer()) {
      shared.socketBehaviourSubject.next(data);
    }
  };
  // A failed request isn't shared, so the next caller sends it again.
  const forget = () => {
    if (isLatestAnswer()) {
      delete shared.answer;
    }
  };
  answer.then(publish, forget);
}
