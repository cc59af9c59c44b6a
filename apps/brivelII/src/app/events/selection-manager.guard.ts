import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { RightsService } from '@app/session/data/rights.service';

/** Only who manages teams picks them. */
export const selectionManagerGuard: CanActivateFn = async () => {
  const router = inject(Router);
  return (await inject(RightsService).may('picksTeams')) || router.parseUrl('/app/events');
};
