/*
 * Runs the health service against a fake phone and a fake server, and follows one member from
 * before joining the league through a failed, an unanswered and a successful upload. The steps
 * build on each other: the fake phone notes the start of each step query, and the sync times
 * persist between calls, so the order of the calls matters.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { AppStateService } from '@app/platform/data/app-state.service';
import { LanguageService } from '@app/platform/data/language.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ToastService } from '@app/platform/data/toast.service';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { DAY_MS } from '@common/time';
import type { FitnessActivity } from '@common/wire/team';
import { BehaviorSubject, Subject } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { startOfDay } from './fitness-league';
import { HealthService } from './health.service';

const today = startOfDay(Date.now());
/**
 * Vitest moves `vi.mock()` above the imports, so the list that its factory uses has to be hoisted
 * too.
 */
const phone = vi.hoisted(() => ({ asked: [] as string[] }));
vi.mock('@capacitor/core', async (original) => ({
  ...(await original<object>()),
  // Each plugin that is registered gets this same object, so it holds the methods of several
  // plugins together.
  registerPlugin: () => ({
    isAvailable: async () => ({ available: true }),
    requestAuthorization: async () => ({ readDenied: [] }),
    queryAggregated: async ({ startDate }: { startDate: string }) => {
      phone.asked.push(startDate);
      // Whatever period is asked for, the phone only has steps for today.
      return { samples: [{ startDate: new Date(today).toISOString(), value: 4000 }] };
    },
    queryWorkouts: async () => ({
      workouts: [
        {
          workoutType: 'running',
          startDate: new Date(today).toISOString(),
          duration: 90,
          totalDistance: 400,
        },
        { workoutType: 'still', startDate: new Date(today).toISOString(), duration: 9000 },
        // On this day, the phone has recorded an activity but no steps.
        { workoutType: 'running', startDate: new Date(today - 2 * DAY_MS).toISOString(), duration: 60 },
      ],
    }),
    cancel: async () => undefined,
    schedule: async () => undefined,
  }),
}));

it('reads the days since the last upload, and reads them again if that has failed', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  // With -1, the member hasn't joined the league yet.
  const member = { userAccountId: 7, addressBookId: 1, address: { fitnessLeagueOptIn: -1 } };
  const user = new BehaviorSubject(member);
  const resumed = new Subject<void>();
  // Stands in for the stored sync times. It starts empty, as on a phone that has never uploaded
  // anything.
  const times: Record<string, number> = {};
  const request =
    vi.fn<(method: string, fields: { fitnessActivities: FitnessActivity[] }) => Promise<object>>();
  const storeGlobalSyncTime = async (name: string, time: number) => void (times[name] = time);
  const none = { useValue: {} };
  TestBed.configureTestingModule({
    providers: [
      { provide: PlatformService, useValue: { isNative: true, name: 'ios' } },
      { provide: AppStateService, useValue: { resumed } },
      { provide: UserAccountService, useValue: { currentUser: user, getCurrentUser: () => user.value } },
      {
        provide: StoreWorkerAdapterService,
        useValue: {
          whenReady: async () => true,
          getGlobalSyncTime: async (name: string) => times[name],
          storeGlobalSyncTime,
        },
      },
      { provide: WebsocketService, useValue: { request } },
      { provide: LanguageService, useValue: { text: (key: string) => key } },
      ...[AlertsService, SafariViewControllerService, ToastService, UserAttributesService].map((provide) => ({
        provide,
        ...none,
      })),
    ],
  });
  const health = TestBed.inject(HealthService);
  resumed.next();
  // Returning to the app reads nothing as long as the member hasn't joined.
  expect(phone.asked).toEqual([]);

  // This has to be set before the member joins, because joining starts the first upload.
  request.mockRejectedValueOnce(new Error('No connection'));
  user.next({ ...member, address: { fitnessLeagueOptIn: Date.now() } });
  await vi.waitFor(() => expect(request).toHaveBeenCalledOnce());
  // Wait until the failed attempt has ended. Otherwise the next resume would happen while it is
  // still running.
  await vi.waitFor(() => expect(health.fitnessLoading.value).toBe(false));
  resumed.next();
  // Resuming right after the attempt doesn't query the phone again.
  expect(phone.asked).toHaveLength(1);

  // The upload gets no answer, but the person still sees their days.
  request.mockReturnValueOnce(new Promise(() => undefined));
  expect(await health.getHealth(today)).toMatchObject([{ steps: 4000 }]);
  // Removes the query for the viewed day, so that the list below only compares the failed upload
  // with its repetition.
  phone.asked.pop();

  request.mockResolvedValue({});
  await health.getHealth();
  const from = (days: number) => new Date(startOfDay(Date.now() - days * DAY_MS)).toISOString();
  // Both start seven days back, because the failed upload must not store a sync time.
  expect(phone.asked).toEqual([from(7), from(7)]);
  // 90 seconds of running are 1.5 minutes. The 9000 seconds of `still` would add 150 more and must
  // not count. The list has a single entry, so the day with an activity but no steps isn't
  // uploaded.
  expect(request.mock.lastCall?.[1].fitnessActivities).toEqual([
    expect.objectContaining({
      userAccountId: 7,
      activityDate: today,
      steps: 4000,
      minutes: 1.5,
      distance: 400,
    }),
  ]);
  await health.getHealth();
  // After a successful upload, reading starts again at the beginning of yesterday, not at the
  // moment of the upload.
  expect(phone.asked.at(-1)).toBe(from(1));

  // The last upload was five days ago. Viewing an older week doesn't mark the days since then as uploaded.
  for (const name of Object.keys(times)) {
    // Changes whatever times were stored, so the test doesn't depend on their names.
    times[name] = Date.now() - 5 * DAY_MS;
  }
  await health.getHealth(today - 14 * DAY_MS, today - 7 * DAY_MS - 1);
  await health.getHealth(today);
  await health.getHealth();
  // Five days since the upload plus one day of overlap make six. If one of the two views had
  // stored a new time, this would start at yesterday and the days between would be lost.
  expect(phone.asked.at(-1)).toBe(from(6));
});
