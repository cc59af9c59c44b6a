import type { Injector } from '@angular/core';
import { RightsService } from '@app/session/data/rights.service';
import { wait } from '@common/wait';

/** The download waits for this time, so that it doesn't delay the start of the app and the first page. */
const DOWNLOAD_DELAY_MS = 5000;

const matchDayScreens = [
  () => import('./pages/manage-event.page'),
  () => import('./pages/fixture-result.page'),
  () => import('./pages/attendance-register.page'),
  () => import('./pages/choose-player.page'),
  () => import('./pages/pick-number.page'),
  () => import('./pages/edit-position.page'),
  () => import('./components/open-event-options-menu.component'),
  () => import('./components/event-detail-options-menu.component'),
];

/** Downloads the pages that coaches need on a match day in advance, because many grounds have no network. */
export async function downloadMatchDayScreens(app: Injector): Promise<void> {
  const needsScreens = await app.get(RightsService).hasAnyRight('isManager', 'clubFixtures');
  if (!needsScreens) return;

  await wait(DOWNLOAD_DELAY_MS);
  for (const downloadScreen of matchDayScreens) {
    await downloadScreen().catch(() => undefined);
  }
  await startPlayersCareService(app);
}

/** Creates the service that loads in advance what coaches have to know about their players. */
async function startPlayersCareService(app: Injector): Promise<void> {
  const loadedModule = await import('./data/players-care.service').catch(() => undefined);
  if (loadedModule) {
    app.get(loadedModule.PlayersCareService);
  }
}
