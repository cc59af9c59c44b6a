import { Injectable } from '@angular/core';

/** What the club that is left hands over to the one that comes. */
@Injectable({ providedIn: 'root' })
export class ChangeClubService {
  /** The code of the club that is being switched to. */
  clubSwitchName = '';
  /** Opens once the new club's next events are there, which set it back to 0. */
  switchClubEventID = 0;
}
