import { inject, Service } from '@angular/core';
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

/** The plugin that reads the phone's health data: the number of steps on each day, and activities such as running. */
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

/** The plugin for notifications that the phone shows at a certain time, even if the app is closed. */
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

/** The minimum time between two automatic checks for new health data. */
const MIN_CHECK_INTERVAL_MS = 300_000;
/** How far back the first upload goes. */
const FIRST_UPLOAD_MS = 7 * DAY_MS;
const DECLINED_ATTRIBUTE = 'GoogleFitInstallDecline';
const REMINDER_ID = 314;
const HEALTH_APP_URL = 'https://play.google.com/store/apps/details?id=com.google.android.apps.healthdata';

const HEALTH_DATA_TYPES = ['steps', 'workouts'];
/** Phones also report rest, sleep and drives as activities, but these don't count. */
const isIgnoredActivity = (kind: string) => /^(still|unknown|in_vehicle)$|sleep/.test(kind);

function totalsByWorkoutType(workouts: readonly Workout[]): Record<string, DayActivity> {
  const totals: Record<string, DayActivity> = {};
  for (const { workoutType, duration, totalEnergyBurned = 0, totalDistance = 0 } of workouts) {
    const previousTotal = totals[workoutType] ?? { duration: 0, calories: 0, distance: 0 };
    totals[workoutType] = {
      duration: previousTotal.duration + duration * 1000,
      calories: previousTotal.calories + totalEnergyBurned,
      distance: previousTotal.distance + totalDistance,
    };
  }
  return totals;
}

type WorkoutSummary = Omit<FitnessActivity, 'userAccountId' | 'activityDate' | 'steps'>;

/** Summarises a person's activities on one day. Steps aren't included. */
function summariseWorkouts(workouts: readonly Workout[], day: number): WorkoutSummary {
  const workoutsOfDay = workouts.filter(({ startDate }) => startOfDay(Date.parse(startDate)) === day);
  const activeWorkouts = workoutsOfDay.filter(({ workoutType }) => !isIgnoredActivity(workoutType));
  const total = (amountOf: (workout: Workout) => number | undefined) =>
    activeWorkouts.reduce((sum, workout) => sum + (amountOf(workout) ?? 0), 0);
  const summary: WorkoutSummary = {
    finderDate: new Date(day).toISOString(),
    minutes: total(({ duration }) => duration) / 60,
    calories: total(({ totalEnergyBurned }) => totalEnergyBurned),
    syncTime: Date.now(),
  };
  const distance = total(({ totalDistance }) => totalDistance);
  if (distance) {
    summary.distance = distance;
  }
  if (workoutsOfDay.length) {
    summary.summary = [totalsByWorkoutType(workoutsOfDay)];
  }
  return summary;
}

/**
 * Reads the signed-in person's steps and activities from their phone, and loads those of other members from the server.
 * Browsers have no access to a phone's health data.
 */
@Service()
export class HealthService {
  private readonly attributes = inject(UserAttributesService);
  private readonly language = inject(LanguageService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly platform = inject(PlatformService);
  /** Stores when each person on this phone last uploaded their health data. */
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);

  readonly fitnessLoading = new BehaviorSubject(false);
  readonly canReadHealthData = this.platform.isNative;
  /** When the phone's health data was last checked automatically, and for which person. */
  private lastCheck = { userAccountId: 0, time: 0 };
  private isPromptOpen = false;

  constructor() {
    if (!this.canReadHealthData) return;

    const participantChanges = this.account.currentUser.pipe(
      filter(({ userAccountId, address }) => userAccountId > 0 && takesPartInLeague(address)),
      map(({ userAccountId, addressBookId }) => `${userAccountId} ${addressBookId}`),
      distinctUntilChanged(),
    );
    // The app may stay open for days, so check again when the person returns to it.
    const { resumed } = inject(AppStateService);
    merge(participantChanges, resumed).subscribe(() => void this.getCheckHealth());
  }

  /**
   * Uploads new health data if the person takes part in a league. Does nothing if this was done in the last few
   * minutes.
   */
  async getCheckHealth(): Promise<void> {
    await this.uploadHealthData();
  }

  private async uploadHealthData(): Promise<void> {
    const { userAccountId, address } = this.account.getCurrentUser();
    if (userAccountId < 1 || !takesPartInLeague(address)) return;

    const isSamePerson = this.lastCheck.userAccountId === userAccountId;
    const isRecent = Date.now() - this.lastCheck.time < MIN_CHECK_INTERVAL_MS;
    if (isSamePerson && isRecent) return;

    this.lastCheck = { userAccountId, time: Date.now() };
    await this.getHealth();
  }

  /**
   * Reads the health data from `start` on, or all data since the last upload, and uploads it. Returns undefined if
   * there is no access to it.
   */
  async getHealth(start?: number, end = Date.now()): Promise<FitnessActivity[] | undefined> {
    const isRequestedByPerson = !!start;
    const isAlreadyLoading = !isRequestedByPerson && this.fitnessLoading.value;
    if (!this.canReadHealthData || isAlreadyLoading) return undefined;

    this.fitnessLoading.next(true);
    try {
      await this.store.whenReady(StoreCollection.USER);
      const health = registerPlugin<HealthPlugin>('Health');
      const hasAccess = await this.requestAccess(health, isRequestedByPerson);
      return hasAccess ? await this.readAndUploadDays(health, start, end) : undefined;
    } catch (error) {
      console.warn('The phone’s health data could not be read', error);
      return undefined;
    } finally {
      this.fitnessLoading.next(false);
    }
  }

