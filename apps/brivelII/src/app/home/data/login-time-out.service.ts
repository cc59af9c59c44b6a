import { inject, Service, signal } from '@angular/core';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { LogOutService } from '@app/session/data/log-out.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { filter, map, type Observable, startWith, switchMap, takeUntil, timer } from 'rxjs';

/**
 * Opens the welcome page if the person's data doesn't arrive after the start. If the device has stored login details,
 * it only offers this page. The connection may just be slow, and people would have to sign in again.
 */
@Service()
export class LoginTimeOutService {
  private readonly account = inject(UserAccountService);
  private readonly analytics = inject(AnalyticsService);
  private readonly logOut = inject(LogOutService);

  /** Whether the device has login details, but the person's data doesn't arrive. */
  readonly isLoginDelayed = signal(false);

  /** Emits after 10 seconds, or 15 seconds after stored login details were found. */
  readonly loginTimeouts: Observable<{ hasStoredLogin: boolean }> = this.account.hasLoginDetails.pipe(
    filter(Boolean),
    startWith(false),
    switchMap((hasStoredLogin) =>
      timer(hasStoredLogin ? 15_000 : 10_000).pipe(map(() => ({ hasStoredLogin }))),
    ),
    takeUntil(this.account.currentUser.pipe(filter(({ userAccountId }) => userAccountId > 0))),
  );

  async handleTimeout({ hasStoredLogin }: { hasStoredLogin: boolean }): Promise<void> {
    console.warn('failed 666 to setup on loggedInTimeout');
    this.analytics.emitEvent('loginError', 'loggedInTimeout', String(new Date().getUTCDate()));
    if (hasStoredLogin) {
      this.isLoginDelayed.set(true);
    } else {
      await this.logOut.logOutAndOpenWelcomePage({ showToast: false });
    }
  }

  /** Signs out if the person doesn't want to wait any longer. */
  async signOut(): Promise<void> {
    const isConfirmed = await this.logOut.confirmDataLoss();
    if (!isConfirmed) return;

    this.isLoginDelayed.set(false);
    await this.logOut.logOutAndOpenWelcomePage({ showToast: false });
  }
}
