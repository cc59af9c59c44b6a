import { inject, Injectable } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';

/** Joining a club. */
@Injectable({ providedIn: 'root' })
export class ClubRegisterService {
  private readonly account = inject(UserAccountService);

  /** Who waits to be accepted may look into their other clubs meanwhile. */
  showChangeClub = true;

  /** A page on which somebody registers is open: services then load no more than it needs. */
  isRegForm(): boolean {
    return /^\/reg(\/|$)/.test(location.pathname);
  }

  /** The same number in another base: teams are joined by a code, which is their id in base 29. */
  convertBase(digits: string, from: number, to: number): string {
    return parseInt(digits, from).toString(to);
  }

  /** The registration is complete. */
  clearJustReg(): void {
    this.account.justRegistered = undefined;
  }
}
