import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { draftStorageKeys } from '@app/session/data/stored-login.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { firstValueFrom } from 'rxjs';

/** The browser's way back leads nobody into the steps of a club that they have made, only of one that they are making. */
export const notBackIntoSteps: CanActivateFn = (route, state) => {
  const isBack = inject(Router).currentNavigation()?.trigger === 'popstate';
  const isMakingClub = !!sessionStorage.getItem(draftStorageKeys.newClub);
  return !isBack || isMakingClub || signedOut(route, state);
};

/** Who went back in the browser after signing in is still signed in. Without a club there is nothing to go to. */
export const signedOut: CanActivateFn = async ({ queryParams }) => {
  const router = inject(Router);
  const account = inject(UserAccountService);
  const isIn = (await firstValueFrom(account.isAuthenticated)) && !!account.clubService.getClubs().length;
  if (!isIn) return true;

  // A letter from one of their clubs brought them. Of a new one this device may not have heard.
  const club = String(queryParams['club'] ?? '');
  const isKnown = !club || account.clubService.nextCurrentClub(club);
  return router.createUrlTree(isKnown ? ['/app/dashboard'] : ['/app/dashboard', club]);
};
