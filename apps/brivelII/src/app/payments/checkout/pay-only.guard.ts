import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { PlatformService } from '@app/platform/data/platform.service';
import { signedOutPage } from '@app/session/data/signed-out-page';
import { UserAccountService } from '@app/session/data/user-account.service';
import { combineLatest, map, take } from 'rxjs';

/**
 * Who follows a mailed request to pay and signs in for this visit only sees nothing but what they owe, and is signed
 * out afterwards. On a device that knows them it opens in the app.
 */
export const payOnly: CanActivateFn = ({ queryParamMap }, { url }) => {
  const account = inject(UserAccountService);
  const platform = inject(PlatformService);
  const router = inject(Router);
  return combineLatest([account.isAuthenticated, account.observeNativeStorage()]).pipe(
    take(1),
    map(([isAuthenticated, stored]) => {
      if (account.justRegistered) return true;

      const club = queryParamMap.get('clubCode');
      // Who was asked for money sees by whom before they log in.
      if (!isAuthenticated && !stored) {
        return (
          !club ||
          router.createUrlTree([signedOutPage(platform, url)], { queryParams: { club, returnUrl: url } })
        );
      }
      if (!isAuthenticated || account.rememberMe) return router.parseUrl(`/app${url}`);

      const { userAccountId, userHash } = account.getCurrentUser();
      const lastClub = club ?? account.clubService.getCurrentClub().club;
      account.justRegistered = { userHash, uaId: userAccountId, lastClub, from: 'loginAndPay' };
      return true;
    }),
  );
};
