import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { firstValueFrom } from 'rxjs';
import { ClubService } from './club.service';
import { toastOnError } from './toast-on-error';
import { UserAccountService } from './user-account.service';

/** Follows links that lead into a certain club. */
@Injectable({ providedIn: 'root' })
export class LinkedClubService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly router = inject(Router);
  private readonly toasts = inject(ToastService);

  private readonly followed = new WeakSet<object>();

  /**
   * False where the person stays in the club that they are in, and knows why. With the `page` that was opened by the link
   * it counts once: who comes back there later may have chosen another club.
   */
  async enter(code: string | undefined, page?: object): Promise<boolean> {
    if (page && this.followed.has(page)) return true;

    if (page) {
      this.followed.add(page);
    }
    const { club } = await firstValueFrom(this.clubs.currentClubChanges);
    if (!code || code === club || this.clubs.nextCurrentClub(code)) return true;

    const { url } = this.router;
    // Who joined it on another device finds it once the server has said so.
    if ((await toastOnError(this.toasts, this.account.getFreshUserDetails())) === false) return false;
    // They went on meanwhile.
    if (this.router.url !== url) return false;
    if (this.clubs.nextCurrentClub(code)) return true;

    void this.alerts.tell(undefined, 'session.notInClub');
    return false;
  }
}
