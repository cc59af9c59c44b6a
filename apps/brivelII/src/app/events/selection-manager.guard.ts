/*
 * Opens a route only with the right 'canPickTeams'. Otherwise it returns a URL tree, which makes
 * the router redirect to the events.
 */
import { inject } from '@angular/core';
import { Router } from '@angular/router';
import { RightsService } from '@app/session/data/rights.service';
import { markAsRightsGuard } from '@app/session/guards/rights.guard';

/** Admits only people who select teams. */
export const selectionManagerGuard = markAsRightsGuard(async () => {
  // Injected before the await, because inject() no longer works after it.
  const router = inject(Router);
  const canPickTeams = await inject(RightsService).hasAnyRight('canPickTeams');
  return canPickTeams || router.parseUrl('/app/events');
});
