import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';

/**
 * Help pages have different URLs on phones and on wide screens. If a link has the URL for the other kind, this
 * redirects to the right one.
 */
export const redirectToFittingUrl: CanActivateFn = (_, { url }) => {
  const isMobile = inject(ResolutionService).isMobileResolution;
  const isBeside = url.includes('/features/md/');
  if (isMobile !== isBeside) return true;
  const [from, to] = isMobile ? ['/features/md/', '/features/'] : ['/features/', '/features/md/'];
  return inject(Router).parseUrl(url.replace(from, to));
};
