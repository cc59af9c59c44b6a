import { inject, Injector } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { UserAccountService } from '@app/session/data/user-account.service';
import { Environment } from '@common/environment';
import { filter, firstValueFrom } from 'rxjs';

/** For one developer's account. Others stay where they are; the older web app around this one opens its own page. */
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
  // Who came by an address was nowhere before.
  return router.navigated ? false : router.parseUrl('/app/contacts');
};
