import { Component, computed, inject, input, linkedSignal, model, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { EverybodyService } from '@app/contacts/data/everybody.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { MoneyService } from '@app/platform/data/money.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { RightsService } from '@app/session/data/rights.service';
import { noUser, UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NumberInputComponent } from '@app/shared/components/number-input.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { type Instalments, PaymentPlanService } from '@app/shared/data/payment-plan.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { PaymentStringPipe } from '@app/shared/pipes/payment-string.pipe';
import { selectContact } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import { fullName } from '@common/members';
import { ProductType } from '@common/product-type';
import type { Contact } from '@common/wire/contacts';
import type { CreateInvoicesRequest } from '@common/wire/payments/invoices';
import type { Price, Product } from '@common/wire/payments/products';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubInvoicesService } from '../../invoices/data/club-invoices.service';
import { PaymentUtilsService } from '../../invoices/data/payment-utils.service';
import { TeamPaymentsService } from '../../invoices/data/team-payments.service';
import { UnpaidOrdersService } from '../../invoices/data/unpaid-orders.service';
import { LongTextComponent } from '../components/long-text.component';
import { ProductGalleryComponent } from '../components/product-gallery.component';
import { ClubProductsService } from '../data/club-products.service';
import { isAskedFor } from '../data/concession-rows';
import { isOnTeam } from '../data/offered-products';
import { optionName, orderedOptions, termsOf } from '../data/ordered-options';
import type { PurchaseResult } from '../products.screens';

