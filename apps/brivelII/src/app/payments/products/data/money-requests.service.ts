import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { MINUTE_MS } from '@common/time';
import type { Method, Reply, Request } from '@common/wire/wire';
import { firstValueFrom } from 'rxjs';
import { toldAs } from './told-as';

/** Several screens that ask within this time share an answer. */
export const SHARED = 3000;
/** For questions that many screens ask, and whose answer hardly changes. */
export const LONG = MINUTE_MS;

/** How everything about the club's money is asked, and who hears when it fails. */
@Injectable({ providedIn: 'root' })
export class MoneyRequestsService {
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);
  private readonly bsms = inject(SocketSubjectCacheService);
  private readonly language = inject(LanguageService);

  /** By method: what was asked lately, as the shared answers are called. */
  private readonly asked = new Map<Method, Set<string | number>>();

  /** Without a word to the person. */
  isConnected(): Promise<boolean> {
    return firstValueFrom(this.wss.superConnectCheck());
  }

  /** False after a failure, which the person is told of. */
  told<T>(answer: Promise<T>, words?: (message: string) => string, what?: string): Promise<T | false> {
    return toldAs(this.toasts, answer, words, what);
  }

  /** Who tries `what` again needs no word any more of how it went before. */
  triedAgain(what: string): void {
    void this.toasts.dismiss(what);
  }

  /** False after a failure, for pages that say themselves when there is nothing to show. */
  async quietly<T>(answer: Promise<T>): Promise<T | false> {
    try {
      return await answer;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return false;
    }
  }

  /** What failed, and then why. */
  readonly after = (key: string) => (message: string) => `${this.language.text(key)}: ${message}`;

  /** Asks the server, unless somebody did so a moment ago. */
  shared<M extends Method>(
    method: M,
    fields: Request<M>,
    key: string | number,
    window: number,
  ): Promise<Reply<M>> {
    this.asked.set(method, (this.asked.get(method) ?? new Set()).add(key));
    return this.bsms.request(method, fields, key, window);
  }

  /** Whoever asks next gets a new answer. */
  forget(...methods: Method[]): void {
    for (const method of methods) {
      for (const key of this.asked.get(method) ?? []) {
        this.bsms.getSubject(method, key).lastStart = 0;
      }
      this.asked.delete(method);
    }
  }
}

/** Several requests about money share it. */
export const noRequired = 'socketErrors.getRequiredProductsError';
