import { inject, Injectable } from '@angular/core';
import { deferralStatus } from '@common/auto-pay';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord } from '@common/wire/session';
import { AutoPayService } from './auto-pay.service';

/** Payments that members put off, as long as their club allows it. */
@Injectable({ providedIn: 'root' })
export class DeferredService {
  private readonly autoPay = inject(AutoPayService);

  /** Whether an invoice still waits. Where it doesn't any more, its `failNotes` say why. */
  isDeferred(invoice: (Invoice & { failNotes?: string }) | undefined, club: ClubRecord): boolean {
    if (!invoice) return false;
    const { isDeferred, failNotes } = deferralStatus(
      invoice,
      club,
      this.autoPay.isInvoiceAutoPayAble(club, invoice),
    );
    if (failNotes) {
      invoice.failNotes = failNotes;
    }
    return isDeferred;
  }

  /** The member may pay it later, and no monthly payment takes it: nobody is reminded of it. */
  isPutOff(invoice: Invoice, club: ClubRecord): boolean {
    return this.isDeferred(invoice, club) && !this.autoPay.isInvoiceAutoPayAble(club, invoice);
  }
}
