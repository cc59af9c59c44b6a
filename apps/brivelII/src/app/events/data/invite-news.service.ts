import { inject, Injectable } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import type { SocketRequest } from '@app/session/data/request-queue';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { Request } from '@common/wire/wire';

/** A series of changes is over if nothing else changes for this time. */
const SERIES = 5000;
/** People who mark others at the same event hear of several marks at once, after this time. */
const SOON = 1500;

interface ClubEvent {
  eventFixtureId: number;
  club: string;
}

interface Waiting {
  event: ClubEvent;
  timer: ReturnType<typeof setTimeout>;
}

/**
 * Makes other members' devices load the invited people of an event again, once for several changes. The message goes to
 * the event's club, even if the person has changed to another.
 */
@Injectable({ providedIn: 'root' })
export class InviteNewsService {
  private readonly wss = inject(WebsocketService);
  private readonly clubs = inject(ClubService);
  /** The messages that have yet to be sent, by club and event. */
  private readonly waiting = new Map<string, Waiting>();

  constructor() {
    // Many people put the phone away after the last mark. That stops the timers, so send all messages now.
    document.addEventListener('visibilitychange', () => {
      if (document.hidden) {
        for (const { event } of [...this.waiting.values()]) {
          this.tell(event);
        }
      }
    });
    this.wss.completedInBackground.subscribe((request) => {
      const eventFixtureId = markedIn(request);
      if (eventFixtureId) {
        this.soon(eventFixtureId, request.club);
      }
    });
  }

  now(eventFixtureId: number): void {
    this.tell({ eventFixtureId, club: this.clubs.getCurrentClub().club });
  }

  soon(eventFixtureId: number, club = this.clubs.getCurrentClub().club): void {
    if (!this.waiting.has(keyOf({ eventFixtureId, club }))) {
      this.plan({ eventFixtureId, club }, SOON);
    }
  }

  afterSeries(eventFixtureId: number): void {
    this.plan({ eventFixtureId, club: this.clubs.getCurrentClub().club }, SERIES);
  }

  private plan(event: ClubEvent, pause: number): void {
    clearTimeout(this.waiting.get(keyOf(event))?.timer);
    this.waiting.set(keyOf(event), { event, timer: setTimeout(() => this.tell(event), pause) });
  }

  private tell(event: ClubEvent): void {
    const { eventFixtureId, club } = event;
    clearTimeout(this.waiting.get(keyOf(event))?.timer);
    this.waiting.delete(keyOf(event));
    this.wss.push('pushEventUpdate', { eventFixtureId }, { club });
  }
}

const keyOf = ({ eventFixtureId, club }: ClubEvent) => `${club} ${eventFixtureId}`;

const marks = ['selectForEvent', 'draftForEvent', 'dropFromEvent', 'userPosition', 'setEventUserType'];

/**
 * The event in which a manager has selected or marked somebody. Answers are left out, because the server itself tells
 * others about them.
 */
function markedIn(request: SocketRequest): number | undefined {
  if (request.method === 'kestroCheckIn') {
    const { checkInData } = request as unknown as Request<'kestroCheckIn'>;
    return checkInData.managerCheckIn ? checkInData.eventFixtureId : undefined;
  }
  return marks.includes(request.method) ? Number(request['eventFixtureId']) : undefined;
}
