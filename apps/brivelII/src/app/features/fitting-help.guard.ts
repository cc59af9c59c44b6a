import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';

/** Changes links to help pages between wide screens and phones, which use different addresses. */
export const fittingHelp: CanActivateFn = (_, { url }) => {
  const isMobile = inject(ResolutionService).isMobileResolution;
  const isBeside = url.includes('/features/md/');
  if (isMobile !== isBeside) return true;
  const [from, to] = isMobile ? ['/features/md/', '/features/'] : ['/features/', '/features/md/'];
  return inject(Router).parseUrl(url.replace(from, to));
};
