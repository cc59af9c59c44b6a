/*
 * Keeps one list of notifications in memory and mirrors its changes to a collection on the device.
 * `load()` reads the stored rows into the list, and `merge()`, `update()` and `remove()` change it
 * afterwards. All three publish the new list first and then wait for the write, so subscribers see
 * a change before it is stored. When the store reports that it is no longer loaded, the list
 * becomes undefined and must be loaded again.
 */
import { inject, Injectable } from '@angular/core';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { StoreCollection } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { Notification } from '@common/wire/newsfeed';
import { BehaviorSubject, filter, map, type Observable } from 'rxjs';
import { isDeletedCopy, isUnread, mergeNotifications, removeOldNotifications } from './notification-list';

const TRIM_THRESHOLD = 100;
const TRIM_INTERVAL_MS = 120_000;

/** Stores the notifications of all the person's clubs on the device. */
@Injectable({ providedIn: 'root' })
export class StoredNotificationsService {
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly analytics = inject(AnalyticsService);
  private readonly account = inject(UserAccountService);
  private readonly loadedNotifications = new BehaviorSubject<Notification[] | undefined>(undefined);
  private loading?: Promise<void>;
  /**
   * Starts at 0, so the first merge that yields more than 100 rows trims at once.
   */
  private lastCleared = 0;

  /** Undefined until the notifications have been read from the device. */
  readonly notifications: Observable<Notification[] | undefined> = this.loadedNotifications.pipe(
    map((rows) => rows?.filter((row) => !isDeletedCopy(row))),
  );

  constructor() {
    this.store.isLoaded.pipe(filter((isLoaded) => !isLoaded)).subscribe(() => {
      // Without this, `load()` would return the promise of the earlier read, and the list would
      // stay undefined.
      this.loading = undefined;
      this.loadedNotifications.next(undefined);
    });
  }

  /**
   * Includes the deleted copies that `notifications` hides, and is empty before loading.
   */
  get list(): readonly Notification[] {
    return this.loadedNotifications.value ?? [];
  }

  get(id: number): Notification | undefined {
    return this.list.find(({ interactionNotificationId }) => interactionNotificationId === id);
  }

  /**
   * Calls made during or after a read share its promise, so the device is read once until the
   * store is unloaded.
   */
  load(): Promise<void> {
    this.loading ??= this.readFromDevice();
    return this.loading;
  }

  /** Adds notifications, and removes old ones if there are too many. Returns the ids of the removed ones. */
  async merge(incoming: readonly Notification[]): Promise<number[]> {
    const merged = mergeNotifications(this.list, incoming);
    // With 100 rows nothing is trimmed. With 101 rows it happens if the last trim was over two
    // minutes ago.
    const isDue = merged.length > TRIM_THRESHOLD && Date.now() - this.lastCleared > TRIM_INTERVAL_MS;
    const { kept, dropped } = isDue ? removeOldNotifications(merged) : { kept: merged, dropped: [] };
    if (isDue) {
      this.lastCleared = Date.now();
      const { userAccountId } = this.account.getCurrentUser();
      this.analytics.emitEvent('cleanNotificatons', `userId${userAccountId}`, `cleared_${merged.length}`);
    }
    this.loadedNotifications.next(kept);
    const gone = new Set(dropped);
    const ids = new Set(incoming.map(({ interactionNotificationId }) => interactionNotificationId));
    // Writes only incoming rows that survived the trim. If 7 and 8 come in and 8 is dropped, 7 is
    // written and 8 is removed.
    await this.writeToDevice(
      kept.filter(({ interactionNotificationId: id }) => ids.has(id) && !gone.has(id)),
      dropped,
    );
    return dropped;
  }

  /** Changes fields of stored notifications. */
  async update(ids: readonly number[], fields: Partial<Notification>): Promise<void> {
    const asked = new Set(ids);
    const changed: Notification[] = [];
    const list = this.list.map((row) => {
      if (!asked.has(row.interactionNotificationId)) return row;
      const next = { ...row, ...fields };
      changed.push(next);
      return next;
    });
    // Ids that aren't in the list are ignored. If none is found, nothing is published or written.
    if (!changed.length) return;

    this.loadedNotifications.next(list);
    await this.writeToDevice(changed, []);
  }

  async remove(id: number): Promise<void> {
    if (!this.get(id)) return;
    this.loadedNotifications.next(
      this.list.filter(({ interactionNotificationId }) => interactionNotificationId !== id),
    );
    await this.writeToDevice([], [id]);
  }

  get unread(): Notification[] {
    return this.list.filter(isUnread);
  }

  private async readFromDevice(): Promise<void> {
    await this.store.whenReady(StoreCollection.NOTIFICATIONS);
    const rows = await this.store.getCollectionData(StoreCollection.NOTIFICATIONS);
    // `merge()` may have added rows while the device was being read, so the current list is merged
    // in, not replaced.
    this.loadedNotifications.next(mergeNotifications(rows, this.list));
  }

  private async writeToDevice(row: Notification[], gone: number[]): Promise<void> {
    if (row.length) {
      await this.store.updateStore({ collectionName: StoreCollection.NOTIFICATIONS, row });
    }
    if (gone.length) {
      await this.store.removeRows(StoreCollection.NOTIFICATIONS, gone);
    }
  }
}
