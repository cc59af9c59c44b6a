import { inject, Service } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { CheckInData, CheckInReportRow } from '@common/wire/check-in';
import { BehaviorSubject, type Observable } from 'rxjs';

/** If several screens request the check-ins for an event within this time, only one request is sent. */
const CACHE_DURATION_MS = 7000;
const RELOAD_TIMEOUT_MS = 20_000;
/** How long a check-in waits for the network. This is short, because people stand at the entrance. */
export const CHECK_IN_TIMEOUT_MS = 20_000;

/** Loads who has checked in at the club's venues, and checks members in. */
@Service()
export class KestroCheckInsService {
  private readonly socket = inject(WebsocketService);
  private readonly cache = inject(SocketSubjectCacheService);
  private readonly toasts = inject(ToastService);
  private readonly headless = inject(EventPublishService).showPuppet();
  private readonly refreshTrigger = new BehaviorSubject<unknown>(false);

  /**
   * The check-ins at a venue between two times. With an event's id and -1 for both times, all check-ins for that event.
   * Returns false if the request fails.
   */
  async getCheckInData(
    kestroUrl: string,
    startDate: number,
    endDate: number,
    eventFixtureId?: number,
  ): Promise<CheckInReportRow[] | false> {
    if (this.headless) return [];

    const fields = { kestroUrl, startDate, endDate, eventFixtureId };
    const cacheKey = `${startDate}_${endDate}_${eventFixtureId}`;
    const isForEvent = !kestroUrl && !!eventFixtureId;
    const request = isForEvent
      ? this.cache.request('kestroCheckIns', fields, cacheKey, CACHE_DURATION_MS)
      : this.socket.request('kestroCheckIns', fields);
    const reply = await toastOnError(this.toasts, request);
    return reply ? reply.checkIns : false;
  }

  getCheckInsOfEvent(eventFixtureId: number): Promise<CheckInReportRow[] | false> {
    return this.getCheckInData('', -1, -1, eventFixtureId);
  }

  /** All check-ins of the club, at any venue. */
  getAllCheckIns(): Promise<CheckInReportRow[] | false> {
    return this.getCheckInData('', -1, -1);
  }

  /**
   * Loads the check-ins again for a list on the screen. If the request fails, returns undefined without a message, so
   * that the list can stay.
   */
  async reloadCheckIns(
    kestroUrl: string,
    startDate: number,
    endDate: number,
    eventFixtureId?: number,
  ): Promise<CheckInReportRow[] | undefined> {
    const fields = { kestroUrl, startDate, endDate, eventFixtureId };
    try {
      const reply = await this.socket.request('kestroCheckIns', fields, { timeLimit: RELOAD_TIMEOUT_MS });
      return reply.checkIns;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return undefined;
    }
  }

  /** Returns false if the server refuses or can't be reached, after telling the person. */
  async checkInMember(checkInData: CheckInData): Promise<CheckInReportRow | false> {
    // A check-in by a manager waits for the network, even if the app is closed.
    const options = checkInData.managerCheckIn ? { persisted: true } : { timeLimit: CHECK_IN_TIMEOUT_MS };
    const request = this.socket.request('kestroCheckIn', { checkInData }, options);
    const reply = await toastOnError(this.toasts, request);
    return reply ? reply.checkIn : false;
  }

  /** Makes the next call of `getCheckInData()` load this event again. */
  expireCachedCheckIns(eventFixtureId: number): void {
    this.cache.getSubject('kestroCheckIns', `-1_-1_${eventFixtureId}`).lastStart = 0;
  }

  setRefreshTrigger(value: unknown): void {
    this.refreshTrigger.next(value);
  }

  getRefreshTrigger(): Observable<unknown> {
    return this.refreshTrigger;
  }
}
