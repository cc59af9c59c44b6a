/*
 * Collects the payer, product, name, amount and message of one payment in a modal and closes with
 * the result. The inputs seed linked signals, so whatever the user picks or types replaces the
 * default until a signal that the default was computed from changes. Choosing a member leads to
 * the product step, and choosing a product leads to the form. Submitting either hands the entry
 * back to the opener or creates invoices through one of two services. If that fails, the modal
 * stays open with the product reloaded.
 */
import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ToastService } from '@app/platform/data/toast.service';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NumberInputComponent } from '@app/shared/components/number-input.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { StepDirective } from '@app/shared/directives/step.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { PaymentStringPipe } from '@app/shared/pipes/payment-string.pipe';
import { Task } from '@app/shared/task';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../../products/data/club-products.service';
import { getPaymentTerms } from '../../products/data/ordered-options';
import { EarlierGiftsComponent } from '../components/earlier-gifts.component';
import { ClubInvoicesService } from '../data/club-invoices.service';
import { UnpaidOrdersService } from '../data/unpaid-orders.service';
import type { BasketEntry, FreeAmountResult } from '../invoices.screens';

/** The minimum length of the reason for a fine. Members should know why they have to pay. */
const MIN_REASON_LENGTH = 10;

type Step = 'member' | 'product' | 'form';

