/*
 * Keeps one list of notifications in memory and mirrors its changes to the store on the device.
 * Loading fills the list. Merging, updating and removing publish a new list first and write to the
 * device afterwards, so subscribers don't wait for storage. The getters read the same list and are
 * empty until something has been loaded or merged.
 */
import { inject, Service } from '@angular/core';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { StoreCollection } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { Notification } from '@common/wire/newsfeed';
import { BehaviorSubject, filter, map, type Observable } from 'rxjs';
import { isDeletedCopy, isUnread, mergeNotifications, removeOldNotifications } from './notification-list';

/** Old notifications are removed if there are more than this. */
const TRIM_THRESHOLD = 100;
const TRIM_INTERVAL_MS = 120_000;

/** Stores the notifications of all the person's clubs on the device. */
@Service()
export class StoredNotificationsService {
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly analytics = inject(AnalyticsService);
  private readonly account = inject(UserAccountService);
  private readonly loadedNotifications = new BehaviorSubject<Notification[] | undefined>(undefined);
  /**
   * Shared by all callers of load(), so the device is read once until the store closes.
   */
  private loading?: Promise<void>;
  /**
   * Starts at 0, so the first merge that exceeds the threshold can trim immediately.
   */
  private lastCleared = 0;

  /** True once the server has sent the notifications. */
  readonly isUpToDate = new BehaviorSubject(false);
  /** Undefined until the notifications have been read from the device. */
  readonly notifications: Observable<Notification[] | undefined> = this.loadedNotifications.pipe(
    map((notifications) => notifications?.filter((notification) => !isDeletedCopy(notification))),
  );

  constructor() {
    const storeClosed = this.store.isLoaded.pipe(filter((isLoaded) => !isLoaded));
    storeClosed.subscribe(() => {
      // Without this reset, load() would return the finished promise of the closed store and the
      // list would stay empty.
      this.loading = undefined;
      this.loadedNotifications.next(undefined);
    });
  }

  /** All notifications. The list also contains deleted ones, which are marked as deleted. */
  get list(): readonly Notification[] {
    return this.loadedNotifications.value ?? [];
  }

  get(id: number): Notification | undefined {
    return this.list.find(({ interactionNotificationId }) => interactionNotificationId === id);
  }

  load(): Promise<void> {
    this.loading ??= this.readFromDevice();
    return this.loading;
  }

  /** Adds notifications, and removes old ones if there are too many. Returns the ids of the removed ones. */
  async merge(newNotifications: readonly Notification[]): Promise<number[]> {
    const merged = mergeNotifications(this.list, newNotifications);
    // After trimming at 1,000,000 ms, a merge at 1,120,000 still counts as recent, and one at
    // 1,120,001 may trim again. A list of exactly 100 isn't trimmed.
    const wasTrimmedRecently = Date.now() - this.lastCleared <= TRIM_INTERVAL_MS;
    const needsTrimming = merged.length > TRIM_THRESHOLD && !wasTrimmedRecently;
    const { remaining, removedIds } = needsTrimming
      ? this.trim(merged)
      : { remaining: merged, removedIds: [] };
    this.loadedNotifications.next(remaining);

    const newIds = newNotifications.map(({ interactionNotificationId }) => interactionNotificationId);
    // Takes the merged versions from the remaining list, so a new notification that was just
    // trimmed isn't written to the device again.
    const changed = remaining.filter((notification) =>
      newIds.includes(notification.interactionNotificationId),
    );
    await this.writeToDevice(changed, removedIds);
    return removedIds;
  }

  /**
   * Starts the interval anew and reports the size before trimming, such as "cleared_130" for 130
   * notifications.
   */
  private trim(notifications: Notification[]) {
    this.lastCleared = Date.now();
    const { userAccountId } = this.account.getCurrentUser();
    const label = `cleared_${notifications.length}`;
    this.analytics.emitEvent('cleanNotificatons', `userId${userAccountId}`, label);
    return removeOldNotifications(notifications);
  }

  /** Changes fields of stored notifications. */
  async update(ids: readonly number[], newFields: Partial<Notification>): Promise<void> {
    const changed: Notification[] = [];
    const notifications = this.list.map((notification) => {
      if (!ids.includes(notification.interactionNotificationId)) return notification;

      // Puts a copy into the list, so lists that were published earlier keep their old values.
      const changedNotification = { ...notification, ...newFields };
      changed.push(changedNotification);
      return changedNotification;
    });
    // Ids that aren't in the list are ignored. If none match, nothing is published or written.
    if (!changed.length) return;

    this.loadedNotifications.next(notifications);
    await this.writeToDevice(changed, []);
  }

  async remove(id: number): Promise<void> {
    // An unknown id causes no store access. This includes ids that are only on the device, as long
    // as they aren't loaded.
    if (!this.get(id)) return;

    const remaining = this.list.filter(({ interactionNotificationId }) => interactionNotificationId !== id);
    this.loadedNotifications.next(remaining);
    await this.writeToDevice([], [id]);
  }

  get unread(): Notification[] {
    return this.list.filter(isUnread);
  }

  private async readFromDevice(): Promise<void> {
    await this.store.whenReady(StoreCollection.NOTIFICATIONS);
    const storedNotifications = await this.store.getCollectionData(StoreCollection.NOTIFICATIONS);
    // Notifications may have been merged while the device was being read. Passing the current list
    // as the second argument, where merge() passes new ones, includes them in the result.
    this.loadedNotifications.next(mergeNotifications(storedNotifications, this.list));
  }

  /**
   * Skips the store for an empty list, and finishes the updates before it removes rows.
   */
  private async writeToDevice(changed: Notification[], removedIds: number[]): Promise<void> {
    if (changed.length) {
      await this.store.updateStore({ collectionName: StoreCollection.NOTIFICATIONS, row: changed });
    }
    if (removedIds.length) {
      await this.store.removeRows(StoreCollection.NOTIFICATIONS, removedIds);
    }
  }
}
