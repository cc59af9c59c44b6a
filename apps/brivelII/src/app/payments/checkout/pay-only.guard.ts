import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { UserAccountService } from '@app/session/data/user-account.service';
import { combineLatest, map, take } from 'rxjs';

/**
 * Who follows a mailed request to pay and signs in for this visit only sees nothing but what they owe, and is signed
 * out afterwards. On a device that knows them it opens in the app.
 */
export const payOnly: CanActivateFn = ({ queryParamMap }, { url }) => {
  const account = inject(UserAccountService);
  const router = inject(Router);
  return combineLatest([account.isAuthenticated, account.observeNativeStorage()]).pipe(
    take(1),
    map(([isAuthenticated, stored]) => {
      if (account.justRegistered || (!isAuthenticated && !stored)) return true;
      if (!isAuthenticated || account.rememberMe) return router.parseUrl(`/app${url}`);
      const { userAccountId, userHash } = account.getCurrentUser();
      const lastClub = queryParamMap.get('clubCode') ?? account.clubService.getCurrentClub().club;
      account.justRegistered = { userHash, uaId: userAccountId, lastClub, from: 'loginAndPay' };
      return true;
    }),
  );
};
