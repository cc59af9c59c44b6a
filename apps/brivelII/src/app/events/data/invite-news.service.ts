import { inject, Service } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import type { SocketRequest } from '@app/session/data/request-queue';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { Request } from '@common/wire/wire';

/** `refreshOthersAfterSeries` waits until nothing has changed for this time. */
const SERIES_PAUSE_MS = 5000;
/** `refreshOthersSoon` collects changes for this time, and reports them in one message. */
const COLLECTING_MS = 1500;

interface ClubEvent {
  eventFixtureId: number;
  club: string;
}

interface PendingRefresh {
  event: ClubEvent;
  timer: ReturnType<typeof setTimeout>;
}

/**
 * Makes other members' devices load the invited people of an event again, once for several changes. The message goes to
 * the event's club, even if the person has opened another club since.
 */
@Service()
export class InviteNewsService {
  private readonly socket = inject(WebsocketService);
  private readonly clubs = inject(ClubService);
  /** The messages that have yet to be sent, by club and event. */
  private readonly pendingRefreshes = new Map<string, PendingRefresh>();

  constructor() {
    document.addEventListener('visibilitychange', () => {
      if (document.hidden) {
        this.sendAllRefreshes();
      }
    });
    this.socket.completedInBackground.subscribe((request) => {
      const eventFixtureId = eventIdOfMark(request);
      if (eventFixtureId) {
        this.refreshOtherDevicesSoon(eventFixtureId, request.club);
      }
    });
  }

  /**
   * Sends all waiting messages now. Many people put the phone away after marking the last person, which stops the
   * timers.
   */
  private sendAllRefreshes(): void {
    for (const { event } of [...this.pendingRefreshes.values()]) {
      this.sendRefresh(event);
    }
  }

  refreshOtherDevicesNow(eventFixtureId: number): void {
    const { club } = this.clubs.getCurrentClub();
    this.sendRefresh({ eventFixtureId, club });
  }

  refreshOtherDevicesSoon(eventFixtureId: number, club = this.clubs.getCurrentClub().club): void {
    const event = { eventFixtureId, club };
    const isAlreadyPending = this.pendingRefreshes.has(refreshKey(event));
    if (!isAlreadyPending) {
      this.scheduleRefresh(event, COLLECTING_MS);
    }
  }

  refreshOtherDevicesAfterSeries(eventFixtureId: number): void {
    const { club } = this.clubs.getCurrentClub();
    this.scheduleRefresh({ eventFixtureId, club }, SERIES_PAUSE_MS);
  }

  private scheduleRefresh(event: ClubEvent, delayMs: number): void {
    const key = refreshKey(event);
    clearTimeout(this.pendingRefreshes.get(key)?.timer);
    const timer = setTimeout(() => this.sendRefresh(event), delayMs);
    this.pendingRefreshes.set(key, { event, timer });
  }

  private sendRefresh(event: ClubEvent): void {
    const key = refreshKey(event);
    clearTimeout(this.pendingRefreshes.get(key)?.timer);
    this.pendingRefreshes.delete(key);
    const { eventFixtureId, club } = event;
    this.socket.push('pushEventUpdate', { eventFixtureId }, { club });
  }
}

const refreshKey = ({ eventFixtureId, club }: ClubEvent) => `${club} ${eventFixtureId}`;

const markingMethods = [
  'selectForEvent',
  'draftForEvent',
  'dropFromEvent',
  'userPosition',
  'setEventUserType',
];

/**
 * The id of the event in which the request selects or marks somebody. Undefined for members' answers, because the
 * server itself tells others about them.
 */
function eventIdOfMark(request: SocketRequest): number | undefined {
  if (request.method === 'kestroCheckIn') {
    const { checkInData } = request as unknown as Request<'kestroCheckIn'>;
    return checkInData.managerCheckIn ? checkInData.eventFixtureId : undefined;
  }
  const isMark = markingMethods.includes(request.method);
  return isMark ? Number(request['eventFixtureId']) : undefined;
}
