import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { RightsService } from '@app/session/data/rights.service';
import { rightsGuard } from '@app/session/guards/rights.guard';

/** On a wide window a team's payments stand beside their list, at an address of their own: links open on both. */
export const fittingPayments: CanActivateFn = (_, { url }) => {
  const isMobile = inject(ResolutionService).isMobileResolution;
  const isBeside = url.includes('/teamPayments/md/');
  if (isMobile !== isBeside) return true;
  const [from, to] = isMobile
    ? ['/teamPayments/md/', '/teamPayments/']
    : ['/teamPayments/', '/teamPayments/md/'];
  return inject(Router).parseUrl(url.replace(from, to));
};

/** Who looks after no team's money is told so on the first page. */
export const ownTeams = rightsGuard(async () => {
  const router = inject(Router);
  const mayLook = await inject(RightsService).hasAnyRight(
    'isManager',
    'canManagePayments',
    'canManageSectionPayments',
  );
  return mayLook || router.parseUrl('/app/teamPayments');
});
