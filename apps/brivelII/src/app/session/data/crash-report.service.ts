import { inject, InjectionToken, Service } from '@angular/core';
import { PlatformService } from '@app/platform/data/platform.service';
import { registerPlugin } from '@capacitor/core';
import { distinctUntilChanged, filter, map } from 'rxjs';
import { UserAccountService } from './user-account.service';

interface CrashReporter {
  setEnabled(options: { enabled: boolean }): Promise<void>;
  setUserId(options: { userId: string }): Promise<void>;
  crash(options: { message: string }): Promise<void>;
}

/** The plugin of the native app that reports crashes. */
export const CRASH_REPORTER = new InjectionToken('CRASH_REPORTER', {
  providedIn: 'root',
  factory: () => registerPlugin<CrashReporter>('CrashReporter'),
});

/** Adds the person's id to the crash reports of phones. */
@Service()
export class CrashReportService {
  private readonly onApp = inject(PlatformService).isNative;
  private readonly reporter = inject(CRASH_REPORTER);

  constructor() {
    if (!this.onApp) return;

    this.warnOnError('Error setting enabled', this.reporter.setEnabled({ enabled: true }));
    // A sign-out doesn't remove the id, so a crash after it is still reported for the last person.
    const signedInIds = inject(UserAccountService).currentUser.pipe(
      map(({ userAccountId }) => userAccountId),
      filter((userAccountId) => userAccountId > 0),
      distinctUntilChanged(),
    );
    signedInIds.subscribe((userAccountId) => {
      const userId = String(userAccountId);
      this.warnOnError('Error setting userId', this.reporter.setUserId({ userId }));
    });
  }

  forceCrash(): void {
    this.warnOnError('Error forcing crash', this.reporter.crash({ message: 'demo crash' }));
  }

  private warnOnError(failure: string, work: Promise<unknown>): void {
    work.catch((error: unknown) => console.warn(failure, error));
  }
}
