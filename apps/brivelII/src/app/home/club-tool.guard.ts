import { inject, Injector } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { RightsService } from '@app/session/data/rights.service';
import { markAsRightsGuard, requireAnyRight } from '@app/session/guards/rights.guard';
import { administrationRights } from '@common/rights';
import { firstValueFrom } from 'rxjs';
import type { ToolName } from './data/club-tools';

/** Whether a tool is on the person's administration page. */
export async function canOpenTool(injector: Injector, name: ToolName): Promise<boolean> {
  const { canUseTool } = await import('./data/club-tools');
  const rights = await firstValueFrom(injector.get(RightsService).loadedRights);
  return canUseTool(name, rights);
}

/** Admits only people who have this tool on their administration page. Others may know its URL. */
export const requireTool = (name: ToolName): CanActivateFn =>
  markAsRightsGuard(async () => {
    const [injector, router] = [inject(Injector), inject(Router)];
    const isAllowed = await canOpenTool(injector, name);
    return isAllowed || router.parseUrl('/app/dashboard');
  });

/** Admits everybody who has at least one tool for administration. */
export const administrationGuard = requireAnyRight(...administrationRights);
