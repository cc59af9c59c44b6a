import { inject, Injectable } from '@angular/core';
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
@Injectable({ providedIn: 'root' })
export class InviteNewsService {
  private readonly wss = inject(WebsocketService);
  private readonly clubs = inject(ClubService);
  /** The messages that have yet to be sent, by club and event. */
  private readonly pendingRefreshes = new Map<string, PendingRefresh>();

  constructor() {
    // Many people put the phone away after they have marked everybody. That stops the timers, so send all messages now.
    document.addEventListener('visibilitychange', () => {
      if (document.hidden) {
        for (const { event } of [...this.pendingRefreshes.values()]) {
          this.sendRefresh(event);
        }
      }
    });
    this.wss.completedInBackground.subscribe((request) => {
      const eventFixtureId = eventIdOfMark(request);
      if (eventFixtureId) {
        this.refreshOthersSoon(eventFixtureId, request.club);
      }
    });
  }

  refreshOthersNow(eventFixtureId: number): void {
    this.sendRefresh({ eventFixtureId, club: this.clubs.getCurrentClub().club });
  }

  refreshOthersSoon(eventFixtureId: number, club = this.clubs.getCurrentClub().club): void {
    if (!this.pendingRefreshes.has(refreshKey({ eventFixtureId, club }))) {
      this.scheduleRefresh({ eventFixtureId, club }, COLLECTING_MS);
    }
  }

  refreshOthersAfterSeries(eventFixtureId: number): void {
    this.scheduleRefresh({ eventFixtureId, club: this.clubs.getCurrentClub().club }, SERIES_PAUSE_MS);
  }

  private scheduleRefresh(event: ClubEvent, pause: number): void {
    clearTimeout(this.pendingRefreshes.get(refreshKey(event))?.timer);
    this.pendingRefreshes.set(refreshKey(event), {
      event,
      timer: setTimeout(() => this.sendRefresh(event), pause),
    });
  }

  private sendRefresh(event: ClubEvent): void {
    const { eventFixtureId, club } = event;
    clearTimeout(this.pendingRefreshes.get(refreshKey(event))?.timer);
    this.pendingRefreshes.delete(refreshKey(event));
    this.wss.push('pushEventUpdate', { eventFixtureId }, { club });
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
  return markingMethods.includes(request.method) ? Number(request['eventFixtureId']) : undefined;
}
