import { inject, Injector, Service } from '@angular/core';
import { AREA_SLOTS } from '@app/area-slots';
import { RequestError } from '@app/session/data/websocket.service';

/** Updates the home page. */
@Service()
export class DashboardService {
  private readonly injector = inject(Injector);
  private readonly slots = inject(AREA_SLOTS);

  /**
   * Runs all updates that the areas have registered for the home page. Without a connection, the page keeps its old
   * content.
   */
  async refresh(): Promise<void> {
    const updates = this.slots
      .flatMap(({ syncs, home }) => [syncs?.['dashboard'], home?.refresh])
      .filter((update) => !!update);
    const results = await Promise.allSettled(updates.map((update) => update(this.injector)));
    for (const result of results) {
      if (result.status === 'rejected' && !(result.reason instanceof RequestError)) {
        console.error(result.reason);
      }
    }
  }
}
