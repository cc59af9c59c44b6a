import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { MINUTE_MS } from '@common/time';
import type { Method, Reply, Request } from '@common/wire/wire';
import { firstValueFrom } from 'rxjs';
import { toldAs } from './told-as';

/** Requests within this time share an answer. */
export const SHARED = 3000;
/** The same for data that many screens need and that hardly ever changes. */
export const LONG = MINUTE_MS;

/**
 * Sends the requests about the club's money. It shares answers between screens, and shows a message if a request fails.
 */
@Injectable({ providedIn: 'root' })
export class MoneyRequestsService {
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);
  private readonly bsms = inject(SocketSubjectCacheService);
  private readonly language = inject(LanguageService);

  /** The cache keys that were used for each method, so that `forget()` can clear them. */
  private readonly asked = new Map<Method, Set<string | number>>();

  /** Checks the connection without showing a message. */
  isConnected(): Promise<boolean> {
    return firstValueFrom(this.wss.superConnectCheck());
  }

  /**
   * Waits for an answer. If the request fails, it shows a message and returns false. `what` identifies the message, see
   * `toldAs()`.
   */
  told<T>(answer: Promise<T>, words?: (message: string) => string, what?: string): Promise<T | false> {
    return toldAs(this.toasts, answer, words, what);
  }

  /** Removes the message about the last attempt when the user tries again. */
  triedAgain(what: string): void {
    void this.toasts.dismiss(what);
  }

  /** Waits for an answer. If the request fails, it returns false without a message. */
  async quietly<T>(answer: Promise<T>): Promise<T | false> {
    try {
      return await answer;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return false;
    }
  }

  /** Returns a function that puts this text before an error message, such as "Payment failed: No connection". */
  readonly after = (key: string) => (message: string) => `${this.language.text(key)}: ${message}`;

  /** Sends a request, or returns the answer to the same one if that was sent within `window` milliseconds. */
  shared<M extends Method>(
    method: M,
    fields: Request<M>,
    key: string | number,
    window: number,
  ): Promise<Reply<M>> {
    this.asked.set(method, (this.asked.get(method) ?? new Set()).add(key));
    return this.bsms.request(method, fields, key, window);
  }

  /** Clears the cached answers of these methods. */
  forget(...methods: Method[]): void {
    for (const method of methods) {
      for (const key of this.asked.get(method) ?? []) {
        this.bsms.getSubject(method, key).lastStart = 0;
      }
      this.asked.delete(method);
    }
  }
}

/** The error text when the required memberships can't be loaded. */
export const noRequired = 'socketErrors.getRequiredProductsError';
