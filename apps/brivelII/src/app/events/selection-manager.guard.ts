import { inject } from '@angular/core';
import { Router } from '@angular/router';
import { RightsService } from '@app/session/data/rights.service';
import { byRights } from '@app/session/guards/rights.guard';

/** Only who manages teams picks them. */
export const selectionManagerGuard = byRights(async () => {
  const router = inject(Router);
  return (await inject(RightsService).may('picksTeams')) || router.parseUrl('/app/events');
});
