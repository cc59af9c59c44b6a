import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { DAY_MS } from '@common/time';
import { combineLatest, map, type Observable } from 'rxjs';

/** If a club has fewer members than this, its administrators are asked to invite more. */
const HARDLY_ANYBODY = 5;
const TWO_WEEKS = 14 * DAY_MS;

/** Decides which tips an administrator sees in a new or almost empty club. */
@Injectable({ providedIn: 'root' })
export class FirstStepsService {
  private readonly addressBook = inject(AddressBookService);

  /**
   * `invite` is false for ever after the person has dismissed it, which records the action "dismissedInviteMorePrompt".
   */
  readonly steps: Observable<{ isNewClub: boolean; invite: boolean }> = combineLatest([
    inject(ClubService).currentClub,
    this.addressBook.full2022AddressBookReady,
    this.addressBook.watchViewAddressBook(),
    inject(UserActionService).hasAction('dismissedInviteMorePrompt'),
    inject(RightsService).rightsChanges,
  ]).pipe(
    map(([{ createdDateTimestamp }, ready, members, dismissed, { clubAdmin, canSetUpClub }]) => ({
      isNewClub: canSetUpClub && Date.now() - createdDateTimestamp < TWO_WEEKS,
      invite:
        clubAdmin && ready && !!members?.length && members.length < HARDLY_ANYBODY && dismissed === false,
    })),
  );
}
