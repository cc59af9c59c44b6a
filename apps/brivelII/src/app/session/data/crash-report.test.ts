/*
 * Feeds account ids through a fake user stream and compares the calls that reach a fake crash
 * reporter, on a phone and elsewhere.
 */
import { TestBed } from '@angular/core/testing';
import { PlatformService } from '@app/platform/data/platform.service';
import { BehaviorSubject } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { CRASH_REPORTER, CrashReportService } from './crash-report.service';
import { UserAccountService } from './user-account.service';

it.each([
  [true, ['enabled', '7', '8']],
  [false, []],
])('reports each signed-in person once; on a phone: %s', (isNative, told) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const seen: string[] = [];
  const setEnabled = async () => void seen.push('enabled');
  const setUserId = async ({ userId }: { userId: string }) => {
    seen.push(userId);
    // The id is already recorded; the service must catch this rejection, or it stays unhandled.
    throw new Error('It has no reporter');
  };
  const currentUser = new BehaviorSubject({ userAccountId: 0 });
  TestBed.configureTestingModule({
    providers: [
      { provide: PlatformService, useValue: { isNative } },
      { provide: UserAccountService, useValue: { currentUser } },
      { provide: CRASH_REPORTER, useValue: { setEnabled, setUserId } },
    ],
  });
  TestBed.inject(CrashReportService);
  // The 0 is dropped before repeats are compared, so the 7 after it still counts as a repeat.
  for (const userAccountId of [7, 7, 0, 7, 8]) {
    currentUser.next({ userAccountId });
  }
  // Needs no await, because the fakes record synchronously when called.
  expect(seen).toEqual(told);
});
