import { inject, Service } from '@angular/core';
import { deferralStatus } from '@common/auto-pay';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord } from '@common/wire/session';
import { AutoPayService } from './auto-pay.service';

/** Knows which payments members have deferred, and whether the club still allows it. */
@Service()
export class DeferredService {
  private readonly autoPay = inject(AutoPayService);

  /** Whether the payment of an invoice is still deferred. If it no longer is, the reason is stored in `failNotes`. */
  isDeferred(invoice: (Invoice & { failNotes?: string }) | undefined, club: ClubRecord): boolean {
    if (!invoice) return false;

    const isPaidMonthly = this.autoPay.isInvoiceAutoPayAble(club, invoice);
    const { isDeferred, failNotes } = deferralStatus(invoice, club, isPaidMonthly);
    if (failNotes) {
      invoice.failNotes = failNotes;
    }
    return isDeferred;
  }

  /** Whether the member can pay later and has to do it themselves. Nobody is reminded of such an invoice yet. */
  isDeferredByMember(invoice: Invoice, club: ClubRecord): boolean {
    return this.isDeferred(invoice, club) && !this.autoPay.isInvoiceAutoPayAble(club, invoice);
  }
}
