import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { UserAccountService } from '@app/session/data/user-account.service';
import { firstValueFrom } from 'rxjs';

/** Who went back in the browser after signing in is still signed in. Without a club there is nothing to go to. */
export const signedOut: CanActivateFn = async ({ queryParams }) => {
  const router = inject(Router);
  const account = inject(UserAccountService);
  const isIn = (await firstValueFrom(account.isAuthenticated)) && !!account.clubService.getClubs().length;
  // A letter from one of their clubs brought them.
  if (isIn && queryParams['club']) account.clubService.nextCurrentClub(String(queryParams['club']));
  return !isIn || router.parseUrl('/app/dashboard');
};
