import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import type { Rights } from '@common/rights';
import { RightsService } from '../data/rights.service';

const rightsGuards = new WeakSet<object>();

/**
 * Marks a guard that checks a right. If the person loses this right, the app also leaves a page that is already open.
 */
export function markAsRightsGuard(guard: CanActivateFn): CanActivateFn {
  rightsGuards.add(guard);
  return guard;
}

export const isRightsGuard = (guard: object): guard is CanActivateFn => rightsGuards.has(guard);

/** Opens a page only for people with one of these rights. All others are sent to home. */
export const requireAnyRight = (...rights: (keyof Rights)[]): CanActivateFn =>
  markAsRightsGuard(async () => {
    const router = inject(Router);
    const isAllowed = await inject(RightsService).hasAnyRight(...rights);
    return isAllowed || router.parseUrl('/app/dashboard');
  });
