import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { SectionTreasurersService } from '@app/contacts/data/section-treasurers.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { combineLatest, first, map } from 'rxjs';

/** Who keeps the club's books, or those of a section. Some administrators look after other things. */
export function keepsBooks(
  { userAccountId, voucherAdministrator, address, addressBookId }: CurrentUser,
  club: Pick<ClubRecord, 'addressBookId'>,
  utils: GeneralUtilsService,
): boolean {
  const { noPayments, isTreasurer } = address?.clubAccesses?.access ?? {};
  const isKeeper = !!voucherAdministrator || !!isTreasurer || utils.isSectionTreasurer(userAccountId);
  return addressBookId === club.addressBookId && !noPayments && isKeeper;
}

/** For pages that show the club's money; all others land on home. */
export const paymentsGuard: CanActivateFn = () => {
  const [router, utils] = [inject(Router), inject(GeneralUtilsService)];
  inject(SectionTreasurersService);
  return combineLatest([inject(UserAccountService).currentUser, inject(ClubService).currentClub]).pipe(
    // Until its address book is there, the person's record is that of the club before.
    first(([user, club]) => club.addressBookId > 0 && user.addressBookId === club.addressBookId),
    map(([user, club]) => keepsBooks(user, club, utils) || router.parseUrl('/app/dashboard')),
  );
};
