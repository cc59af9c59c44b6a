import { inject, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { MINUTE_MS } from '@common/time';
import type { Method, Reply, Request } from '@common/wire/wire';
import { firstValueFrom } from 'rxjs';
import { toastOnMoneyError } from './toast-on-money-error';

/** Identical requests within this time share one answer. */
export const SHORT_CACHE_MS = 3000;
/** A longer time for data that many screens need and that hardly ever changes. */
export const LONG_CACHE_MS = MINUTE_MS;

/**
 * Sends the requests about the club's money. It shares answers between screens, and shows a message if a request fails.
 */
@Service()
export class MoneyRequestsService {
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);
  private readonly cache = inject(SocketSubjectCacheService);
  private readonly language = inject(LanguageService);

  /** The cache keys that were used for each method, so that `clearCache()` can find them. */
  private readonly cacheKeys = new Map<Method, Set<string | number>>();

  /** Checks the connection without showing a message. */
  isConnected(): Promise<boolean> {
    return firstValueFrom(this.socket.superConnectCheck());
  }

  /**
   * Waits for an answer. If the request fails, it shows a message and returns false. `toastId` identifies the message,
   * see `toastOnMoneyError()`.
   */
  toastOnError<T>(
    answer: Promise<T>,
    formatError?: (message: string) => string,
    toastId?: string,
  ): Promise<T | false> {
    return toastOnMoneyError(this.toasts, answer, formatError, toastId);
  }

  /** Removes the message about the last attempt when the user tries again. */
  dismissError(toastId: string): void {
    void this.toasts.dismiss(toastId);
  }

  /** Waits for an answer. If the request fails, it returns false without a message. */
  async falseOnError<T>(answer: Promise<T>): Promise<T | false> {
    try {
      return await answer;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return false;
    }
  }

  /**
   * Returns a function that puts a translated text before an error message, such as "Payment failed: No connection".
   */
  readonly prefixErrorWith = (key: string) => (message: string) => `${this.language.text(key)}: ${message}`;

  /** Sends a request, or returns the answer to the same one if that was sent less than `maxAge` milliseconds ago. */
  requestCached<M extends Method>(
    method: M,
    fields: Request<M>,
    cacheKey: string | number,
    maxAge: number,
  ): Promise<Reply<M>> {
    const usedKeys = this.cacheKeys.get(method) ?? new Set();
    usedKeys.add(cacheKey);
    this.cacheKeys.set(method, usedKeys);
    return this.cache.request(method, fields, cacheKey, maxAge);
  }

  /** Clears the cached answers of these methods. */
  clearCache(...methods: Method[]): void {
    for (const method of methods) {
      const usedKeys = this.cacheKeys.get(method) ?? [];
      for (const cacheKey of usedKeys) {
        // With this start time, the cached answer counts as outdated.
        this.cache.getSubject(method, cacheKey).lastStart = 0;
      }
      this.cacheKeys.delete(method);
    }
  }
}

/** The error text when the required memberships can't be loaded. */
export const requiredProductsErrorKey = 'socketErrors.getRequiredProductsError';
