import type { Injector, Type } from '@angular/core';
import { AREA_SLOTS, type Panel } from '@app/area-slots';
import { ClubBasicsService } from '@app/session/data/club-basics.service';
import { SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { withTimeout } from '@common/wait';
import { filter, firstValueFrom } from 'rxjs';
import { FamilyService } from './family.service';

/** The longest time in milliseconds for which the home page waits for stored data. */
const MAX_WAIT_MS = 500;

const loadedComponents = new Map<Panel, Type<unknown>>();

/** Returns the components of these panels if all of them are loaded. Otherwise it returns an empty list. */
export function componentsIfLoaded(panels: Panel[]): Type<unknown>[] {
  const components = panels.flatMap((panel) => loadedComponents.get(panel) ?? []);
  const areAllLoaded = components.length === panels.length;
  return areAllLoaded ? components : [];
}

/**
 * Waits for the data and components of the home page that were requested early, so that it can be drawn in one step. On
 * a slow phone, drawing placeholders first would take half a second longer.
 */
export async function waitForHomeData(app: Injector): Promise<void> {
  const wasDataRequestedEarly = !!globalThis.earlyConnection;
  if (!wasDataRequestedEarly) return;

  // Ignore errors here, because the home page shows them itself.
  const loading = loadHomeData(app).catch(() => undefined);
  await withTimeout(loading, MAX_WAIT_MS);
}

async function loadHomeData(app: Injector): Promise<void> {
  const store = app.get(StoreWorkerAdapterService);
  // Create this service already, because the home page needs it.
  app.get(FamilyService);
  for (const { home } of app.get(AREA_SLOTS)) {
    home?.readEvents?.(app).catch(() => undefined);
    if (home?.events) {
      const eventsComponent = await home.events();
      loadedComponents.set(home.events, eventsComponent);
    }
  }
  await firstValueFrom(store.clubIsLoaded.pipe(filter(Boolean)));
  // Also wait for the dependants, whose data couldn't be requested early.
  const { familyLoaded } = app.get(ClubBasicsService);
  await firstValueFrom(familyLoaded.pipe(filter((isLoaded) => isLoaded !== undefined)));
  // The store answers in order, so all earlier requests are complete after this one.
  await store.getClubSyncTime(SyncTimeKey.eventFixturesSyncTime);
}
