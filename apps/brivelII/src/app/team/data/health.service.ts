import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { AppStateService } from '@app/platform/data/app-state.service';
import { LanguageService } from '@app/platform/data/language.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ToastService } from '@app/platform/data/toast.service';
import { StoreCollection, SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { registerPlugin } from '@capacitor/core';
import { firstDefinedValue } from '@common/loadable';
import { DAY_MS } from '@common/time';
import type { DayActivity, FitnessActivity, MemberActivity } from '@common/wire/team';
import { BehaviorSubject, distinctUntilChanged, filter, map, merge } from 'rxjs';
import { startOfDay, takesPart } from './fitness-league';

/** The phone's health data: the number of steps for each day, and each activity with its type. */
interface HealthPlugin {
  isAvailable(): Promise<{ available: boolean }>;
  requestAuthorization(options: { read: string[] }): Promise<{ readDenied: string[] }>;
  queryAggregated(options: {
    dataType: 'steps';
    startDate: string;
    endDate: string;
    bucket: 'day';
    aggregation: 'sum';
  }): Promise<{ samples: { startDate: string; value: number }[] }>;
  queryWorkouts(options: { startDate: string; endDate: string }): Promise<{ workouts: Workout[] }>;
}

interface Workout {
  workoutType: string;
  startDate: string;
  /** The length of the activity, in seconds. */
  duration: number;
  totalEnergyBurned?: number;
  totalDistance?: number;
}

/** Notifications that the phone shows at a time that the app has set. */
const LocalNotifications = registerPlugin<{
  schedule(options: {
    notifications: {
      id: number;
      title: string;
      body: string;
      actionTypeId: string;
      schedule: { at: Date };
    }[];
  }): Promise<unknown>;
  cancel(options: { notifications: { id: number }[] }): Promise<void>;
}>('LocalNotifications');

/** How long to wait before the phone's data is read again automatically. */
const SPACING = 300_000;
const DECLINED = 'GoogleFitInstallDecline';
const REMINDER = 314;
const healthApp = 'https://play.google.com/store/apps/details?id=com.google.android.apps.healthdata';
const kinds = ['steps', 'workouts'];
/** Whether a type of activity doesn't count, although the phone reports it. */
const isRest = (kind: string) => /^(still|unknown|in_vehicle)$|sleep/.test(kind);

function byKind(workouts: readonly Workout[]): Record<string, DayActivity> {
  const kinds: Record<string, DayActivity> = {};
  for (const { workoutType, duration, totalEnergyBurned = 0, totalDistance = 0 } of workouts) {
    const known = kinds[workoutType] ?? { duration: 0, calories: 0, distance: 0 };
    kinds[workoutType] = {
      duration: known.duration + duration * 1000,
      calories: known.calories + totalEnergyBurned,
      distance: known.distance + totalDistance,
    };
  }
  return kinds;
}

/** Reads the person's activity from the phone, and loads that of others. A browser can't read it. */
@Injectable({ providedIn: 'root' })
export class HealthService {
  private readonly attributes = inject(UserAttributesService);
  private readonly language = inject(LanguageService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly platform = inject(PlatformService);
  /** Stores the time of the last upload for each person, so that another one on this phone begins anew. */
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  readonly fitnessLoading = new BehaviorSubject(false);
  readonly canRead = this.platform.isNative;
  /** The person whose days were last read, and the time. */
  private checked = { userAccountId: 0, time: 0 };
  private isAsking = false;

  constructor() {
    if (!this.canRead) return;
    const member = this.account.currentUser.pipe(
      filter(({ userAccountId, address }) => userAccountId > 0 && takesPart(address)),
      map(({ userAccountId, addressBookId }) => `${userAccountId} ${addressBookId}`),
      distinctUntilChanged(),
    );
    // The app may stay open for days, so check again when the person returns to it.
    merge(member, inject(AppStateService).resumed).subscribe(() => void this.getCheckHealth());
  }

  /** Reads new days if the person takes part, unless that was done a moment ago. */
  async getCheckHealth(): Promise<void> {
    const { userAccountId, address } = this.account.getCurrentUser();
    if (userAccountId < 1 || !takesPart(address)) return;
    if (this.checked.userAccountId === userAccountId && Date.now() - this.checked.time < SPACING) return;
    this.checked = { userAccountId, time: Date.now() };
    await this.getHealth();
  }

  /**
   * Reads the given days, or by default all since the last upload, and uploads them. Returns undefined if the person or
   * the phone doesn't give access.
   */
  async getHealth(start?: number, end = Date.now()): Promise<FitnessActivity[] | undefined> {
    if (!this.canRead || (!start && this.fitnessLoading.value)) return undefined;
    this.fitnessLoading.next(true);
    try {
      await this.store.whenReady(StoreCollection.USER);
      const health = registerPlugin<HealthPlugin>('Health');
      const { available } = await health.isAvailable().catch(() => ({ available: false }));
      if (!available) {
        // If the person didn't ask for this, only mention the missing health app on Android, where it can be installed.
        const offers = this.platform.name === 'android' && !(await this.hasDeclined());
        if (start || offers) {
          await this.sayMissing();
        }
        return undefined;
      }
      const { readDenied } = await health.requestAuthorization({ read: kinds });
      if (readDenied.includes('steps')) {
        // The phone doesn't ask for access a second time.
        if (start) {
          void this.alerts.showMessage(undefined, 'strivo.noAccess');
        }
        return undefined;
      }
      const since = await this.store.getGlobalSyncTime(SyncTimeKey.fitnessDataSyncTime);
      const asked = Date.now();
      const due = startOfDay(since ? since - DAY_MS : asked - 7 * DAY_MS);
      const from = startOfDay(start ?? due);
      const days = await this.read(health, from, end);
      // Don't wait for the upload, so that the days also appear without a network. If an older week was read, the days
      // after it still have to be uploaded.
      const isAllNew = from <= due && end >= startOfDay(asked);
      if (days.length) {
        void this.upload(days, isAllNew ? asked : undefined);
      }
      return days;
    } catch (error) {
      console.warn('The phone’s health data could not be read', error);
      return undefined;
    } finally {
      this.fitnessLoading.next(false);
    }
  }

  /** The recorded days of each member who takes part. Returns false if the server refuses. */
  async findFitnessActivity(
    userAccountIds: number[],
    activityDates: number[],
  ): Promise<MemberActivity[] | false> {
    if (!userAccountIds.length) return [];
    const request = this.wss.request('findFitnessActivity', { activityDates, userAccountIds });
    const answer = await toastOnError(this.toasts, request);
    return answer && answer.userFitnessActivity;
  }

  private async read(health: HealthPlugin, from: number, to: number): Promise<FitnessActivity[]> {
    const span = { startDate: new Date(from).toISOString(), endDate: new Date(to).toISOString() };
    const [{ samples }, { workouts }] = await Promise.all([
      health.queryAggregated({ ...span, dataType: 'steps', bucket: 'day', aggregation: 'sum' }),
      health.queryWorkouts(span),
    ]);
    const { userAccountId } = this.account.getCurrentUser();
    return samples.map(({ startDate, value }) => {
      const activityDate = startOfDay(Date.parse(startDate));
      const all = workouts.filter((workout) => startOfDay(Date.parse(workout.startDate)) === activityDate);
      const own = all.filter(({ workoutType }) => !isRest(workoutType));
      const sum = (of: (workout: Workout) => number | undefined) =>
        own.reduce((total, workout) => total + (of(workout) ?? 0), 0);
      const distance = sum(({ totalDistance }) => totalDistance);
      return {
        userAccountId,
        activityDate,
        steps: value,
        finderDate: new Date(activityDate).toISOString(),
        minutes: sum(({ duration }) => duration) / 60,
        calories: sum(({ totalEnergyBurned }) => totalEnergyBurned),
        ...(distance && { distance }),
        ...(all.length && { summary: [byKind(all)] }),
        syncTime: Date.now(),
      };
    });
  }

  /** Uploads the days. If that fails, they are read again the next time. */
  private async upload(fitnessActivities: FitnessActivity[], upTo?: number): Promise<void> {
    void this.setStrivoNotification();
    try {
      await this.wss.request('recordFitnessActivity', { fitnessActivities });
      if (upTo) {
        await this.store.setGlobalSyncTime(SyncTimeKey.fitnessDataSyncTime, false, upTo);
      }
    } catch (error) {
      console.warn('The activity could not be sent', error);
    }
  }

  /** Sets a reminder for people who don't open the app within the next two days. */
  private async setStrivoNotification(): Promise<void> {
    const text = (key: string) => this.language.text(`strivo.notifications.${key}`);
    const reminder = {
      id: REMINDER,
      title: text('title'),
      body: text('body'),
      actionTypeId: 'strivo',
      schedule: { at: new Date(Date.now() + 2 * DAY_MS) },
    };
    await this.clearStrivoNotification();
    await LocalNotifications.schedule({ notifications: [reminder] }).catch((error: unknown) =>
      console.warn('The phone takes no reminder', error),
    );
  }

  /** Removes the reminder when somebody no longer takes part. */
  async clearStrivoNotification(): Promise<void> {
    if (!this.canRead) return;
    await LocalNotifications.cancel({ notifications: [{ id: REMINDER }] }).catch((error: unknown) =>
      console.warn('The phone keeps its reminder', error),
    );
  }

  /** Whether the person has declined to install the health app. It is then only offered if they want to take part. */
  private async hasDeclined(): Promise<boolean> {
    if (await this.store.getGlobalSyncTime(SyncTimeKey.fitnessInstallPromptTime)) return true;
    return !!(await firstDefinedValue(this.attributes.hasAttribute(DECLINED)));
  }

  private async sayMissing(): Promise<void> {
    if (this.isAsking) return;

    this.isAsking = true;
    const isDroid = this.platform.name === 'android';
    const installs = isDroid
      ? await this.alerts.confirm(
          undefined,
          'strivo.noGoogleFit.message',
          'strivo.noGoogleFit.ok',
          'strivo.noGoogleFit.cancel',
        )
      : await this.alerts.showMessage(undefined, 'strivo.noHealth.message');
    this.isAsking = false;
    if (installs) return this.browser.openUrl(healthApp);

    await this.store.setGlobalSyncTime(SyncTimeKey.fitnessInstallPromptTime);
    if (isDroid) {
      await this.attributes.recordAttribute(DECLINED, '');
    }
  }
}
