import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';

/** Changes links between wide screens and phones. For example, /open/7 on a phone is /open-md/7 on a wide screen. */
export const screenSizeGuard: CanActivateFn = (_, { url }) => {
  const suffix = inject(ResolutionService).isMobileResolution ? '' : '-md';
  const correctUrl = url.replace(/\/(open|details)(-md)?\/(?=\w)/, `/$1${suffix}/`);
  return correctUrl === url || inject(Router).parseUrl(correctUrl);
};
