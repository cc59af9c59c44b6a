import { inject } from '@angular/core';
import { ResolutionService } from '@app/platform/data/resolution.service';

/** Returns a function for the URLs of the club's tools. On a wide screen, they open beside the list of all tools. */
export function createToolUrlGetter(): (path: string) => string {
  const resolution = inject(ResolutionService);
  return (path) => {
    const wideScreenPrefix = resolution.isMobileResolution ? '' : 'md/';
    return `/app/manage/${wideScreenPrefix}${path}`;
  };
}
