import { Service } from '@angular/core';
import { BehaviorSubject, type Observable } from 'rxjs';

/** How long subscribers see no club before they get the same one again. */
const RESELECTION_DELAY_MS = 300;

/** The club that the support team's administration page shows. */
@Service()
export class AdminService {
  private readonly adminVoucher = new BehaviorSubject('');

  getVoucherCode(): Observable<string> {
    return this.adminVoucher;
  }

  /** Selects a club. With `forceNotification`, subscribers are notified even if this club was already selected. */
  setVoucherCode(code: string, forceNotification = false): void {
    if (!forceNotification) {
      this.adminVoucher.next(code);
      return;
    }
    this.adminVoucher.next('none');
    setTimeout(() => this.adminVoucher.next(code), RESELECTION_DELAY_MS);
  }
}
