import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { PlatformService } from '@app/platform/data/platform.service';
import { signedOutPage } from '@app/session/data/signed-out-page';
import { UserAccountService } from '@app/session/data/user-account.service';
import { combineLatest, map, take } from 'rxjs';

/**
 * Opens the payments for people who follow the link in an emailed invoice. If they don't want to be remembered on this
 * device, they only see their payments, and are signed out afterwards. Otherwise, the payments open in the app.
 */
export const payOnlyGuard: CanActivateFn = ({ queryParamMap }, { url }) => {
  const account = inject(UserAccountService);
  const platform = inject(PlatformService);
  const router = inject(Router);
  return combineLatest([account.isAuthenticated, account.observeNativeStorage()]).pipe(
    take(1),
    map(([isAuthenticated, storedLogin]) => {
      if (account.justRegistered) return true;

      const club = queryParamMap.get('clubCode');
      const isSignedOut = !isAuthenticated && !storedLogin;
      if (isSignedOut) {
        if (!club) return true;
        // Before they sign in, people see which club has sent the invoice.
        const queryParams = { club, returnUrl: url };
        return router.createUrlTree([signedOutPage(platform, url)], { queryParams });
      }
      const opensInApp = !isAuthenticated || account.rememberMe;
      if (opensInApp) return router.parseUrl(`/app${url}`);

      const { userAccountId, userHash } = account.getCurrentUser();
      const lastClub = club ?? account.clubService.getCurrentClub().club;
      account.justRegistered = { userHash, uaId: userAccountId, lastClub, from: 'loginAndPay' };
      return true;
    }),
  );
};
