import { NgComponentOutlet } from '@angular/common';
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { lazySignal } from '@app/shared/data/lazy-signal';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { isOnSale, receivingAccounts } from '@common/invoices';
import { fromMinorUnits, sumAmounts, toMinorUnits } from '@common/money';
import { ProductType } from '@common/product-type';
import type { ContactLabel } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Product } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../../products/data/club-products.service';
import { getPriceOptions } from '../../products/data/ordered-options';
import { type BasketLine as ProductSelection, productCards } from '../../products/products.screens';
import { ContactInvoiceComponent } from '../components/contact-invoice.component';
import { type PaymentMethod, type PaymentResult, PaymentUtilsService } from '../data/payment-utils.service';
import { UnpaidOrdersService } from '../data/unpaid-orders.service';
import { type BasketEntry, donationFine } from '../invoices.screens';

/** The number of donations that are shown at first. */
const INITIAL_DONATION_COUNT = 2;

/** A product in the basket, which is paid together with the invoice. `amount` is the price of a single item. */
interface BasketLine extends BasketEntry, ProductSelection {
  amount: number;
}

/** Lets a member pay an invoice. The member can also add donations and merchandise. */
@Component({
  selector: 'app-confirm-payments',
  imports: [
    ionic,
    ModalHeadComponent,
    ContactInvoiceComponent,
    DependantInEventComponent,
    MoneyPipe,
    NgComponentOutlet,
    TranslatePipe,
  ],
  templateUrl: './confirm-payments.page.html',
  styles: `
    .total {
      display: flex;
      align-items: center;
      justify-content: space-between;
      padding-block-end: var(--space-2);
    }
    .line {
      display: flex;
      align-items: center;
      gap: var(--space-2);
    }
    #undecided {
      padding-block-end: var(--space-2);
    }
    .total strong {
      font: var(--kit-page);
    }
  `,
})
export class ConfirmPaymentsComponent extends ModalScreen<PaymentResult> {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly products = inject(ClubProductsService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly unpaidOrders = inject(UnpaidOrdersService);

  readonly invoiceToPay = input.required<Invoice>();
  readonly checkoutProducts = input<Product[]>([]);
  readonly contactLabels = input<ContactLabel[]>([]);
  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();
  readonly willRequireReload = input(false);
  /** Whether the checkout was opened from the newsfeed. If so, the page with the user's payments opens afterwards. */
  readonly fromNewsfeed = input<boolean>();

  private readonly offeredProducts = linkedSignal(() => this.checkoutProducts());
  protected readonly donationProducts = computed(() => this.offeredProductsOfType(ProductType.Donation));
  protected readonly fixedProducts = computed(() => this.offeredProductsOfType(ProductType.Merchandise));
  protected readonly shownDonations = computed(() => {
    const donations = this.donationProducts();
    return this.showMore() ? donations : donations.slice(0, INITIAL_DONATION_COUNT);
  });
  protected readonly initialDonationCount = INITIAL_DONATION_COUNT;
  /** The products in the basket by their ids. */
  protected readonly basket = signal<ReadonlyMap<number, BasketLine>>(new Map());
  protected readonly noThanks = signal(false);
  protected readonly showMore = signal(false);
  protected readonly paymentInProgress = computed(() => this.createInvoices.running());
  /** Whether the payment has begun, after the user has chosen between card and direct debit. */
  protected readonly isPaying = signal(false);
  protected readonly payer = computed(() =>
    this.addressBook.getContactSync(this.invoiceToPay().userAccountId),
  );

  protected readonly productCardsComponent = lazySignal(productCards);
  protected readonly productCardsInputs = computed(() => ({
    promotionType: 'checkout',
    currentClub: this.currentClub(),
    gotProductsToShow: this.fixedProducts(),
    basket: this.basket(),
    isBusy: this.paymentInProgress(),
    updateBasket: (product: Product, selection?: ProductSelection) =>
      this.updateMerchProduct(product, selection),
  }));

  private readonly itemsToPay = computed(() => {
    const isDeclined = ({ stripeProductId }: Product) => this.noThanks() && this.isDonation(stripeProductId);
    return this.offeredProducts()
      .filter((product) => !isDeclined(product))
      .flatMap((product) => {
        const line = this.basket().get(product.stripeProductId);
        return line ? [{ product, line }] : [];
      });
  });
  protected readonly basketTotal = computed(() => {
    const lineTotals = this.itemsToPay().map(({ line }) =>
      fromMinorUnits(toMinorUnits(line.amount) * line.quantity),
    );
    return sumAmounts([this.invoiceToPay().amount, ...lineTotals]);
  });
  /** Whether the user still has to choose a donation or to decline it. */
  protected readonly mustDecideOnDonation = computed(
    () => this.donationProducts().length > 0 && !this.noThanks() && !this.itemsToPay().length,
  );

  protected readonly createInvoices = new Task(async () => {
    const paymentMethod = await this.choosePaymentMethod();
    if (!paymentMethod) return;

    this.isPaying.set(true);
    try {
      const orderedInvoices: Invoice[] = [];
      for (const { product, line } of this.itemsToPay()) {
        const invoices = await this.orderProduct(product, line);
        if (!invoices) {
          // If a product can't be ordered, the user has to check the basket before they pay.
          await this.recheckProduct(product, orderedInvoices);
          return;
        }
        // Only the first of several instalments is paid now.
        const isDueNow = ({ firstInstalmentInvoiceId = 0 }: Invoice) => !firstInstalmentInvoiceId;
        orderedInvoices.push(...invoices.filter(isDueNow));
      }
      await this.payInvoices(orderedInvoices, paymentMethod);
    } finally {
      this.isPaying.set(false);
    }
  });

  protected async addDonation(product: Product): Promise<void> {
    const currentLine = this.basket().get(product.stripeProductId);
    const inputs = {
      forDonations: true,
      selectedProduct: product,
      createTempInvoice: true,
      ...(currentLine && { tempInvoice: currentLine }),
    };
    const result = await this.modals.open(donationFine, inputs, { cssClass: 'setDeferLimitsModal' });
    if (!result || 'stripeInvoices' in result) return;

    if ('remove' in result) {
      this.setBasketLine(product, undefined);
    } else {
      const productId = product.currentStripeInvoiceProductId;
      this.setBasketLine(product, { ...result, productId, quantity: 1 });
    }
  }

  protected updateMerchProduct(product: Product, selection?: ProductSelection): void {
    const line = selection ? { ...selection, name: product.title, message: '' } : undefined;
    this.setBasketLine(product, line);
  }

  /** Adds a product to the basket, changes it, or removes it if `line` is undefined. */
  private setBasketLine({ stripeProductId }: Product, line: BasketLine | undefined): void {
    const basket = new Map(this.basket());
    if (line) {
      basket.set(stripeProductId, line);
    } else {
      basket.delete(stripeProductId);
    }
    this.basket.set(basket);
  }

  private offeredProductsOfType(productTypeId: number): Product[] {
    return this.offeredProducts().filter(({ stripeProductTypeId }) => stripeProductTypeId === productTypeId);
  }

  private isDonation(productId: number): boolean {
    return this.donationProducts().some(({ stripeProductId }) => stripeProductId === productId);
  }

  /** Orders a product from the basket. Returns its invoices, or false if it can't be ordered. */
  private orderProduct(product: Product, line: BasketLine): Promise<Invoice[] | false> {
    const { userAccountId } = this.invoiceToPay();
    const { productId, message, amount } = line;
    const item = { stripeInvoiceProductId: productId, userAccountId, notes: message, amount };
    const request = {
      targetUserAccountId: userAccountId,
      eventFixtureId: -1,
      paymentDueDate: -1,
      description: line.name || product.title,
      invoiceItems: Array.from({ length: line.quantity }, () => item),
    };
    const price = getPriceOptions(product).find(
      (option) => option.currentStripeInvoiceProductId === productId,
    );
    return this.unpaidOrders.placeOrder(request, price ?? product);
  }

  /**
   * Updates a product that couldn't be ordered. If its price has changed or it is no longer sold, it is removed from the
   * basket. If other products were already ordered, the checkout closes instead.
   */
  private async recheckProduct(product: Product, orderedInvoices: Invoice[]): Promise<void> {
    if (orderedInvoices.length) {
      await this.leaveWithoutPaying(orderedInvoices);
      return;
    }
    const currentProduct = await this.products.reloadProduct(product);
    if (!currentProduct) return;

    const selectedPriceId = this.basket().get(product.stripeProductId)?.productId;
    const hasSamePrice = getPriceOptions(currentProduct).some(
      (option) => option.currentStripeInvoiceProductId === selectedPriceId,
    );
    const canStillBeBought = isOnSale(currentProduct) && hasSamePrice;
    if (!canStillBeBought) {
      this.setBasketLine(product, undefined);
      this.updateOfferedProduct(currentProduct);
    }
  }

  /** Shows the new version of a product, or removes the product if it is no longer sold. */
  private updateOfferedProduct(currentProduct: Product): void {
    const isSameProduct = (product: Product) => product.stripeProductId === currentProduct.stripeProductId;
    this.offeredProducts.update((products) =>
      isOnSale(currentProduct)
        ? products.map((product) => (isSameProduct(product) ? currentProduct : product))
        : products.filter((product) => !isSameProduct(product)),
    );
  }

  /** Returns how to pay. If the club accepts cards and direct debits, the user can choose. */
  private async choosePaymentMethod(): Promise<PaymentMethod | undefined> {
    const accounts = receivingAccounts(this.invoiceToPay(), this.currentClub());
    const acceptsCards = !!accounts.stripeConnectedAccountId;
    const acceptsDebits = !!accounts.goCardlessAccountId;
    if (acceptsCards && acceptsDebits) {
      return this.alerts.ask('payments.choosePaymentMethod', 'payments.stripeOrGoCardless', {
        debit: 'payments.goCardless',
        card: 'payments.stripe',
      });
    }
    if (acceptsCards) return 'card';
    if (acceptsDebits) return 'debit';

    await this.alerts.showMessage(undefined, 'payments.notAcceptingCard', 'Ok', { backdropDismiss: false });
    await this.closeCheckout(false, 'payments');
    return undefined;
  }

  private async payInvoices(orderedInvoices: Invoice[], paymentMethod: PaymentMethod): Promise<void> {
    const invoice = this.invoiceToPay();
    const result = await this.paymentUtils.payInvoices(paymentMethod, [invoice, ...orderedInvoices], {
      needsReload: this.willRequireReload(),
      userTeams: invoice.userTeams,
    });
    if (result) {
      await this.closeCheckout(result, 'payments#history');
    } else {
      await this.leaveWithoutPaying(orderedInvoices);
    }
  }

  /** Closes the checkout without a payment, and offers to cancel the orders that the user would still owe. */
  private async leaveWithoutPaying(orderedInvoices: Invoice[]): Promise<void> {
    const hasOrders = orderedInvoices.length > 0;
    if (hasOrders) {
      await this.unpaidOrders.offerToCancelOrders(...orderedInvoices);
    }
    await this.closeCheckout(hasOrders ? 'reload' : false, 'payments');
  }

  private async closeCheckout(result: PaymentResult, nextPage: string): Promise<void> {
    await this.close(result);
    if (this.fromNewsfeed()) {
      await this.navigation.navigateForward(`/app/${nextPage}`);
    }
  }
}
