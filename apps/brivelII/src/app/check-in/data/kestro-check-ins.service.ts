import { inject, Injectable } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { CheckInReportRow } from '@common/wire/check-in';
import { BehaviorSubject, type Observable } from 'rxjs';

/** Screens that request the same event within this time share an answer. */
const SHARED = 7000;
const PATIENCE = 20_000;

/** Loads who has checked in at the club's venues. */
@Injectable({ providedIn: 'root' })
export class KestroCheckInsService {
  private readonly wss = inject(WebsocketService);
  private readonly bsms = inject(SocketSubjectCacheService);
  private readonly toasts = inject(ToastService);
  private readonly headless = inject(EventPublishService).showPuppet();
  private readonly refreshTrigger = new BehaviorSubject<unknown>(false);

  /**
   * The check-ins at a venue between two times. With an event's id and -1 for both times, all check-ins for that event.
   * Returns false if that fails.
   */
  async getCheckInData(
    kestroUrl: string,
    startDate: number,
    endDate: number,
    eventFixtureId?: number,
  ): Promise<CheckInReportRow[] | false> {
    if (this.headless) return [];

    const fields = { kestroUrl, startDate, endDate, eventFixtureId };
    const isShared = !kestroUrl && eventFixtureId;
    const key = `${startDate}_${endDate}_${eventFixtureId}`;
    const request = isShared
      ? this.bsms.request('kestroCheckIns', fields, key, SHARED)
      : this.wss.request('kestroCheckIns', fields);
    const answer = await toastOnError(this.toasts, request);
    return answer && answer.checkIns;
  }

  /**
   * Loads the check-ins again for a list on the screen. If that fails, returns undefined without a message, so that the
   * list can stay.
   */
  async lookAgain(
    kestroUrl: string,
    startDate: number,
    endDate: number,
    eventFixtureId?: number,
  ): Promise<CheckInReportRow[] | undefined> {
    const fields = { kestroUrl, startDate, endDate, eventFixtureId };
    try {
      return (await this.wss.request('kestroCheckIns', fields, { timeLimit: PATIENCE })).checkIns;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return undefined;
    }
  }

  /** The next call of `getCheckInData` loads this event again. */
  forget(eventFixtureId: number): void {
    this.bsms.getSubject('kestroCheckIns', `-1_-1_${eventFixtureId}`).lastStart = 0;
  }

  setRefreshTrigger(value: unknown): void {
    this.refreshTrigger.next(value);
  }

  getRefreshTrigger(): Observable<unknown> {
    return this.refreshTrigger;
  }
}
