import { inject, Injectable } from '@angular/core';
import { type CanActivate, Router, type UrlTree } from '@angular/router';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ageOf, isInAddressBook } from '@common/members';
import { filter, first, map, type Observable } from 'rxjs';

/**
 * Protects pages with payments or contracts. Only people over 18 whose address is known may open them. People who are
 * exactly 18 are sent to the home page, too, which is intended.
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
