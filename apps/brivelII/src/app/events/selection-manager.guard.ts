import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { UserAccountService } from '@app/session/data/user-account.service';
import { managerLabelIds } from '@common/members';
import { combineLatest, filter, map, take } from 'rxjs';

/** Only who manages teams picks them. */
export const selectionManagerGuard: CanActivateFn = () => {
  const router = inject(Router);
  const { currentUser, clubService } = inject(UserAccountService);
  return combineLatest([currentUser, clubService.currentClub]).pipe(
    // Until its address book is there, the person's record is that of the club before.
    filter(([{ address }, club]) => !!address && address.addressBookId === club.addressBookId),
    map(([{ address, voucherAdministrator, addressLabels }]) => {
      const manages = !!voucherAdministrator || managerLabelIds(addressLabels).size > 0;
      return (manages && !address?.clubAccesses?.access?.noTeamAdmin) || router.parseUrl('/app/events');
    }),
    take(1),
  );
};
