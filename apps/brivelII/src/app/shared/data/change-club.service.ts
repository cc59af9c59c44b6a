import { inject, Injectable } from '@angular/core';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { Reply } from '@common/wire/wire';

/** What the club that is left hands over to the one that comes. */
@Injectable({ providedIn: 'root' })
export class ChangeClubService {
  /** The code of the club that is being switched to. */
  clubSwitchName = '';
  /** Opens once the new club's next events are there, which set it back to 0. */
  switchClubEventID = 0;
  private readonly wss = inject(WebsocketService);

  /** What is next for these people in these clubs, whichever is the current one. */
  getUsersEvents(userAccountIds: number[], addressBookIds: number[]): Promise<Reply<'getUsersEvents'>> {
    return this.wss.request('getUsersEvents', { userAccountIds, addressBookIds });
  }
}
