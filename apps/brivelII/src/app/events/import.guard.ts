import { inject, Injector } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { firstValueFrom } from 'rxjs';

/** For who has the tool, and for who may do all with the club's matches. */
export const importGuard: CanActivateFn = async () => {
  const [injector, router] = [inject(Injector), inject(Router)];
  const [{ AdminRightsService }, { mayUse }, { UserAccountService }] = await Promise.all([
    import('@app/manage-club/data/admin-rights.service'),
    import('@app/manage-club/data/club-tools'),
    import('@app/session/data/user-account.service'),
  ]);
  const rights = await firstValueFrom(injector.get(AdminRightsService).rights);
  const { address } = injector.get(UserAccountService).getCurrentUser();
  const isTrusted = !!address?.clubAccesses?.access?.clubFixtures;
  return isTrusted || mayUse('fixtures', rights) || router.parseUrl('/app/events');
};
