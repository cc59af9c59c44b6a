import { inject, Injectable } from '@angular/core';
import type { Method, Reply, Request } from '@common/wire/wire';
import { BehaviorSubject } from 'rxjs';
import { ClubService } from './club.service';
import { WebsocketService } from './websocket.service';

/** The last answer to a request, and when the request was sent, or 0 if it never was. */
export interface SharedAnswer<Data> {
  lastStart: number;
  socketBehaviourSubject: BehaviorSubject<Data | undefined>;
  answer?: Promise<Data>;
}

/**
 * Shares one request and its answer between components that need the same data. When the club changes, all answers are
 * deleted.
 */
@Injectable({ providedIn: 'root' })
export class SocketSubjectCacheService {
  private readonly wss = inject(WebsocketService);
  private bsMap = new Map<string, SharedAnswer<unknown>>();

  constructor() {
    inject(ClubService).beforeClubChange.subscribe(() => this.clearMaps());
  }

  /**
   * Returns the shared answer to a request. `key` distinguishes requests with the same method, for example by an id.
   */
  getSubject<M extends Method>(method: M, key: string | number): SharedAnswer<Reply<M>> {
    const name = `${method}_${key}`;
    let shared = this.bsMap.get(name);
    if (!shared) {
      shared = { lastStart: 0, socketBehaviourSubject: new BehaviorSubject<unknown>(undefined) };
      this.bsMap.set(name, shared);
    }
    return shared as SharedAnswer<Reply<M>>;
  }

  /** Sends a request, unless the same one was sent less than `window` milliseconds ago. */
  request<M extends Method>(
    method: M,
    fields: Request<M>,
    key: string | number,
    maxAgeMs: number,
  ): Promise<Reply<M>> {
    const shared = this.getSubject(method, key);
    if (shared.answer && Date.now() - shared.lastStart < maxAgeMs) return shared.answer;

    const answer = this.wss.request(method, fields);
    shared.lastStart = Date.now();
    shared.socketBehaviourSubject.next(undefined);
    shared.answer = answer;
    answer.then(
      (data) => shared.answer === answer && shared.socketBehaviourSubject.next(data),
      // A failed request isn't shared, so the next caller sends it again.
      () => shared.answer === answer && delete shared.answer,
    );
    return answer;
  }

  clearMaps(): void {
    this.bsMap = new Map();
  }
}
