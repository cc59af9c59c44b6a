import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import type { Rights } from '@common/rights';
import { RightsService } from '../data/rights.service';

/** For pages that need one of these rights; all others land on home. */
export const allowed =
  (...rights: (keyof Rights)[]): CanActivateFn =>
  async () => {
    const router = inject(Router);
    return (await inject(RightsService).may(...rights)) || router.parseUrl('/app/dashboard');
  };
