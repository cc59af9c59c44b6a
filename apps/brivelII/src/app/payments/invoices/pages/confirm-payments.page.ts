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
import { orderedOptions } from '../../products/data/ordered-options';
import { type BasketLine as Chosen, productCards } from '../../products/products.screens';
import { ContactInvoiceComponent } from '../components/contact-invoice.component';
import { type PaymentMethod, type PaymentResult, PaymentUtilsService } from '../data/payment-utils.service';
import { UnpaidOrdersService } from '../data/unpaid-orders.service';
import { type BasketEntry, donationFine } from '../invoices.screens';

/** A product in the basket, which is paid together with the invoice. `amount` is the price of a single item. */
interface BasketLine extends BasketEntry, Chosen {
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
  private readonly cps = inject(ClubProductsService);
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
  protected readonly shownDonations = computed(() =>
    this.showMore() ? this.donationProducts() : this.donationProducts().slice(0, 2),
  );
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
    updateBasket: (product: Product, chosen?: Chosen) => this.updateMerchProduct(product, chosen),
  }));

  private readonly itemsToPay = computed(() => {
    const isLeftOut = ({ stripeProductId }: Product) => this.noThanks() && this.isDonation(stripeProductId);
    return this.offeredProducts()
      .filter((product) => !isLeftOut(product))
      .flatMap((product) => {
        const line = this.basket().get(product.stripeProductId);
        return line ? [{ product, line }] : [];
      });
  });
  protected readonly basketTotal = computed(() =>
    sumAmounts([
      this.invoiceToPay().amount,
      ...this.itemsToPay().map(({ line }) => fromMinorUnits(toMinorUnits(line.amount) * line.quantity)),
    ]),
  );
  /** Whether the user still has to choose a donation or to decline it. */
  protected readonly mustDecideOnDonation = computed(
    () => this.donationProducts().length > 0 && !this.noThanks() && !this.itemsToPay().length,
  );

  protected readonly createInvoices = new Task(async () => {
    const way = await this.choosePaymentWay();
    if (!way) return;
    this.isPaying.set(true);
    try {
      const extras: Invoice[] = [];
      for (const { product, line } of this.itemsToPay()) {
        const made = await this.orderProduct(product, line);
        // If a product can't be ordered, the user has to check the basket before they pay.
        if (!made) return await this.recheckProduct(product, extras);
        // Only the first of several instalments is paid now.
        extras.push(...made.filter(({ firstInstalmentInvoiceId = 0 }) => !firstInstalmentInvoiceId));
      }
      await this.payInvoices(extras, way);
    } finally {
      this.isPaying.set(false);
    }
  });

  protected async addDonation(product: Product): Promise<void> {
    const known = this.basket().get(product.stripeProductId);
    const result = await this.modals.open(
      donationFine,
      {
        forDonations: true,
        selectedProduct: product,
        createTempInvoice: true,
        ...(known && { tempInvoice: known }),
      },
      { cssClass: 'setDeferLimitsModal' },
    );
    if (!result || 'stripeInvoices' in result) return;
    const { currentStripeInvoiceProductId: productId } = product;
    this.setBasketLine(product, 'remove' in result ? undefined : { ...result, productId, quantity: 1 });
  }

  protected updateMerchProduct(product: Product, chosen?: Chosen): void {
    this.setBasketLine(product, chosen && { ...chosen, name: product.title, message: '' });
  }

  private setBasketLine({ stripeProductId }: Product, line: BasketLine | undefined): void {
    const lines = new Map(this.basket());
    if (line) {
      lines.set(stripeProductId, line);
    } else {
      lines.delete(stripeProductId);
    }
    this.basket.set(lines);
  }

  private offeredProductsOfType(kind: number): Product[] {
    return this.offeredProducts().filter(({ stripeProductTypeId }) => stripeProductTypeId === kind);
  }

  private isDonation(id: number): boolean {
    return this.donationProducts().some(({ stripeProductId }) => stripeProductId === id);
  }

  private orderProduct(product: Product, { name, message, productId, quantity, amount }: BasketLine) {
    const { userAccountId } = this.invoiceToPay();
    const item = { stripeInvoiceProductId: productId, userAccountId, notes: message, amount };
    const wish = {
      targetUserAccountId: userAccountId,
      eventFixtureId: -1,
      paymentDueDate: -1,
      description: name || product.title,
      invoiceItems: Array.from({ length: quantity }, () => item),
    };
    const price = orderedOptions(product).find((one) => one.currentStripeInvoiceProductId === productId);
    return this.unpaidOrders.placeOrder(wish, price ?? product);
  }

  /** Updates a product that couldn't be ordered. If its price has changed or it is sold out, it leaves the basket. */
  private async recheckProduct(product: Product, ordered: Invoice[]): Promise<void> {
    if (ordered.length) return this.leaveWithoutPaying(ordered);

    const now = await this.cps.soldNow(product);
    if (!now) return;

    const priceId = this.basket().get(product.stripeProductId)?.productId;
    const isSold = isOnSale(now);
    const hasPrice = orderedOptions(now).some((one) => one.currentStripeInvoiceProductId === priceId);
    if (isSold && hasPrice) return;

    this.setBasketLine(product, undefined);
    this.offeredProducts.update((all) =>
      all.flatMap((one) => (one.stripeProductId !== now.stripeProductId ? one : isSold ? now : [])),
    );
  }

  private async choosePaymentWay(): Promise<PaymentMethod | undefined> {
    const accounts = receivingAccounts(this.invoiceToPay(), this.currentClub());
    const [byCard, byDebit] = [!!accounts.stripeConnectedAccountId, !!accounts.goCardlessAccountId];
    if (byCard !== byDebit) return byCard ? 'card' : 'debit';
    if (byCard) {
      return this.alerts.ask('payments.choosePaymentMethod', 'payments.stripeOrGoCardless', {
        debit: 'payments.goCardless',
        card: 'payments.stripe',
      });
    }

    await this.alerts.showMessage(undefined, 'payments.notAcceptingCard', 'Ok', { backdropDismiss: false });
    await this.closeCheckout(false, 'payments');
    return undefined;
  }

  private async payInvoices(extras: Invoice[], way: PaymentMethod): Promise<void> {
    const invoice = this.invoiceToPay();
    const result = await this.paymentUtils.payInvoices(
      way,
      [invoice, ...extras],
      this.willRequireReload(),
      invoice.userTeams,
    );
    if (!result) return this.leaveWithoutPaying(extras);
    await this.closeCheckout(result, 'payments#history');
  }

  /** Closes the checkout without a payment, and offers to cancel the orders that the user would still owe. */
  private async leaveWithoutPaying(extras: Invoice[]): Promise<void> {
    if (extras.length) {
      await this.unpaidOrders.offerToCancelOrders(...extras);
    }
    await this.closeCheckout(extras.length ? 'reload' : false, 'payments');
  }

  private async closeCheckout(result: PaymentResult, target: string): Promise<void> {
    await this.close(result);
    if (this.fromNewsfeed()) {
      await this.navigation.navigateForward(`/app/${target}`);
    }
  }
}
