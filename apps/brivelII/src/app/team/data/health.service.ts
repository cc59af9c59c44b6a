import { inject, Injectable } from '@angular/core';
import { registerPlugin } from '@capacitor/core';
import { told } from '@app/session/data/told';
import { AlertsService } from '@app/platform/data/alerts.service';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { FitnessActivity, MemberActivity } from '@common/wire/team';
import { BehaviorSubject, distinctUntilChanged, filter, map } from 'rxjs';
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
  queryWorkouts(options: { startDate: string; endDate: string }): Promise<{
    workouts: {
      workoutType: string;
      startDate: string;
      duration: number;
      totalEnergyBurned?: number;
      totalDistance?: number;
    }[];
  }>;
}

const DAY = 86_400_000;
/** The phone isn't asked again before. */
const SPACING = 300_000;
const lastRead = 'fitnessDataSyncTime';
const kinds = ['steps', 'workouts'];
/** No activity, whatever the phone says. */
const isRest = (kind: string) => /^(still|unknown|in_vehicle)$|sleep/.test(kind);

/** Reads from the phone how active the person was, and finds out about others. A browser knows nothing of it. */
@Injectable({ providedIn: 'root' })
export class HealthService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly platform = inject(PlatformService);
  private readonly storage = inject(KeyValueStorage);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  readonly fitnessLoading = new BehaviorSubject(false);
  readonly canRead = this.platform.isNative;
  private checked = 0;

  constructor() {
    if (!this.canRead) return;
    this.account.currentUser
      .pipe(
        filter(({ userAccountId, address }) => userAccountId > 0 && takesPart(address)),
        map(({ userAccountId, addressBookId }) => `${userAccountId} ${addressBookId}`),
        distinctUntilChanged(),
      )
      .subscribe(() => void this.getCheckHealth());
  }

  /** Reads what is new, unless it has just been done. */
  async getCheckHealth(): Promise<void> {
    if (Date.now() - this.checked < SPACING) return;
    this.checked = Date.now();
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
      const health = registerPlugin<HealthPlugin>('Health');
      const { available } = await health.isAvailable().catch(() => ({ available: false }));
      if (!available) {
        if (start) await this.sayMissing();
        return undefined;
      }
      const { readDenied } = await health.requestAuthorization({ read: kinds });
      if (readDenied.includes('steps')) return undefined;
      const since = Number(await this.storage.get(lastRead));
      const from = startOfDay(start ?? (since ? since - DAY : Date.now() - 7 * DAY));
      const days = await this.read(health, from, end);
      if (days.length) await this.upload(days);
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
    const answer = await told(this.toasts, request);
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
      const own = workouts.filter(
        (workout) =>
          !isRest(workout.workoutType) && startOfDay(Date.parse(workout.startDate)) === activityDate,
      );
      const sum = (of: (workout: (typeof own)[number]) => number | undefined) =>
        own.reduce((total, workout) => total + (of(workout) ?? 0), 0);
      const distance = sum(({ totalDistance }) => totalDistance);
      return {
        ...{ userAccountId, activityDate, steps: value },
        minutes: sum(({ duration }) => duration) / 60,
        calories: sum(({ totalEnergyBurned }) => totalEnergyBurned),
        ...(distance && { distance }),
        syncTime: Date.now(),
      };
    });
  }

  /** What didn't arrive is read again the next time. */
  private async upload(fitnessActivities: FitnessActivity[]): Promise<void> {
    await this.wss.request('recordFitnessActivity', { fitnessActivities });
    await this.storage.set(lastRead, String(Date.now()));
  }

  private async sayMissing(): Promise<void> {
    const isDroid = this.platform.name === 'android';
    const message = isDroid ? 'strivo.noGoogleFit.message' : 'strivo.noHealth.message';
    const alert = await this.alerts.create({ message, buttons: ['Ok'] });
    await alert.present();
    await alert.onDidDismiss();
  }
}
