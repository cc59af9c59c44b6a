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
  if (!(await app.get(RightsService).hasAnyRight('isManager', 'clubFixtures'))) return;
  await wait(DOWNLOAD_DELAY_MS);
  for (const fetchTool of matchDayScreens) {
    await fetchTool().catch(() => undefined);
  }
  const care = await import('./data/players-care.service').catch(() => undefined);
  if (care) {
    app.get(care.PlayersCareService);
  }
}
