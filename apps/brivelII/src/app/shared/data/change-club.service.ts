import { inject, Service } from '@angular/core';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { Reply } from '@common/wire/wire';

/** Keeps data for the next club while somebody switches between clubs. */
@Service()
export class ChangeClubService {
  /** The code of the club to which the person is switching. */
  clubSwitchName = '';
  /** The id of an event to open once the events of the new club are loaded. Then it is reset to 0. */
  switchClubEventID = 0;
  private readonly socket = inject(WebsocketService);

  /** Loads the next events of these people in these clubs, which needn't include the current one. */
  getUsersEvents(userAccountIds: number[], addressBookIds: number[]): Promise<Reply<'getUsersEvents'>> {
    return this.socket.request('getUsersEvents', { userAccountIds, addressBookIds });
  }
}
