import { inject, Injectable } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubRecord } from '@common/wire/session';
import { combineLatest, map, type Observable, startWith } from 'rxjs';

export function unreadTotal({ unreadChatCount, unreadNotificationCount }: ClubRecord): number {
  return (unreadChatCount ?? 0) + (unreadNotificationCount ?? 0);
}

export interface OtherClubs {
  /** The person has a club to change to, and may. */
  canChange: boolean;
  unread: number;
}

/** What waits for the person in their other clubs. */
@Injectable({ providedIn: 'root' })
export class OtherClubsService {
  private readonly account = inject(UserAccountService);

  readonly state: Observable<OtherClubs> = combineLatest([
    this.account.clubService.clubsSubscriber,
    this.account.clubService.currentClub,
  ]).pipe(
    map(([clubs, { addressBookId }]) => {
      const others = clubs.filter((club) => club.addressBookId !== addressBookId);
      return {
        // Who looks at a member's account on their behalf stays in the club that they came for.
        canChange: clubs.length > 1 && !this.account.loggedInUsingAssume,
        unread: addressBookId ? others.reduce((sum, club) => sum + unreadTotal(club), 0) : 0,
      };
    }),
    startWith({ canChange: false, unread: 0 }),
  );
}
