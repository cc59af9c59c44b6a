/*
 * Takes a donation in two steps: a side panel creates the invoice, then a second one takes the
 * payment for it. Before either opens, at least one of the offered products must be payable in the
 * app. The invoice exists before the payment starts, so an unfinished checkout leads to an offer
 * to cancel it.
 */
import { inject, Service } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { Product } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { confirmPayments } from '../../checkout/checkout.screens';
import { donationFine } from '../invoices.screens';
import { type PaymentResult, PaymentUtilsService } from './payment-utils.service';
import { UnpaidOrdersService } from './unpaid-orders.service';

/**
 * Apart from the product choice, these fields are passed on to the checkout.
 */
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
@Service()
export class DonationsService {
  private readonly modals = inject(ModalService);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly toasts = inject(ToastService);
  private readonly unpaidOrders = inject(UnpaidOrdersService);

  /** Returns false if the user cancels, or if the payment fails. */
  async donate(request: DonationRequest): Promise<PaymentResult> {
    const { productChoice, contactLabels = [], ...otherInputs } = request;
    // Either form of the choice becomes a list, so one check covers both. One payable product
    // among several is enough to go on.
    const products = 'products' in productChoice ? productChoice.products : [productChoice.selectedProduct];
    const canPay = products.some((product) => this.paymentUtils.canBePaidInApp(product));
    if (!canPay) {
      await this.toasts.presentToastWithOptions('payNow.noAccount');
      return false;
    }

    const formInputs = { forDonations: true, ...productChoice };
    const donation = await this.modals.open(donationFine, formInputs, sidePanel);
    // A cancelled form, or a result without invoices, leaves `invoice` undefined. Only the first
    // invoice goes to the checkout.
    const [invoice] = donation && 'stripeInvoices' in donation ? donation.stripeInvoices : [];
    if (!invoice) return false;

    const checkoutInputs = {
      invoiceToPay: invoice,
      checkoutProducts: [],
      contactLabels,
      willRequireReload: true,
      ...otherInputs,
    };
    const paymentResult = await this.modals.open(confirmPayments, checkoutInputs, sidePanel);
    if (!paymentResult) {
      // This is awaited, so the caller gets its result only after the user has dealt with the
      // unpaid invoice.
      await this.unpaidOrders.offerToCancelOrders(invoice);
    }
    return paymentResult ?? false;
  }
}
