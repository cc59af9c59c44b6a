import type { Injector, Type } from '@angular/core';
import { AREA_SLOTS, type Panel } from '@app/area-slots';
import { ClubBasicsService } from '@app/session/data/club-basics.service';
import { SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { withTimeout } from '@common/wait';
import { filter, firstValueFrom } from 'rxjs';
import { FamilyService } from './family.service';

/** So long home waits for the device's rows. */
const PATIENCE = 500;

const loaded = new Map<Panel, Type<unknown>>();

/** Parts of home that can be drawn at once. */
export function loadedPanels(panels: Panel[]): Type<unknown>[] {
  const known = panels.flatMap((panel) => loaded.get(panel) ?? []);
  return known.length === panels.length ? known : [];
}

/**
 * Home is made once what was asked for ahead is there: to draw its shape, then its frame and then its events takes a slow
 * phone half a second longer.
 */
export async function readHome(app: Injector): Promise<void> {
  if (!globalThis.ahead) return;
  const read = async () => {
    const store = app.get(StoreWorkerAdapterService);
    app.get(FamilyService);
    for (const { home } of app.get(AREA_SLOTS)) {
      // Home says itself what it couldn't load.
      home?.readEvents?.(app).catch(() => undefined);
      if (home?.events) {
        loaded.set(home.events, await home.events());
      }
    }
    await firstValueFrom(store.clubIsLoaded.pipe(filter(Boolean)));
    // With the children, who can't be asked for ahead.
    await firstValueFrom(app.get(ClubBasicsService).family.pipe(filter((known) => known !== undefined)));
    // The store answers in turn, so all that was asked ahead has come by then.
    await store.getClubSyncTime(SyncTimeKey.eventFixturesSyncTime);
  };
  await withTimeout(
    read().catch(() => undefined),
    PATIENCE,
  );
}
