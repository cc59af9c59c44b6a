import { inject, Injectable, InjectionToken } from '@angular/core';
import { PlatformService } from '@app/platform/data/platform.service';
import { registerPlugin } from '@capacitor/core';
import { distinctUntilChanged, filter, map } from 'rxjs';
import { UserAccountService } from './user-account.service';

interface CrashReporter {
  setEnabled(options: { enabled: boolean }): Promise<void>;
  setUserId(options: { userId: string }): Promise<void>;
  crash(options: { message: string }): Promise<void>;
}

/** Of the native shell. */
export const CRASH_REPORTER = new InjectionToken('CRASH_REPORTER', {
  providedIn: 'root',
  factory: () => registerPlugin<CrashReporter>('CrashReporter'),
});

/** Tells the reports of crashes on phones who had them. */
@Injectable({ providedIn: 'root' })
export class CrashReportService {
  private readonly onApp = inject(PlatformService).isNative;
  private readonly reporter = inject(CRASH_REPORTER);

  constructor() {
    if (!this.onApp) return;
    this.attempt('Error setting enabled', this.reporter.setEnabled({ enabled: true }));
    inject(UserAccountService)
      .currentUser.pipe(
        map(({ userAccountId }) => userAccountId),
        // After signing out, a crash is still that of who was there last.
        filter((userAccountId) => userAccountId > 0),
        distinctUntilChanged(),
      )
      .subscribe((userAccountId) =>
        this.attempt('Error setting userId', this.reporter.setUserId({ userId: String(userAccountId) })),
      );
  }

  /** To see whether reports arrive. */
  forceCrash(): void {
    this.attempt('Error forcing crash', this.reporter.crash({ message: 'demo crash' }));
  }

  private attempt(failure: string, work: Promise<unknown>): void {
    work.catch((error: unknown) => console.warn(failure, error));
  }
}
