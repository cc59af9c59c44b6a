import { inject, Injectable } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { Product } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { confirmPayments } from '../../checkout/checkout.screens';
import { donationFine } from '../invoices.screens';
import { type PaymentResult, PaymentUtilsService } from './payment-utils.service';
import { UnpaidOrdersService } from './unpaid-wishes.service';

interface DonationRequest {
  /** The selected product, or several to choose from. */
  productChoice: { selectedProduct: Product; fromNewsfeed: true } | { products: Product[] };
  currentClub: ClubRecord;
  currentUser: CurrentUser;
  contactLabels?: ContactLabel[];
  /** Whether the checkout opens the user's payments afterwards. */
  fromNewsfeed?: boolean;
}

/** Lets a member make a donation to the club. */
@Injectable({ providedIn: 'root' })
export class DonationsService {
  private readonly modals = inject(ModalService);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly toasts = inject(ToastService);
  private readonly unpaidOrders = inject(UnpaidOrdersService);

  /** Returns false if the user cancels, or if the payment fails. */
  async donate({ productChoice, contactLabels = [], ...people }: DonationRequest): Promise<PaymentResult> {
    const products = 'products' in productChoice ? productChoice.products : [productChoice.selectedProduct];
    if (!products.some((product) => this.paymentUtils.canBePaidInApp(product))) {
      await this.toasts.presentToastWithOptions('payNow.noAccount');
      return false;
    }

    const given = await this.modals.open(donationFine, { forDonations: true, ...productChoice }, sidePanel);
    const [invoiceToPay] = given && 'stripeInvoices' in given ? given.stripeInvoices : [];
    if (!invoiceToPay) return false;

    const inputs = { invoiceToPay, checkoutProducts: [], contactLabels, willRequireReload: true, ...people };
    const paid = (await this.modals.open(confirmPayments, inputs, sidePanel)) ?? false;
    if (!paid) {
      await this.unpaidOrders.offerToCancelOrders(invoiceToPay);
    }
    return paid;
  }
}
