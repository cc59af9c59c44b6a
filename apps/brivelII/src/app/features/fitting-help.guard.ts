import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';

const PHONE_PATH = '/features/';
const WIDE_SCREEN_PATH = '/features/md/';

/**
 * Help pages have different URLs on phones and on wide screens. If a link has the URL for the other kind, this
 * redirects to the right one.
 */
export const redirectToFittingUrl: CanActivateFn = (_, { url }) => {
  const router = inject(Router);
  const isPhone = inject(ResolutionService).isMobileResolution;
  const isUrlForWideScreens = url.includes(WIDE_SCREEN_PATH);
  if (isPhone && isUrlForWideScreens) {
    return router.parseUrl(url.replace(WIDE_SCREEN_PATH, PHONE_PATH));
  }
  if (!isPhone && !isUrlForWideScreens) {
    return router.parseUrl(url.replace(PHONE_PATH, WIDE_SCREEN_PATH));
  }
  return true;
};
