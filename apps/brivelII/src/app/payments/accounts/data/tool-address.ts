import { inject } from '@angular/core';
import { ResolutionService } from '@app/platform/data/resolution.service';

/** Where one of the club's tools opens: in a wide window beside the list of all. */
export function toolAddress(): (path: string) => string {
  const resolution = inject(ResolutionService);
  return (path) => `/app/manage/${resolution.isMobileResolution ? '' : 'md/'}${path}`;
}
