import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { RightsService } from '@app/session/data/rights.service';
import { markAsRightsGuard } from '@app/session/guards/rights.guard';

/**
 * On a wide screen, team payments open beside their list and have another URL. This guard makes links work on all
 * screens.
 */
export const redirectForScreenSize: CanActivateFn = (_, { url }) => {
  const isMobile = inject(ResolutionService).isMobileResolution;
  const isBeside = url.includes('/teamPayments/md/');
  if (isMobile !== isBeside) return true;
  const [from, to] = isMobile
    ? ['/teamPayments/md/', '/teamPayments/']
    : ['/teamPayments/', '/teamPayments/md/'];
  return inject(Router).parseUrl(url.replace(from, to));
};

/** Sends users without access to any team's payments to the start page, which explains that. */
export const requireTeamPayments = markAsRightsGuard(async () => {
  const router = inject(Router);
  const mayLook = await inject(RightsService).hasAnyRight(
    'isManager',
    'canManagePayments',
    'canManageSectionPayments',
  );
  return mayLook || router.parseUrl('/app/teamPayments');
});
