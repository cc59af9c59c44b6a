import { inject, Injectable } from '@angular/core';
import type { Method, Reply, Request } from '@common/wire/wire';
import { BehaviorSubject } from 'rxjs';
import { ClubService } from './club.service';
import { WebsocketService } from './websocket.service';

/** The last answer to a question, and when it was asked; 0 when it never was. */
export interface SharedAnswer<Data> {
  lastStart: number;
  socketBehaviourSubject: BehaviorSubject<Data | undefined>;
  answer?: Promise<Data>;
}

/** Several screens that want the same at once share one request and its answer, as long as the club stays. */
@Injectable({ providedIn: 'root' })
export class SocketSubjectCacheService {
  private readonly wss = inject(WebsocketService);
  private bsMap = new Map<string, SharedAnswer<unknown>>();

  constructor() {
    inject(ClubService).beforeClubChange.subscribe(() => this.clearMaps());
  }

  /** `key` tells apart what a method can be asked for, such as an id. */
  getSubject<M extends Method>(method: M, key: string | number): SharedAnswer<Reply<M>> {
    const name = `${method}_${key}`;
    let shared = this.bsMap.get(name);
    if (!shared) {
      shared = { lastStart: 0, socketBehaviourSubject: new BehaviorSubject<unknown>(undefined) };
      this.bsMap.set(name, shared);
    }
    return shared as SharedAnswer<Reply<M>>;
  }

  /** Asks the server, unless somebody did so less than `window` milliseconds ago. */
  request<M extends Method>(
    method: M,
    fields: Request<M>,
    key: string | number,
    window: number,
  ): Promise<Reply<M>> {
    const shared = this.getSubject(method, key);
    if (shared.answer && Date.now() - shared.lastStart < window) return shared.answer;

    const answer = this.wss.request(method, fields);
    shared.lastStart = Date.now();
    shared.socketBehaviourSubject.next(undefined);
    shared.answer = answer;
    answer.then(
      (data) => shared.answer === answer && shared.socketBehaviourSubject.next(data),
      // A failure isn't kept: who comes next asks anew.
      () => shared.answer === answer && delete shared.answer,
    );
    return answer;
  }

  clearMaps(): void {
    this.bsMap = new Map();
  }
}
