import type { Injector } from '@angular/core';
import { RightsService } from '@app/session/data/rights.service';
import { wait } from '@common/wait';

/** The start and what somebody taps then come first. */
const LATER = 5000;

const tools = [
  () => import('./pages/manage-event.page'),
  () => import('./pages/fixture-result.page'),
  () => import('./pages/attendance-register.page'),
  () => import('./pages/choose-player.page'),
  () => import('./pages/pick-number.page'),
  () => import('./pages/edit-position.page'),
  () => import('./components/open-event-options-menu.component'),
  () => import('./components/event-detail-options-menu.component'),
];

/** Fetches what a coach does on a match day before they stand where there is no network. */
export async function fetchMatchDayTools(app: Injector): Promise<void> {
  if (!(await app.get(RightsService).hasAnyRight('isManager', 'clubFixtures'))) return;
  await wait(LATER);
  for (const fetchTool of tools) {
    await fetchTool().catch(() => undefined);
  }
  const care = await import('./data/players-care.service').catch(() => undefined);
  if (care) {
    app.get(care.PlayersCareService);
  }
}
