import { inject } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';

/** Links from a wide window open on a phone, too, and the other way round. */
export const fitting: CanActivateFn = (_, { url }) => {
  const [wanted, other] = inject(ResolutionService).isMobileResolution
    ? ['/open/', '/open-md/']
    : ['/open-md/', '/open/'];
  return !url.includes(other) || inject(Router).parseUrl(url.replace(other, wanted));
};
