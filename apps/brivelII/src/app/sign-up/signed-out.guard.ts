import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { draftStorageKeys } from '@app/session/data/stored-login.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { firstValueFrom } from 'rxjs';

/** The browser's back button can return to the steps of a new club only while this club is still being created. */
export const blockReturnToFinishedSteps: CanActivateFn = (route, state) => {
  const isBackButton = inject(Router).currentNavigation()?.trigger === 'popstate';
  const isCreatingClub = !!sessionStorage.getItem(draftStorageKeys.newClub);
  if (!isBackButton || isCreatingClub) return true;

  return requireSignedOut(route, state);
};

/**
 * Sends people who are already signed in to the home page. Without a club they can stay, because home would have
 * nothing to show.
 */
export const requireSignedOut: CanActivateFn = async ({ queryParams }) => {
  const router = inject(Router);
  const account = inject(UserAccountService);
  const isSignedIn = await firstValueFrom(account.isAuthenticated);
  const hasClub = account.clubService.getClubs().length > 0;
  if (!isSignedIn || !hasClub) return true;

  // The link in a club's email contains the club's code.
  const linkedClub = String(queryParams['club'] ?? '');
  if (!linkedClub) return router.createUrlTree(['/app/dashboard']);

  const hasSwitched = account.clubService.nextCurrentClub(linkedClub);
  // If the club is new, it may not be on this device yet. Its code is then passed to the home page.
  return router.createUrlTree(hasSwitched ? ['/app/dashboard'] : ['/app/dashboard', linkedClub]);
};