  /** Asks for access to the phone's health data. Returns false if the person or the phone doesn't allow it. */
  private async requestAccess(health: HealthPlugin, isRequestedByPerson: boolean): Promise<boolean> {
    const { available } = await health.isAvailable().catch(() => ({ available: false }));
    if (!available) {
      await this.handleMissingHealthApp(isRequestedByPerson);
      return false;
    }

    const { readDenied } = await health.requestAuthorization({ read: HEALTH_DATA_TYPES });
    const isDenied = readDenied.includes('steps');
    if (isDenied && isRequestedByPerson) {
      // The phone won't ask for access a second time, so explain how to give it.
      void this.alerts.showMessage(undefined, 'strivo.noAccess');
    }
    return !isDenied;
  }

  /** During an automatic check, only suggests a health app on Android, where the person can install it. */
  private async handleMissingHealthApp(isRequestedByPerson: boolean): Promise<void> {
    const isAndroid = this.platform.name === 'android';
    const hasDeclined = isAndroid && (await this.hasDeclinedHealthApp());
    const canSuggestHealthApp = isAndroid && !hasDeclined;
    if (isRequestedByPerson || canSuggestHealthApp) {
      await this.offerHealthApp();
    }
  }

  /**
   * Whether the person has declined to install the health app. The app then only suggests it again if they want to take
   * part.
   */
  private async hasDeclinedHealthApp(): Promise<boolean> {
    const lastPrompt = await this.store.getGlobalSyncTime(SyncTimeKey.fitnessInstallPromptTime);
    if (lastPrompt) return true;

    const hasDeclined = await firstDefinedValue(this.attributes.hasAttribute(DECLINED_ATTRIBUTE));
    return !!hasDeclined;
  }

  private async offerHealthApp(): Promise<void> {
    if (this.isPromptOpen) return;

    this.isPromptOpen = true;
    const wantsToInstall = await this.askToInstallHealthApp();
    this.isPromptOpen = false;
    if (wantsToInstall) {
      await this.browser.openUrl(HEALTH_APP_URL);
      return;
    }
    await this.store.setGlobalSyncTime(SyncTimeKey.fitnessInstallPromptTime);
    if (this.platform.name === 'android') {
      await this.attributes.recordAttribute(DECLINED_ATTRIBUTE, '');
    }
  }

  /** On phones other than Android, only says that there is no health app, and returns false. */
  private async askToInstallHealthApp(): Promise<boolean> {
    if (this.platform.name !== 'android') {
      await this.alerts.showMessage(undefined, 'strivo.noHealth.message');
      return false;
    }
    return this.alerts.confirm(
      undefined,
      'strivo.noGoogleFit.message',
      'strivo.noGoogleFit.ok',
      'strivo.noGoogleFit.cancel',
    );
  }

  /**
   * Reads the days from `start` on and uploads them. Without `start`, it begins with the first day that isn't uploaded
   * yet.
   */
  private async readAndUploadDays(
    health: HealthPlugin,
    start: number | undefined,
    end: number,
  ): Promise<FitnessActivity[]> {
    const lastUpload = await this.store.getGlobalSyncTime(SyncTimeKey.fitnessDataSyncTime);
    const now = Date.now();
    const firstDayToUpload = startOfDay(lastUpload ? lastUpload - DAY_MS : now - FIRST_UPLOAD_MS);
    const firstDay = startOfDay(start ?? firstDayToUpload);
    const days = await this.readDays(health, firstDay, end);
    if (days.length) {
      // The person may view an older week. Then newer days may be missing, which have to be uploaded later.
      const includesAllNewDays = firstDay <= firstDayToUpload && end >= startOfDay(now);
      // Don't wait for the upload, so that the days also appear without a network.
      void this.uploadDays(days, includesAllNewDays ? now : undefined);
    }
    return days;
  }

  /** Loads the days of all members who take part. Returns false if the server refuses this. */
  async findFitnessActivity(
    userAccountIds: number[],
    activityDates: number[],
  ): Promise<MemberActivity[] | false> {
    if (!userAccountIds.length) return [];

    const request = this.socket.request('findFitnessActivity', { activityDates, userAccountIds });
    const reply = await toastOnError(this.toasts, request);
    return reply ? reply.userFitnessActivity : false;
  }

  private async readDays(health: HealthPlugin, from: number, to: number): Promise<FitnessActivity[]> {
    const period = { startDate: new Date(from).toISOString(), endDate: new Date(to).toISOString() };
    const [{ samples: stepsOfDays }, { workouts }] = await Promise.all([
      health.queryAggregated({ ...period, dataType: 'steps', bucket: 'day', aggregation: 'sum' }),
      health.queryWorkouts(period),
    ]);
    const { userAccountId } = this.account.getCurrentUser();
    return stepsOfDays.map(({ startDate, value: steps }) => {
      const activityDate = startOfDay(Date.parse(startDate));
      return { userAccountId, activityDate, steps, ...summariseWorkouts(workouts, activityDate) };
    });
  }

  /**
   * Uploads the days. If this succeeds, `completeUntil` is stored as the time of the last upload. If it fails, the days
   * are read again the next time.
   */
  private async uploadDays(fitnessActivities: FitnessActivity[], completeUntil?: number): Promise<void> {
    void this.setStrivoNotification();
    try {
      await this.socket.request('recordFitnessActivity', { fitnessActivities });
      if (completeUntil) {
        await this.store.storeGlobalSyncTime(SyncTimeKey.fitnessDataSyncTime, completeUntil);
      }
    } catch (error) {
      console.warn('The activity could not be sent', error);
    }
  }

  /** Lets the phone remind the person in two days. Each time they open the app, the reminder is postponed. */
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
    if (!this.canReadHealthData) return;
    await LocalNotifications.cancel({ notifications: [{ id: REMINDER_ID }] }).catch((error: unknown) =>
      console.warn('The phone keeps its reminder', error),
    );
  }
}
