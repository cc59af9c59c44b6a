/*
 * Holds navigation until a signed-in user is known, then compares them with the configured account
 * and either admits them or turns them away.
 */
import { inject, Injector } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { UserAccountService } from '@app/session/data/user-account.service';
import { Environment } from '@common/environment';
import type { CurrentUser } from '@common/wire/session';
import { filter, firstValueFrom } from 'rxjs';

/** Opens a page only for one developer's account. */
export const superAdminGuard: CanActivateFn = async (_, { url }) => {
  // Injection only works before the first await, so the injector is kept for the service that is
  // imported later.
  const injector = inject(Injector);
  const router = inject(Router);
  const signedInUser = inject(UserAccountService).currentUser.pipe(filter((user) => user.userAccountId > 0));
  const user = await firstValueFrom(signedInUser);
  if (isSuperAdmin(user)) return true;

  if (url.includes('teams')) {
    const { OldBrivelService } = await import('@app/settings/data/old-brivel.service');
    injector.get(OldBrivelService).navigateTarget('contacts/teams');
  }
  // If the person has typed the address, there is no previous page on which they could stay.
  const hasPreviousPage = router.navigated;
  // False cancels the navigation and leaves the current page open, while a parsed URL redirects.
  return hasPreviousPage ? false : router.parseUrl('/app/contacts');
};

function isSuperAdmin(user: CurrentUser): boolean {
  const { userAccountId, email } = Environment.superAdmin;
  // One match is enough, but an unset id or email matches nobody.
  const hasSameId = !!userAccountId && user.userAccountId === userAccountId;
  const hasSameEmail = !!email && user.email === email;
  return hasSameId || hasSameEmail;
}
