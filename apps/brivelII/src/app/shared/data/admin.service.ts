import { Injectable } from '@angular/core';
import { BehaviorSubject, type Observable } from 'rxjs';

/** Passes the club of the person in the support chat to the administration page of Brivel's support team. */
@Injectable({ providedIn: 'root' })
export class AdminService {
  private readonly adminVoucher = new BehaviorSubject('');

  getVoucherCode(): Observable<string> {
    return this.adminVoucher;
  }

  /** With `reset`, subscribers are also notified if the code is the same as before. */
  setVoucherCode(code: string, reset = false): void {
    if (!reset) return this.adminVoucher.next(code);
    this.adminVoucher.next('none');
    setTimeout(() => this.adminVoucher.next(code), 300);
  }
}