/** Shows a product, to buy it, to put it into the basket, or to sell it to a member. */
@Component({
  selector: 'app-product-purchase-modal',
  imports: [
    ionic,
    ModalHeadComponent,
    LongTextComponent,
    MoneyPipe,
    NumberInputComponent,
    PaymentStringPipe,
    ProductGalleryComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './product-purchase.page.html',
  styleUrl: './product-purchase.page.css',
})
export class ProductPurchaseModalComponent extends ModalScreen<PurchaseResult> {
  private readonly alerts = inject(AlertsService);
  private readonly everybody = inject(EverybodyService);
  private readonly cps = inject(ClubProductsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly money = inject(MoneyService);
  private readonly navigation = inject(NavController);
  private readonly plans = inject(PaymentPlanService);
  private readonly pus = inject(PaymentUtilsService);
  private readonly resolution = inject(ResolutionService);
  private readonly rights = inject(RightsService).rights;
  private readonly router = inject(Router);
  private readonly teamPayments = inject(TeamPaymentsService);
  private readonly toasts = inject(ToastService);
  private readonly unpaidOrders = inject(UnpaidOrdersService);
  private readonly currentUser = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });

  readonly product = model.required<Product>();
  readonly forCheckout = input<boolean>();
  readonly assignProduct = input<boolean>();
  /** Only shows the product, without a button to buy it. */
  readonly productPreview = input<boolean>();

  protected readonly kind = computed(() =>
    this.product().stripeProductTypeId === ProductType.Donation ? 'donation' : 'merchandise',
  );
  protected readonly optionName = optionName;
  protected readonly quantity = signal(1);
  protected readonly options = computed(() => orderedOptions(this.product()));
  protected readonly hasOptions = computed(() => this.product().concessionaryProducts.some(isAskedFor));
  /**
   * The id of the selected price, or -1 if the user still has to choose. If the selected price is no longer offered,
   * they choose again.
   */
  protected readonly selectedProductId = linkedSignal<Price[], number>({
    source: this.options,
    computation: (options, before) =>
      options.find(({ stripeProductId }) => stripeProductId === before?.value)?.stripeProductId ??
      (this.hasOptions() ? -1 : this.product().stripeProductId),
  });
  private readonly option = computed<Price>(
    () =>
      this.options().find(({ stripeProductId }) => stripeProductId === this.selectedProductId()) ??
      this.product(),
  );
  /** If a donation has no price, the buyer enters an amount. */
  protected readonly isAnyAmount = computed(() => this.kind() === 'donation' && !this.option().cost);
  protected readonly amount = signal(0);
  protected readonly productInBasket = computed<Price>(() =>
    this.isAnyAmount() ? { ...this.option(), cost: this.amount() } : this.option(),
  );
  protected readonly title = computed(() => this.productInBasket().title.replace(/ Fixed$/, ''));
  protected readonly terms = computed(() => termsOf(this.product(), this.productInBasket(), this.quantity()));
  protected readonly total = computed(() => this.terms().cost);
  protected readonly prompt = computed(
    () => this.product().displayOptions?.selectionPrompt || this.language.text('productEditor.pleaseSelect'),
  );
  protected readonly assignee = signal<Contact | undefined>(undefined);
  protected readonly isChosen = computed(
    () =>
      this.selectedProductId() !== -1 && !this.productPreview() && !(this.isAnyAmount() && !this.amount()),
  );

  protected readonly buy = new Task(() => this.buyNow());
  protected readonly assign = new Task(() => this.assignNow());

  protected updateQuantity(change: number): void {
    this.quantity.update((quantity) => Math.max(quantity + change, 1));
  }

  protected async pickAssignee(): Promise<void> {
    const everybody = await this.everybody.loadAllMembers();
    // Coaches can only charge members of their own teams.
    const charged = this.rights().canManagePayments ? undefined : this.teamPayments.chargeableLabelIds();
    const members = charged ? everybody.filter((member) => isOnTeam(member, charged)) : everybody;
    const picked = await this.modals.open(selectContact, { members });
    if (picked && picked !== 'none') {
      this.assignee.set(picked);
    }
  }

  private async buyNow(): Promise<void> {
    if (!this.isChosen()) return;

    const { currentStripeInvoiceProductId: productId, cost: amount } = this.productInBasket();
    const kind = this.forCheckout() ? 'basket' : 'buy';
    const [quantity, price] = [this.quantity(), this.priceOf(this.terms())];
    const [ask = '', between = '', after = ''] = this.language
      .text(`productPurchase.${kind}.ask`, { quantity, product: '|', price: '|' })
      .split('|');
    const takesPayments = this.pus.canBePaidInApp(this.product());
    const direct = kind === 'buy' && !takesPayments ? this.language.text('payNow.directText') : '';
    const question = markup`${ask}<strong>${this.optionTitle()}</strong>${between}<strong>${price}</strong>${after}${direct && '. '}${direct}`;
    const isSure = await this.alerts.confirm(
      `productPurchase.${kind}.header`,
      question,
      `productPurchase.${kind}.yes`,
    );
    if (!isSure) return;
    if (this.forCheckout()) return this.close({ productId, quantity, amount });

    const { firstName, lastName, userAccountId } = this.currentUser();
    const wish = this.wish(userAccountId, 'purchasedBy', fullName({ firstName, lastName }));
    const invoices = await (takesPayments
      ? this.unpaidOrders.placeOrder(wish, this.productInBasket())
      : this.invoices.createInvoices(wish));
    if (!invoices) return this.lookAgain();

    const [first] = invoices;
    if (!first) return;
    if (!takesPayments) return this.close({ navTo: 'payments' });

    const isPaid = await this.pus.payNow(first, true);
    if (!isPaid && (await this.unpaidOrders.offerToCancelOrders(first))) return this.close();
    await this.close({ navTo: isPaid ? 'payments#history' : 'payments' });
  }

  private async assignNow(): Promise<void> {
    const assignee = this.assignee();
    if (!assignee || !this.isChosen()) return;

    const { firstName, lastName, userAccountId } = assignee;
    const price = this.priceOf(termsOf(this.product(), this.productInBasket()));
    const product = (this.quantity() > 1 ? `${this.quantity()} × ` : '') + this.optionTitle();
    const name = fullName({ firstName, lastName });
    const isSure = await this.alerts.confirm(
      'productPurchase.assign.header',
      this.language.text('productPurchase.assign.ask', { name, product, price }),
      'productPurchase.assign.yes',
    );
    if (!isSure) return;

    const received = this.kind() === 'merchandise' && (await this.askReceived(firstName));
    if (received === undefined) return;

    const seller = this.currentUser();
    const wish = this.wish(userAccountId, 'soldBy', fullName(seller));
    const invoices = await this.invoices.createInvoices(wish);
    if (!invoices) return this.lookAgain();

    for (const { stripeInvoiceId } of received ? invoices : []) {
      await this.invoices.markAsFulfilled(stripeInvoiceId, seller.userAccountId);
    }
    await this.close();
    await this.offerOrders();
  }

  private async lookAgain(): Promise<void> {
    const now = await this.cps.soldNow(this.product());
    if (now) {
      this.product.set(now);
    }
  }

  private wish(userAccountId: number, how: 'purchasedBy' | 'soldBy', name: string): CreateInvoicesRequest {
    const description = this.language.text(`payments.memberships.${how}`, { name });
    const { currentStripeInvoiceProductId: stripeInvoiceProductId } = this.productInBasket();
    const amount = this.isAnyAmount() && { amount: this.amount() };
    const item = { stripeInvoiceProductId, userAccountId, notes: description, ...amount };
    return {
      targetUserAccountId: userAccountId,
      eventFixtureId: -1,
      description,
      paymentDueDate: -1,
      invoiceItems: Array.from({ length: this.quantity() }, () => item),
    };
  }

  /** Asks whether the member has already received the product. Returns undefined if the user cancels. */
  private async askReceived(name: string): Promise<boolean | undefined> {
    const message = this.language.text('productPurchase.received.ask', { name });
    const answer = await this.alerts.ask('productPurchase.received.header', message, {
      cancel: 'Cancel',
      no: 'productPurchase.no',
      yes: 'productPurchase.yes',
    });
    return answer && answer === 'yes';
  }

  private async offerOrders(): Promise<void> {
    const { url } = this.router;
    const list = this.kind() === 'donation' ? 'donation' : 'fixed';
    // The user is already looking at the list in which the new order appears.
    if (url.includes('teamPayments') && url.includes(list)) {
      return this.toasts.presentToast('productPurchase.orders.made');
    }

    const isWanted = await this.alerts.confirm(
      'productPurchase.orders.header',
      'productPurchase.orders.ask',
      'productPurchase.yes',
      'productPurchase.no',
    );
    const pane = this.resolution.isMobileResolution ? '' : 'md/';
    if (isWanted) {
      await this.navigation.navigateForward(`/app/teamPayments/${pane}${list}/-1`);
    }
  }

  private optionTitle(): string {
    const option = this.productInBasket();
    const isBase = option.stripeProductId === this.product().stripeProductId;
    const title = this.product().title.replace(/ Fixed$/, '');
    const isNamed = !isBase || (this.hasOptions() && !!option.displayName);
    return isNamed ? `${title} (${optionName(option)})` : this.title();
  }

  /** The price as a text, including any later instalments. */
  private priceOf(terms: Instalments): string {
    const { currency } = this.product();
    return this.money.format(terms.cost, currency) + this.plans.describeInstalments(terms, currency, true);
  }
}
