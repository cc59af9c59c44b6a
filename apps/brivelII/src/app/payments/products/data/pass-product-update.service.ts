import { Service } from '@angular/core';
import { ProductType } from '@common/product-type';
import type { Invoice } from '@common/wire/payments/invoices';
import { BehaviorSubject } from 'rxjs';

/** Tells the calendar when the user has bought a pass, because the pass includes events. */
@Service()
export class PassProductUpdateService {
  /** The time of the last purchase, or 0 if there was none. */
  readonly passProductPurchase = new BehaviorSubject(0);

  bumpPPPBS(): void {
    this.passProductPurchase.next(Date.now());
  }

  bumpPPPBSifPass(invoices: readonly Invoice[]): void {
    const invoiceProducts = invoices.flatMap((invoice) => invoice.invoiceProducts);
    const includesPass = invoiceProducts.some((product) => product.stripeProductTypeId === ProductType.Pass);
    if (includesPass) {
      this.bumpPPPBS();
    }
  }
}
