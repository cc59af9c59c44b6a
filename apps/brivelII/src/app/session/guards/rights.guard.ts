import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import type { Rights } from '@common/rights';
import { RightsService } from '../data/rights.service';

const guards = new WeakSet<object>();

/** For a guard that asks for a right: a page that it let in is left once the person has lost that. */
export function rightsGuard(guard: CanActivateFn): CanActivateFn {
  guards.add(guard);
  return guard;
}

export const isByRights = (guard: object): guard is CanActivateFn => guards.has(guard);

/** For pages that need one of these rights; all others land on home. */
export const requireAnyRight = (...rights: (keyof Rights)[]): CanActivateFn =>
  rightsGuard(async () => {
    const router = inject(Router);
    return (await inject(RightsService).hasAnyRight(...rights)) || router.parseUrl('/app/dashboard');
  });
