import { inject, Injectable, signal } from '@angular/core';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { LogOutService } from '@app/session/data/log-out.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { filter, map, type Observable, startWith, switchMap, takeUntil, timer } from 'rxjs';

/**
 * A start at which nobody arrives ends on the welcome page. Whom the device knows is only offered that: their line may be
 * slow, and they would have to sign in again on it.
 */
@Injectable({ providedIn: 'root' })
export class LoginTimeOutService {
  private readonly account = inject(UserAccountService);
  private readonly analytics = inject(AnalyticsService);
  private readonly logOut = inject(LogOutService);

  /** The device knows for whom it waits, and they don't arrive. */
  readonly waitsLong = signal(false);

  /** Fires after 10 seconds, or after 15 from when the device knows who it waits for. */
  readonly late: Observable<{ isKnown: boolean }> = this.account.hasLoginDetails.pipe(
    filter(Boolean),
    startWith(false),
    switchMap((isKnown) => timer(isKnown ? 15_000 : 10_000).pipe(map(() => ({ isKnown })))),
    takeUntil(this.account.currentUser.pipe(filter(({ userAccountId }) => userAccountId > 0))),
  );

  async end({ isKnown }: { isKnown: boolean }): Promise<void> {
    console.warn('failed 666 to setup on loggedInTimeout');
    this.analytics.emitEvent('loginError', 'loggedInTimeout', String(new Date().getUTCDate()));
    if (isKnown) {
      this.waitsLong.set(true);
    } else {
      await this.logOut.leave(false);
    }
  }

  /** For who doesn't want to wait. */
  async leave(): Promise<void> {
    if (!(await this.logOut.confirmDataLoss())) return;
    this.waitsLong.set(false);
    await this.logOut.leave(false);
  }
}
