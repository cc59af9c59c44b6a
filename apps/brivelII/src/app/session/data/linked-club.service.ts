import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { firstValueFrom } from 'rxjs';
import { ClubService } from './club.service';
import { toastOnError } from './toast-on-error';
import { UserAccountService } from './user-account.service';

/** Switches to the club that a link names. */
@Injectable({ providedIn: 'root' })
export class LinkedClubService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly router = inject(Router);
  private readonly toasts = inject(ToastService);

  /** The pages that have already switched to the club of their link. */
  private readonly openedPages = new WeakSet<object>();

  /**
   * Switches to the club with this code. Returns false if the person stays in the current club. If `page` is given, the
   * link works only once for this page, because the person may have chosen another club before they return to it.
   */
  async switchToClub(code: string | undefined, page?: object): Promise<boolean> {
    if (page) {
      if (this.openedPages.has(page)) return true;

      this.openedPages.add(page);
    }
    const { club } = await firstValueFrom(this.clubs.currentClubChanges);
    if (!code || code === club || this.clubs.nextCurrentClub(code)) return true;

    const { url } = this.router;
    // The person may have joined the club on another device, so the server is asked again.
    const answer = await toastOnError(this.toasts, this.account.getFreshUserDetails());
    const hasFailed = answer === false;
    const hasOpenedOtherPage = this.router.url !== url;
    if (hasFailed || hasOpenedOtherPage) return false;
    if (this.clubs.nextCurrentClub(code)) return true;

    void this.alerts.showMessage(undefined, 'session.notInClub');
    return false;
  }
}
