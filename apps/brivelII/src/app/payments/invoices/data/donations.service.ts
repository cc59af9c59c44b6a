import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
import { ModalService, panel } from '@app/shared/modal.service';
import { isCollected } from '@common/invoices';
import type { ContactLabel } from '@common/wire/contacts';
import type { Product } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { confirmPayments } from '../../checkout/checkout.screens';
import { donationFine } from '../invoices.screens';
import { ClubInvoicesService } from './club-invoices.service';
import type { PaymentResult } from './payment-utils.service';

interface Giving {
  /** One that was tapped, or several to choose from. */
  what: { selectedProduct: Product; fromNewsfeed: true } | { products: Product[] };
  currentClub: ClubRecord;
  currentUser: CurrentUser;
  contactLabels?: ContactLabel[];
  /** The checkout leads on to the person's payments. */
  fromNewsfeed?: boolean;
}

/** Lets a member give something to the club. */
@Injectable({ providedIn: 'root' })
export class DonationsService {
  private readonly alerts = inject(AlertsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly money = inject(MoneyService);

  /** False also when the person turned back at any point. */
  async give({ what, contactLabels = [], ...people }: Giving): Promise<PaymentResult> {
    const given = await this.modals.open(donationFine, { forDonations: true, ...what }, panel);
    const [invoiceToPay] = given && 'stripeInvoices' in given ? given.stripeInvoices : [];
    if (!invoiceToPay) return false;
    const inputs = { invoiceToPay, checkoutProducts: [], contactLabels, willRequireReload: true, ...people };
    const paid = (await this.modals.open(confirmPayments, inputs, panel)) ?? false;
    if (!paid) await this.offerBack(invoiceToPay.stripeInvoiceId);
    return paid;
  }

  /** Nobody owes the club a present. Who turned back at the till would be reminded of it else. */
  private async offerBack(stripeInvoiceId: number): Promise<void> {
    const due = (await this.invoices.getPaymentsDue(undefined, true)) || [];
    const open = due.find((invoice) => invoice.stripeInvoiceId === stripeInvoiceId);
    if (!open || open.inProgress || isCollected(open)) return;
    const amount = this.money.format(open.amount, open.currency);
    const question = this.language.text('giving.unpaidText', { amount });
    const isTakenBack = await this.alerts.confirm(
      'giving.unpaid',
      question,
      'giving.takeBack',
      'giving.keep',
    );
    if (isTakenBack) await this.invoices.deleteStripeInvoice(stripeInvoiceId);
  }
}
