import type { Injector, Type } from '@angular/core';
import { AREA_SLOTS, type Panel } from '@app/area-slots';
import { ClubBasicsService } from '@app/session/data/club-basics.service';
import { SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { withTimeout } from '@common/wait';
import { filter, firstValueFrom } from 'rxjs';
import { FamilyService } from './family.service';

/** The longest time in milliseconds for which the home page waits for stored data. */
const PATIENCE = 500;

const loaded = new Map<Panel, Type<unknown>>();

/** Returns the components of these panels if all of them are loaded. Otherwise it returns an empty list. */
export function loadedPanels(panels: Panel[]): Type<unknown>[] {
  const known = panels.flatMap((panel) => loaded.get(panel) ?? []);
  return known.length === panels.length ? known : [];
}

/**
 * Waits for the data and components of the home page that were requested early, so that it can be drawn in one step. On
 * a slow phone, drawing placeholders first would take half a second longer.
 */
export async function readHome(app: Injector): Promise<void> {
  if (!globalThis.earlyConnection) return;
  const read = async () => {
    const store = app.get(StoreWorkerAdapterService);
    app.get(FamilyService);
    for (const { home } of app.get(AREA_SLOTS)) {
      // Ignore errors here, because the home page shows them itself.
      home?.readEvents?.(app).catch(() => undefined);
      if (home?.events) {
        loaded.set(home.events, await home.events());
      }
    }
    await firstValueFrom(store.clubIsLoaded.pipe(filter(Boolean)));
    // Also wait for the dependants, whose data couldn't be requested early.
    await firstValueFrom(
      app.get(ClubBasicsService).familyLoaded.pipe(filter((known) => known !== undefined)),
    );
    // The store answers in order, so all earlier requests are complete after this one.
    await store.getClubSyncTime(SyncTimeKey.eventFixturesSyncTime);
  };
  await withTimeout(
    read().catch(() => undefined),
    PATIENCE,
  );
}
