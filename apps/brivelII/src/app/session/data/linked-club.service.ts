import { inject, Service } from '@angular/core';
import { Router } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { firstValueFrom } from 'rxjs';
import { ClubService } from './club.service';
import { toastOnError } from './toast-on-error';
import { UserAccountService } from './user-account.service';

/** Switches to the club that a link names. */
@Service()
export class LinkedClubService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly router = inject(Router);
  private readonly toasts = inject(ToastService);

  /** The pages that have already switched to the club of their link. */
  private readonly pagesThatSwitched = new WeakSet<object>();

  /**
   * Switches to the club with this code, if the person isn't there already. Returns false if this isn't possible. With
   * `page`, this happens only when the page is opened for the first time. If the person returns to it later, they stay
   * in the club that they have chosen since.
   */
  async switchToClub(code: string | undefined, page?: object): Promise<boolean> {
    const hasAlreadySwitched = !!page && this.pagesThatSwitched.has(page);
    if (hasAlreadySwitched) return true;

    if (page) {
      this.pagesThatSwitched.add(page);
    }
    const currentClub = await firstValueFrom(this.clubs.currentClubChanges);
    if (!code || code === currentClub.club) return true;

    const hasSwitched = this.clubs.nextCurrentClub(code);
    return hasSwitched || this.reloadClubsAndSwitchTo(code);
  }

  /** The person may have joined the club on another device, so their clubs are loaded again. */
  private async reloadClubsAndSwitchTo(code: string): Promise<boolean> {
    const { url } = this.router;
    const answer = await toastOnError(this.toasts, this.account.getFreshUserDetails());
    const hasFailed = answer === false;
    const hasOpenedOtherPage = this.router.url !== url;
    if (hasFailed || hasOpenedOtherPage) return false;

    const hasSwitched = this.clubs.nextCurrentClub(code);
    if (!hasSwitched) {
      void this.alerts.showMessage(undefined, 'session.notInClub');
    }
    return hasSwitched;
  }
}