/** Lets a manager fine a member, or lets a member donate to the club. The form has up to three steps. */
@Component({
  selector: 'app-donation-fine',
  imports: [
    ionic,
    EarlierGiftsComponent,
    ModalHeadComponent,
    MoneyPipe,
    NumberInputComponent,
    PaymentStringPipe,
    StepDirective,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './donation-fine.page.html',
  styleUrl: './donation-fine.page.css',
})
export class DonationFineModalComponent extends ModalScreen<FreeAmountResult> {
  private readonly clubProducts = inject(ClubProductsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly toasts = inject(ToastService);
  private readonly unpaidOrders = inject(UnpaidOrdersService);
  protected readonly user = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });

  readonly forDonations = input<boolean>();
  readonly products = input<Product[]>();
  readonly selectedProduct = input<Product>();
  readonly eventUser = input<Contact>();
  readonly memberList = input<Contact[]>();
  readonly event = input<EventFixture>();
  readonly guests = input<ReadonlySet<number>>(new Set());
  readonly createTempInvoice = input<boolean>();
  readonly tempInvoice = input<BasketEntry>();
  readonly fromNewsfeed = input<boolean>();

  protected readonly kind = computed(() => (this.forDonations() ? 'donation' : 'fine'));
  /**
   * The member step exists whenever a list is passed, even an empty one, because an empty array is
   * truthy. The order matters, since back() and hasBack go by position.
   */
  private readonly steps = computed<Step[]>(() =>
    this.memberList() ? ['member', 'product', 'form'] : ['product', 'form'],
  );
  /**
   * A preselected product skips straight to the form. With a member list as well, the user can
   * still go back from there to the product and then to the member.
   */
  protected readonly step = linkedSignal<Step>(() =>
    this.selectedProduct() ? 'form' : (this.steps()[0] ?? 'product'),
  );
  /**
   * The first entry of steps() has nothing before it. Going back is also ruled out for a basket
   * entry and when the modal was opened from the newsfeed.
   */
  protected readonly hasBack = computed(
    () => this.step() !== this.steps()[0] && !this.createTempInvoice() && !this.fromNewsfeed(),
  );
  protected readonly member = linkedSignal(() => this.eventUser());
  protected readonly product = linkedSignal(() => this.selectedProduct());

  /**
   * An earlier entry takes precedence over the product. Without one, the name depends on the
   * product, so setting another product discards what was typed.
   */
  protected readonly name = linkedSignal(() => this.tempInvoice()?.name ?? this.product()?.title ?? '');
  protected readonly isGuest = computed(() => this.guests().has(this.member()?.userAccountId ?? 0));
  /**
   * Because ?? skips only null and undefined, an earlier entry with the amount 0 keeps it instead
   * of taking the cost of the product.
   */
  protected readonly amount = linkedSignal(() => this.tempInvoice()?.amount ?? this.product()?.cost ?? 0);
  /** The amount and the instalments, because some donations are monthly. */
  protected readonly paymentTerms = computed(() => {
    const product = this.product();
    // The copy carries the amount from the form as its cost, so the terms follow the typing: for a
    // product that costs 10, entering 15 passes on a cost of 15.
    return product ? getPaymentTerms(product, { ...product, cost: this.amount() }) : undefined;
  });
  /**
   * Doesn't depend on the product, so the text survives a change of product.
   */
  protected readonly message = linkedSignal(() => this.tempInvoice()?.message ?? '');
  /**
   * A donation needs a product, a positive amount and a name that isn't blank. A fine also needs a
   * member and a reason, counted without outer spaces: "Late again" has exactly 10 characters and
   * passes, " Late " counts as 4 and doesn't.
   */
  protected readonly isValid = computed(() => {
    const hasProduct = !!this.product() && this.amount() > 0 && !!this.name().trim();
    const hasMemberAndReason = !!this.member() && this.message().trim().length >= MIN_REASON_LENGTH;
    return hasProduct && (!!this.forDonations() || hasMemberAndReason);
  });

  /** Whether to ask for a longer reason. An empty field already shows a hint. */
  protected readonly isReasonShort = computed(() => {
    const { length } = this.message().trim();
    // Lengths from 1 to 9 ask for more text, while 0 and 10 don't.
    return !this.forDonations() && length > 0 && length < MIN_REASON_LENGTH;
  });

  protected readonly submit = new Task(async () => {
    const product = this.product();
    if (!product || !this.isValid()) return;

    const entry = { name: this.name().trim(), amount: this.amount(), message: this.message().trim() };
    // A basket entry ends here: no invoice is created, and the opener receives just the name,
    // amount and message.
    if (this.createTempInvoice()) {
      await this.close(entry);
      return;
    }
    const stripeInvoices = await this.createInvoices(product, entry);
    // Only false means failure. An empty array is truthy and would count as success.
    if (!stripeInvoices) {
      await this.recheckProduct(product);
      return;
    }
    if (!this.forDonations()) {
      void this.toasts.presentToast('freeAmount.fined');
    }
    await this.close({ stripeInvoices });
  });

  /** Orders the donation or charges the fine. Returns false if that isn't possible. */
  private createInvoices(product: Product, entry: BasketEntry): Promise<Invoice[] | false> {
    // Donors pay for themselves, whereas a fine goes to the chosen member. For a fine, isValid has
    // already made sure that there is one, so the fallback to 0 below doesn't apply.
    const payer = this.forDonations() ? this.user() : this.member();
    const userAccountId = payer?.userAccountId ?? 0;
    const item = {
      stripeInvoiceProductId: product.currentStripeInvoiceProductId,
      userAccountId,
      notes: entry.message,
      amount: entry.amount,
    };
    // The request holds a single item. The event id is -1 if the modal was opened without an
    // event, and only fines ask for a notification.
    const request = {
      targetUserAccountId: userAccountId,
      eventFixtureId: this.event()?.eventFixtureId ?? -1,
      description: entry.name,
      paymentDueDate: -1,
      sendNotification: !this.forDonations(),
      invoiceItems: [item],
    };
    return this.forDonations()
      ? this.unpaidOrders.placeOrder(request, product)
      : this.invoices.createInvoices(request);
  }

  /** Loads the product again after an order has failed, because its price may have changed. */
  private async recheckProduct(product: Product): Promise<void> {
    const currentProduct = await this.clubProducts.reloadProduct(product);
    // Without a reloaded product, the form stays as it was.
    if (currentProduct) {
      this.replaceProductButKeepFields(currentProduct);
    }
  }

  private replaceProductButKeepFields(product: Product): void {
    // Both values must be read before the product is set, because afterwards the signals would
    // return the new defaults. If the user typed 15 and the reloaded product costs 12, the amount
    // stays 15.
    const typedName = this.name();
    const typedAmount = this.amount();
    // Setting the product resets the fields, so fill them in again.
    this.product.set(product);
    this.name.set(typedName);
    this.amount.set(typedAmount);
  }

  /** Guests can only be fined at a match. */
  protected isExemptFromFines({ userAccountId }: Contact): boolean {
    // Without an event, isMatch is false, so guests are exempt then too. Anyone outside the guest
    // set can be fined.
    const isGuest = this.guests().has(userAccountId);
    const isMatch = this.event()?.eventType === 'Fixture';
    return isGuest && !isMatch;
  }

  protected selectMember(member: Contact): void {
    this.member.set(member);
    // The amount may have been entered for another member, so it is reset.
    this.amount.set(this.product()?.cost ?? 0);
    // The product step follows even if a product is already set. The name and the message are
    // kept.
    this.step.set('product');
  }

  protected selectProduct(product: Product): void {
    // Resets the name and the amount unless they come from an earlier entry. Picking the same
    // product object again changes nothing, so typed values stay.
    this.product.set(product);
    this.step.set('form');
  }

  protected back(): void {
    const currentIndex = this.steps().indexOf(this.step());
    // On the first step the index is -1, which finds nothing, hence the fallback below. hasBack is
    // false there.
    const previousStep = this.steps()[currentIndex - 1];
    this.step.set(previousStep ?? 'product');
  }
}
