import { inject, Injector } from '@angular/core';
import { Router } from '@angular/router';
import { RightsService } from '@app/session/data/rights.service';
import { markAsRightsGuard } from '@app/session/guards/rights.guard';
import { firstValueFrom } from 'rxjs';

/** Admits people who may use the import tool, or manage all of the club's matches. */
export const importGuard = markAsRightsGuard(async () => {
  const [injector, router] = [inject(Injector), inject(Router)];
  const { canUseTool } = await import('@app/home/data/club-tools');
  const rights = await firstValueFrom(injector.get(RightsService).loadedRights);
  const canImport = rights.clubFixtures || canUseTool('fixtures', rights);
  return canImport || router.parseUrl('/app/events');
});
