import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { draftStorageKeys } from '@app/session/data/stored-login.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { firstValueFrom } from 'rxjs';

/** The browser's back button can return to the steps of a new club only while this club is still being created. */
export const blockReturnToFinishedSteps: CanActivateFn = (route, state) => {
  const isBack = inject(Router).currentNavigation()?.trigger === 'popstate';
  const isMakingClub = !!sessionStorage.getItem(draftStorageKeys.newClub);
  return !isBack || isMakingClub || requireSignedOut(route, state);
};

/**
 * Sends people who are already signed in to the home page. Without a club they can stay, because home would have
 * nothing to show.
 */
export const requireSignedOut: CanActivateFn = async ({ queryParams }) => {
  const router = inject(Router);
  const account = inject(UserAccountService);
  const isIn = (await firstValueFrom(account.isAuthenticated)) && !!account.clubService.getClubs().length;
  if (!isIn) return true;

  // The link in a club's email contains the club's code. A new club may not be on this device yet.
  const club = String(queryParams['club'] ?? '');
  const isKnown = !club || account.clubService.nextCurrentClub(club);
  return router.createUrlTree(isKnown ? ['/app/dashboard'] : ['/app/dashboard', club]);
};
