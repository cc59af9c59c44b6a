import { inject, Injectable, Injector } from '@angular/core';
import { AREA_SLOTS } from '@app/area-slots';
import { RequestError } from '@app/session/data/websocket.service';

/** Brings the first page up to date. */
@Injectable({ providedIn: 'root' })
export class DashboardService {
  private readonly injector = inject(Injector);
  private readonly slots = inject(AREA_SLOTS);

  /** Runs what the areas registered for the tab. Without a connection it shows what it has. */
  async refresh(): Promise<void> {
    const jobs = this.slots.flatMap(({ syncs, home }) =>
      [syncs?.['dashboard'] ?? [], home?.refresh ?? []].flat(),
    );
    const ends = await Promise.allSettled(jobs.map((job) => job(this.injector)));
    for (const end of ends) {
      if (end.status === 'rejected' && !(end.reason instanceof RequestError)) {
        console.error(end.reason);
      }
    }
  }
}
