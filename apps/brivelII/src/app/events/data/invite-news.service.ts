import { inject, Injectable } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import type { SocketRequest } from '@app/session/data/request-queue';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { Request } from '@common/wire/wire';

/** A series of changes has ended so long after its last one. */
const SERIES = 5000;
/** Who marks at another gate hears of several marks at once, but soon. */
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
 * Has the others' devices load who is invited to an event, once for several changes. It goes to the club of the event,
 * wherever the person is by then.
 */
@Injectable({ providedIn: 'root' })
export class InviteNewsService {
  private readonly wss = inject(WebsocketService);
  private readonly clubs = inject(ClubService);
  /** By club and event. */
  private readonly waiting = new Map<string, Waiting>();

  constructor() {
    // Who has marked everybody puts the phone away, which stops its timers.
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

/** In which event a manager picked somebody or marked who is there. Of answers the server tells by itself. */
function markedIn(request: SocketRequest): number | undefined {
  if (request.method === 'kestroCheckIn') {
    const { checkInData } = request as unknown as Request<'kestroCheckIn'>;
    return checkInData.managerCheckIn ? checkInData.eventFixtureId : undefined;
  }
  return marks.includes(request.method) ? Number(request['eventFixtureId']) : undefined;
}
