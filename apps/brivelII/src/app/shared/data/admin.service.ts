import { Injectable } from '@angular/core';
import { BehaviorSubject, type Observable } from 'rxjs';

/** Tells support's administration page whose club the person in the support chat is from. */
@Injectable({ providedIn: 'root' })
export class AdminService {
  private readonly adminVoucher = new BehaviorSubject('');

  getVoucherCode(): Observable<string> {
    return this.adminVoucher;
  }

  /** With `reset`, followers that ignore a repeated code see it again. */
  setVoucherCode(code: string, reset = false): void {
    if (!reset) return this.adminVoucher.next(code);
    this.adminVoucher.next('none');
    setTimeout(() => this.adminVoucher.next(code), 300);
  }
}
