import { inject, Injector } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { UserAccountService } from '@app/session/data/user-account.service';
import { Environment } from '@common/environment';
import { filter, firstValueFrom } from 'rxjs';

/**
 * Opens a page only for one developer's account. If the older web app contains this one, it opens its own page for
 * everybody else.
 */
export const superAdminGuard: CanActivateFn = async (_, { url }) => {
  const injector = inject(Injector);
  const router = inject(Router);
  const { userAccountId, email } = Environment.superAdmin;
  const signedIn = inject(UserAccountService).currentUser.pipe(filter((user) => user.userAccountId > 0));
  const user = await firstValueFrom(signedIn);
  if ((userAccountId && user.userAccountId === userAccountId) || (email && user.email === email)) return true;

  if (url.includes('teams')) {
    const { OldBrivelService } = await import('@app/settings/data/old-brivel.service');
    injector.get(OldBrivelService).navigateTarget('contacts/teams');
  }
  // If the person has typed the address, there is no previous page on which they could stay.
  return router.navigated ? false : router.parseUrl('/app/contacts');
};
