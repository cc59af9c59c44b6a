import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';

/** Links from a wide window open on a phone, too, and the other way round: /open/7 there is /open-md/7 here. */
export const screenSizeGuard: CanActivateFn = (_, { url }) => {
  const pane = inject(ResolutionService).isMobileResolution ? '' : '-md';
  const address = url.replace(/\/(open|details)(-md)?\/(?=\w)/, `/$1${pane}/`);
  return address === url || inject(Router).parseUrl(address);
};
