import { inject, Service } from '@angular/core';
import { type CanActivate, Router, type UrlTree } from '@angular/router';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ageOf, isInAddressBook } from '@common/members';
import type { CurrentUser } from '@common/wire/session';
import { filter, first, map, type Observable } from 'rxjs';

/**
 * Protects pages with payments or contracts. Only members of the club who are over 18 may open them. All others,
 * including people who are exactly 18, are sent to the home page.
 */
@Service()
export class AdultWithAddressGuard implements CanActivate {
  private readonly account = inject(UserAccountService);
  private readonly router = inject(Router);

  canActivate(): Observable<boolean | UrlTree> {
    return this.account.currentUser.pipe(
      filter(({ userAccountId, address }) => userAccountId > 0 && address !== undefined),
      first(),
      map((user) => (isAdultMember(user) ? true : this.router.parseUrl('/app/dashboard'))),
    );
  }
}

function isAdultMember({ address, dob }: Pick<CurrentUser, 'address' | 'dob'>): boolean {
  const age = ageOf(dob);
  const isOldEnough = age === 'Unknown' || age > 18;
  return isInAddressBook({ address }) && !!dob && isOldEnough;
}
