import { inject, Injector } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { combineLatest, first, from, map, switchMap } from 'rxjs';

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
  const [injector, router, utils] = [inject(Injector), inject(Router), inject(GeneralUtilsService)];
  const known = combineLatest([inject(UserAccountService).currentUser, inject(ClubService).currentClub]);
  // It knows the members, whom nobody should wait for on the first page.
  const treasurers = import('@app/contacts/data/section-treasurers.service');
  return from(treasurers).pipe(
    switchMap((file) => {
      injector.get(file.SectionTreasurersService);
      return known;
    }),
    // Until its address book is there, the person's record is that of the club before.
    first(([user, club]) => club.addressBookId > 0 && user.addressBookId === club.addressBookId),
    map(([user, club]) => keepsBooks(user, club, utils) || router.parseUrl('/app/dashboard')),
  );
};
