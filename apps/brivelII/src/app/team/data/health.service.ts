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

/** What phones count: one number for each day, and each activity with its kind. */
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
  /** In seconds. */
  duration: number;
  totalEnergyBurned?: number;
  totalDistance?: number;
}

/** Messages that the phone shows by itself, at a time that the app has set. */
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

/** The phone isn't asked again before. */
const SPACING = 300_000;
const DECLINED = 'GoogleFitInstallDecline';
const REMINDER = 314;
const healthApp = 'https://play.google.com/store/apps/details?id=com.google.android.apps.healthdata';
const kinds = ['steps', 'workouts'];
/** No activity, whatever the phone says. */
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

/** Reads from the phone how active the person was, and finds out about others. A browser knows nothing of it. */
@Injectable({ providedIn: 'root' })
export class HealthService {
  private readonly attributes = inject(UserAttributesService);
  private readonly language = inject(LanguageService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly platform = inject(PlatformService);
  /** Keeps the times with the person, so that the next one on this phone begins anew. */
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  readonly fitnessLoading = new BehaviorSubject(false);
  readonly canRead = this.platform.isNative;
  /** Whose days were read, and when. */
  private checked = { userAccountId: 0, time: 0 };
  private isAsking = false;

  constructor() {
    if (!this.canRead) return;
    const member = this.account.currentUser.pipe(
      filter(({ userAccountId, address }) => userAccountId > 0 && takesPart(address)),
      map(({ userAccountId, addressBookId }) => `${userAccountId} ${addressBookId}`),
      distinctUntilChanged(),
    );
    // Phones keep an app for days.
    merge(member, inject(AppStateService).resumed).subscribe(() => void this.getCheckHealth());
  }

  /** Reads what is new of who takes part, unless it has just been done. */
  async getCheckHealth(): Promise<void> {
    const { userAccountId, address } = this.account.getCurrentUser();
    if (userAccountId < 1 || !takesPart(address)) return;
    if (this.checked.userAccountId === userAccountId && Date.now() - this.checked.time < SPACING) return;
    this.checked = { userAccountId, time: Date.now() };
    await this.getHealth();
  }

  /**
   * Reads these days, by default those since the last time, and uploads them. Undefined when the person or the phone
   * gives no access.
   */
  async getHealth(start?: number, end = Date.now()): Promise<FitnessActivity[] | undefined> {
    if (!this.canRead || (!start && this.fitnessLoading.value)) return undefined;
    this.fitnessLoading.next(true);
    try {
      await this.store.whenReady(StoreCollection.USER);
      const health = registerPlugin<HealthPlugin>('Health');
      const { available } = await health.isAvailable().catch(() => ({ available: false }));
      if (!available) {
        // Without being asked it only speaks where something can be done about it.
        const offers = this.platform.name === 'android' && !(await this.hasDeclined());
        if (start || offers) {
          await this.sayMissing();
        }
        return undefined;
      }
      const { readDenied } = await health.requestAuthorization({ read: kinds });
      if (readDenied.includes('steps')) {
        // The phone doesn't ask a second time.
        if (start) {
          void this.alerts.tell(undefined, 'strivo.noAccess');
        }
        return undefined;
      }
      const since = await this.store.getGlobalSyncTime(SyncTimeKey.fitnessDataSyncTime);
      const asked = Date.now();
      const due = startOfDay(since ? since - DAY_MS : asked - 7 * DAY_MS);
      const from = startOfDay(start ?? due);
      const days = await this.read(health, from, end);
      // The person sees them without a network, too. An older week leaves what came after it to be read.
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

  /** Of each member who takes part, the days that have a record. False when the server refused. */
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

  /** What didn't arrive is read again the next time. */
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

  /** Whoever opens the app within two days never sees it. */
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

  /** For who no longer takes part. */
  async clearStrivoNotification(): Promise<void> {
    if (!this.canRead) return;
    await LocalNotifications.cancel({ notifications: [{ id: REMINDER }] }).catch((error: unknown) =>
      console.warn('The phone keeps its reminder', error),
    );
  }

  /** Then only a wish to take part brings the offer again. */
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
      : await this.alerts.tell(undefined, 'strivo.noHealth.message');
    this.isAsking = false;
    if (installs) return this.browser.openUrl(healthApp);

    await this.store.setGlobalSyncTime(SyncTimeKey.fitnessInstallPromptTime);
    if (isDroid) {
      await this.attributes.recordAttribute(DECLINED, '');
    }
  }
}
