import { inject, Service } from '@angular/core';
import { ClubSwitchService } from '@app/home/data/club-switch.service';
import { ClubService, SUPPORT_CLUB } from '@app/session/data/club.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { ClubRecord } from '@common/wire/session';

const REQUEST_TIMEOUT_MS = 10_000;

/** Finds an event in the person's other clubs, if a link leads to one that isn't in the current club. */
@Service()
export class EventElsewhereService {
  private readonly clubs = inject(ClubService);
  private readonly clubSwitch = inject(ClubSwitchService);
  private readonly socket = inject(WebsocketService);

  /** Switches to the club that has the event, and opens the path there. Returns false if no club has it. */
  async openInOtherClub(eventFixtureId: number, path: string): Promise<boolean> {
    const currentClub = this.clubs.getCurrentClub().club;
    const otherClubs = this.clubs
      .getClubs()
      .filter(({ club }) => club !== currentClub && club !== SUPPORT_CLUB);
    const isConnected = this.socket.connected === 'isOpenWs';
    if (!otherClubs.length || !isConnected) return false;

    const results = await Promise.all(otherClubs.map((club) => this.hasEvent(club, eventFixtureId)));
    const clubWithEvent = otherClubs.find((_, index) => results[index]);
    const hasSwitchedMeanwhile = this.clubs.getCurrentClub().club !== currentClub;
    if (!clubWithEvent || hasSwitchedMeanwhile) return false;

    await this.clubSwitch.switchTo(clubWithEvent, { path });
    return true;
  }

  private async hasEvent({ club }: ClubRecord, eventFixtureId: number): Promise<boolean> {
    try {
      await this.socket.request(
        'getEventFixture',
        { eventFixtureId },
        { club, timeLimit: REQUEST_TIMEOUT_MS },
      );
      return true;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return false;
    }
  }
}
