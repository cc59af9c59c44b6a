import { inject, Service } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubRecord } from '@common/wire/session';
import { combineLatest, map, type Observable, startWith } from 'rxjs';

export function unreadTotal({ unreadChatCount, unreadNotificationCount }: ClubRecord): number {
  return (unreadChatCount ?? 0) + (unreadNotificationCount ?? 0);
}

export interface OtherClubs {
  /** Whether the person can switch to another club. */
  canChange: boolean;
  unread: number;
}

/** Counts unread messages in the person's other clubs. */
@Service()
export class OtherClubsService {
  private readonly account = inject(UserAccountService);

  readonly otherClubs: Observable<OtherClubs> = combineLatest([
    this.account.clubService.clubsSubscriber,
    this.account.clubService.currentClub,
  ]).pipe(
    map(([clubs, { addressBookId }]) => {
      const others = clubs.filter((club) => club.addressBookId !== addressBookId);
      return {
        // Administrators who look at a member's account have to stay in their own club.
        canChange: clubs.length > 1 && !this.account.loggedInUsingAssume,
        unread: addressBookId ? others.reduce((sum, club) => sum + unreadTotal(club), 0) : 0,
      };
    }),
    startWith({ canChange: false, unread: 0 }),
  );
}
