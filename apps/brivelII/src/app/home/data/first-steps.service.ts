import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { DAY_MS } from '@common/time';
import { combineLatest, map, type Observable } from 'rxjs';

/** If a club has fewer members than this, its administrators are asked to invite more. */
const SMALL_CLUB_SIZE = 5;
const NEW_CLUB_MS = 14 * DAY_MS;

/** Decides which tips an administrator sees in a new or almost empty club. */
@Service()
export class FirstStepsService {
  private readonly addressBook = inject(AddressBookService);

  /** Whether to show the first steps of a new club, and whether to suggest inviting more members. */
  readonly steps: Observable<{ isNewClub: boolean; invite: boolean }> = combineLatest([
    inject(ClubService).currentClub,
    this.addressBook.full2022AddressBookReady,
    this.addressBook.watchViewAddressBook(),
    inject(UserActionService).hasAction('dismissedInviteMorePrompt'),
    inject(RightsService).rightsChanges,
  ]).pipe(
    map(([club, isAddressBookReady, members, dismissal, rights]) => {
      const clubAge = Date.now() - club.createdDateTimestamp;
      const memberCount = members?.length ?? 0;
      const isAlmostEmpty = memberCount > 0 && memberCount < SMALL_CLUB_SIZE;
      const isNotDismissed = dismissal === false;
      return {
        isNewClub: rights.canSetUpClub && clubAge < NEW_CLUB_MS,
        invite: rights.clubAdmin && isAddressBookReady && isAlmostEmpty && isNotDismissed,
      };
    }),
  );
}
