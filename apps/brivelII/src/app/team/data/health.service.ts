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
import { startOfDay, takesPartInLeague } from './fitness-league';

/** The plugin that reads the phone's health data: the number of steps for each day, and each activity with its type. */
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
const MIN_CHECK_INTERVAL_MS = 300_000;
const DECLINED_ATTRIBUTE = 'GoogleFitInstallDecline';
const REMINDER_ID = 314;
const HEALTH_APP_URL = 'https://play.google.com/store/apps/details?id=com.google.android.apps.healthdata';
const HEALTH_DATA_TYPES = ['steps', 'workouts'];
/** Phones also report rest, sleep and drives as activities, but these don't count. */
const isIgnoredActivity = (kind: string) => /^(still|unknown|in_vehicle)$|sleep/.test(kind);

function totalsByWorkoutType(workouts: readonly Workout[]): Record<string, DayActivity> {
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

/**
 * Reads the signed-in person's steps and activities from their phone, and loads those of other members from the server.
 * In a browser, there are no such data to read.
 */
@Injectable({ providedIn: 'root' })
export class HealthService {
  private readonly attributes = inject(UserAttributesService);
  private readonly language = inject(LanguageService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly platform = inject(PlatformService);
  /** Stores when each person on this phone has last uploaded their days. */
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  readonly fitnessLoading = new BehaviorSubject(false);
  readonly canRead = this.platform.isNative;
  /** When the phone's data were last read automatically, and for whom. */
  private lastCheck = { userAccountId: 0, time: 0 };
  private isPromptOpen = false;

  constructor() {
    if (!this.canRead) return;
    const member = this.account.currentUser.pipe(
      filter(({ userAccountId, address }) => userAccountId > 0 && takesPartInLeague(address)),
      map(({ userAccountId, addressBookId }) => `${userAccountId} ${addressBookId}`),
      distinctUntilChanged(),
    );
    // The app may stay open for days, so check again when the person returns to it.
    merge(member, inject(AppStateService).resumed).subscribe(() => void this.getCheckHealth());
  }

  /** Reads new days if the person takes part in a league, unless this was done in the last few minutes. */
  async getCheckHealth(): Promise<void> {
    const { userAccountId, address } = this.account.getCurrentUser();
    if (userAccountId < 1 || !takesPartInLeague(address)) return;
    if (
      this.lastCheck.userAccountId === userAccountId &&
      Date.now() - this.lastCheck.time < MIN_CHECK_INTERVAL_MS
    )
      return;
    this.lastCheck = { userAccountId, time: Date.now() };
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
        const offers = this.platform.name === 'android' && !(await this.hasDeclinedHealthApp());
        if (start || offers) {
          await this.offerHealthApp();
        }
        return undefined;
      }
      const { readDenied } = await health.requestAuthorization({ read: HEALTH_DATA_TYPES });
      if (readDenied.includes('steps')) {
        // The phone won't ask for access a second time, so explain how to give it.
        if (start) {
          void this.alerts.showMessage(undefined, 'strivo.noAccess');
        }
        return undefined;
      }
      const since = await this.store.getGlobalSyncTime(SyncTimeKey.fitnessDataSyncTime);
      const asked = Date.now();
      const due = startOfDay(since ? since - DAY_MS : asked - 7 * DAY_MS);
      const from = startOfDay(start ?? due);
      const days = await this.readDays(health, from, end);
      // Don't wait for the upload, so that the days also appear without a network. If an older week was read, the days
      // after it still have to be uploaded.
      const isAllNew = from <= due && end >= startOfDay(asked);
      if (days.length) {
        void this.uploadDays(days, isAllNew ? asked : undefined);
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

  private async readDays(health: HealthPlugin, from: number, to: number): Promise<FitnessActivity[]> {
    const span = { startDate: new Date(from).toISOString(), endDate: new Date(to).toISOString() };
    const [{ samples }, { workouts }] = await Promise.all([
      health.queryAggregated({ ...span, dataType: 'steps', bucket: 'day', aggregation: 'sum' }),
      health.queryWorkouts(span),
    ]);
    const { userAccountId } = this.account.getCurrentUser();
    return samples.map(({ startDate, value }) => {
      const activityDate = startOfDay(Date.parse(startDate));
      const all = workouts.filter((workout) => startOfDay(Date.parse(workout.startDate)) === activityDate);
      const own = all.filter(({ workoutType }) => !isIgnoredActivity(workoutType));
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
        ...(all.length && { summary: [totalsByWorkoutType(all)] }),
        syncTime: Date.now(),
      };
    });
  }

  /** Uploads the days. If that fails, they are read again the next time. */
  private async uploadDays(fitnessActivities: FitnessActivity[], upTo?: number): Promise<void> {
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
      id: REMINDER_ID,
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

  /** Removes the reminder, for example when the person leaves the league. */
  async clearStrivoNotification(): Promise<void> {
    if (!this.canRead) return;
    await LocalNotifications.cancel({ notifications: [{ id: REMINDER_ID }] }).catch((error: unknown) =>
      console.warn('The phone keeps its reminder', error),
    );
  }

  /** Whether the person has declined to install the health app. It is then only offered if they want to take part. */
  private async hasDeclinedHealthApp(): Promise<boolean> {
    if (await this.store.getGlobalSyncTime(SyncTimeKey.fitnessInstallPromptTime)) return true;
    return !!(await firstDefinedValue(this.attributes.hasAttribute(DECLINED_ATTRIBUTE)));
  }

  private async offerHealthApp(): Promise<void> {
    if (this.isPromptOpen) return;

    this.isPromptOpen = true;
    const isDroid = this.platform.name === 'android';
    const installs = isDroid
      ? await this.alerts.confirm(
          undefined,
          'strivo.noGoogleFit.message',
          'strivo.noGoogleFit.ok',
          'strivo.noGoogleFit.cancel',
        )
      : await this.alerts.showMessage(undefined, 'strivo.noHealth.message');
    this.isPromptOpen = false;
    if (installs) return this.browser.openUrl(HEALTH_APP_URL);

    await this.store.setGlobalSyncTime(SyncTimeKey.fitnessInstallPromptTime);
    if (isDroid) {
      await this.attributes.recordAttribute(DECLINED_ATTRIBUTE, '');
    }
  }
}
