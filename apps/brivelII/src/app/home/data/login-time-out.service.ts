import { inject, Injectable } from '@angular/core';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { LogOutService } from '@app/session/data/log-out.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { filter, type Observable, startWith, switchMap, takeUntil, timer } from 'rxjs';

/** A start at which nobody arrives ends on the welcome page. */
@Injectable({ providedIn: 'root' })
export class LoginTimeOutService {
  private readonly account = inject(UserAccountService);
  private readonly analytics = inject(AnalyticsService);
  private readonly leaving = inject(LogOutService);

  /** Fires after 10 seconds, or after 15 from when the device knows who it waits for. */
  readonly late: Observable<unknown> = this.account.hasLoginDetails.pipe(
    filter(Boolean),
    startWith(false),
    switchMap((known) => timer(known ? 15_000 : 10_000)),
    takeUntil(this.account.currentUser.pipe(filter(({ userAccountId }) => userAccountId > 0))),
  );

  async leave(): Promise<void> {
    console.warn('failed 666 to setup on loggedInTimeout');
    this.analytics.emitEvent('loginError', 'loggedInTimeout', String(new Date().getUTCDate()));
    await this.leaving.leave(false);
  }
}
