import { inject, Injector } from '@angular/core';
import { type CanActivateFn, Router } from '@angular/router';
import { firstValueFrom } from 'rxjs';
import type { ToolName } from './data/club-tools';

/** Whether the person finds a tool on the administration's first page. */
export async function findsTool(injector: Injector, name: ToolName): Promise<boolean> {
  const [{ AdminRightsService }, { mayUse }] = await Promise.all([
    import('./data/admin-rights.service'),
    import('./data/club-tools'),
  ]);
  return mayUse(name, await firstValueFrom(injector.get(AdminRightsService).rights));
}

/** Lets nobody else reach it by its address. */
export const clubTool =
  (name: ToolName): CanActivateFn =>
  async () => {
    const [injector, router] = [inject(Injector), inject(Router)];
    return (await findsTool(injector, name)) || router.parseUrl('/app/dashboard');
  };

/** The first page itself is for all who administer something. */
export const administrationGuard: CanActivateFn = async () => {
  const [injector, router] = [inject(Injector), inject(Router)];
  const { AdminRightsService } = await import('./data/admin-rights.service');
  const rights = await firstValueFrom(injector.get(AdminRightsService).rights);
  const { clubAdmin, isTreasurer, kestroOnly, isSectionTreasurer } = rights;
  const manages = rights.sectionManager || rights.subSectionManager;
  const isAny = clubAdmin || isTreasurer || kestroOnly || isSectionTreasurer || manages;
  return isAny || router.parseUrl('/app/dashboard');
};
