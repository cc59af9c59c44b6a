import { Injectable } from '@angular/core';
import { ProductType } from '@common/product-type';
import type { Invoice } from '@common/wire/payments/invoices';
import { BehaviorSubject } from 'rxjs';

/** Tells the calendar that somebody bought a pass, which opens events to them. */
@Injectable({ providedIn: 'root' })
export class PassProductUpdateService {
  /** When that was last; 0 for never. */
  readonly passProductPurchase = new BehaviorSubject(0);

  bumpPPPBS(): void {
    this.passProductPurchase.next(Date.now());
  }

  bumpPPPBSifPass(invoices: readonly Invoice[]): void {
    const isPass = ({ stripeProductTypeId }: { stripeProductTypeId: number }) =>
      stripeProductTypeId === ProductType.Pass;
    if (invoices.some(({ invoiceProducts }) => invoiceProducts.some(isPass))) {
      this.bumpPPPBS();
    }
  }
}
