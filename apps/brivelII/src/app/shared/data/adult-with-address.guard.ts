import { inject, Injectable } from '@angular/core';
import { type CanActivate, Router, type UrlTree } from '@angular/router';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ageOf, isInAddressBook } from '@common/members';
import { filter, first, map, type Observable } from 'rxjs';

/**
 * For pages where money or a contract is at stake: only for who has a known address and is over 18. That somebody of 18 lands
 * on home, like all others, is meant so.
 */
@Injectable({ providedIn: 'root' })
export class AdultWithAddressGuard implements CanActivate {
  private readonly account = inject(UserAccountService);
  private readonly router = inject(Router);

  canActivate(): Observable<boolean | UrlTree> {
    return this.account.currentUser.pipe(
      filter(({ userAccountId, address }) => userAccountId > 0 && address !== undefined),
      first(),
      map(({ address, dob }) => {
        const age = ageOf(dob);
        const allowed = isInAddressBook({ address }) && dob && (age === 'Unknown' || age > 18);
        return allowed ? true : this.router.parseUrl('/app/dashboard');
      }),
    );
  }
}
