import {
  Component,
  computed,
  DestroyRef,
  effect,
  inject,
  input,
  linkedSignal,
  output,
  resource,
  signal,
} from '@angular/core';
import { takeUntilDestroyed, toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ReactiveFormsModule } from '@angular/forms';
import { TutorialOpenerService } from '@app/features/data/tutorial-opener.service';
import { newStripeSetup } from '@app/payments/accounts/accounts.screens';
import { AutoPayService } from '@app/payments/accounts/data/auto-pay.service';
import { GoCardlessService } from '@app/payments/accounts/data/go-cardless.service';
import { StripeAccountService } from '@app/payments/accounts/data/stripe-account.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { AutoPayBadgeComponent } from '@app/shared/components/auto-pay-badge.component';
import { currencySymbol } from '@app/shared/data/texts';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import { MAX_INSTALMENTS, type ReceivingAccounts } from '@common/invoices';
import type { Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { map, startWith, switchMap } from 'rxjs';
import {
  balanced,
  fitted,
  fixedDates,
  type PlanPrices,
  tidied,
  toAmount,
  typedNumber,
} from '../data/plan-prices';
import { type PaymentForm, ProductFormService } from '../data/product-form.service';
import { ExplainComponent } from './explain.component';
import { GiftAidComponent } from './gift-aid.component';
import { SelectTextDirective } from './select-text.directive';

type Amount = 'cost' | 'costCash' | 'instalmentCost' | 'instalmentCostCash' | 'totalCost';

/**
 * The form for a product's price, its instalments and the account that receives the money. It begins with the product
 * in `ProductFormService`.
 */
@Component({
  selector: 'app-payment-fields',
  imports: [
    ionic,
    AutoPayBadgeComponent,
    ExplainComponent,
    GiftAidComponent,
    ReactiveFormsModule,
    SelectTextDirective,
    TranslatePipe,
  ],
  templateUrl: './payment-fields.component.html',
  styleUrls: ['../pages/product-steps.css', './fields.css'],
})
export class PaymentFieldsComponent {
  private readonly alerts = inject(AlertsService);
  private readonly autoPay = inject(AutoPayService);
  private readonly cards = inject(StripeAccountService);
  private readonly dates = inject(DateTimeService);
  private readonly destroyRef = inject(DestroyRef);
  private readonly debits = inject(GoCardlessService);
  private readonly forms = inject(ProductFormService);
  private readonly modals = inject(ModalService);
  private readonly tutorials = inject(TutorialOpenerService);

  /** The id of the form, so that a button elsewhere on the page can submit it. */
  readonly formId = input('payment');
  /** Offers instalments for all types of products, and not only for memberships. */
  readonly allowPlan = input(false);
  readonly submitted = output();

  protected readonly most = MAX_INSTALMENTS;
  protected readonly units = ['DAYS', 'WEEKS', 'MONTHS', 'YEARS'] as const;
  protected readonly localProduct: Product;
  protected readonly productType: string;
  protected readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly symbol = computed(() => currencySymbol(this.club().currency || 'gbp'));

  /** The number of payments: 1, or more if the product is paid in instalments. */
  protected readonly selectedPayment = signal(1);
  protected readonly paymentDetailForm = signal<PaymentForm>(undefined as never);
  private readonly formState = toObservable(this.paymentDetailForm).pipe(
    switchMap((form) =>
      form.events.pipe(
        startWith(undefined),
        map(() => stateOf(form)),
      ),
    ),
  );
  private readonly changed = toSignal(this.formState);
  readonly isValid = computed(() => this.values().isValid);
  protected readonly values = computed(() => this.changed() ?? stateOf(this.paymentDetailForm()));

  /** The due date of each instalment, if the club has set fixed dates. */
  protected readonly fixedInstalmentDates = signal<number[] | undefined>(undefined);
  protected readonly days = computed(() =>
    this.fixedInstalmentDates()?.map((time) => this.dates.toFormat(time, 'yyyy-MM-dd')),
  );
  protected readonly canChoosePlan: boolean;
  protected readonly isFree: boolean;

  private readonly autoPayKnown = resource({ loader: () => this.autoPay.checkClubAutoPay(this.club()) });
  protected readonly autoPayEnabled = computed(
    () => this.autoPayKnown.hasValue() && this.autoPayKnown.value(),
  );
  /** The club's accounts for card payments: undefined while they load, and false if that failed. */
  private readonly cardAccounts = resource({
    loader: async () => {
      const accounts = await this.cards.getClubConnectedAccounts();
      this.preset('stripeConnectedAccountId', accounts && accounts[0]?.stripeConnectedAccountId);
      return accounts;
    },
  });
  protected readonly stripeConnectedAccounts = computed(() =>
    this.cardAccounts.hasValue() ? this.cardAccounts.value() : undefined,
  );
  private readonly debitAccounts = resource({
    loader: async () => {
      const all = await this.debits.getClubConnectedAccounts();
      const accounts = all && all.filter(({ deleted }) => deleted < 1);
      this.preset('goCardlessAccountId', accounts && accounts[0]?.goCardlessAccountId);
      return accounts;
    },
  });
  protected readonly goCardlessConnectedAccounts = computed(() =>
    this.debitAccounts.hasValue() ? this.debitAccounts.value() : undefined,
  );
  /** The account that the product already uses, even if the club no longer offers it. */
  protected readonly selectedGoCardless = computed(() => {
    const accounts = this.goCardlessConnectedAccounts();
    const id = this.localProduct.goCardlessAccountId;
    return (accounts || []).find(({ goCardlessAccountId }) => goCardlessAccountId === id);
  });
  /** Once a product is saved, its account for card payments can't be changed, except in the developers' app. */
  protected readonly isCardFixed = computed(
    () => this.isSaved && (this.localProduct.stripeConnectedAccountId ?? 0) > 0 && !Environment.devApp,
  );
  protected readonly isDebitFixed = computed(
    () =>
      this.isSaved &&
      (this.localProduct.goCardlessAccountId ?? 0) > 0 &&
      !Environment.devApp &&
      this.selectedGoCardless()?.active !== false,
  );
  protected readonly isInBritain = computed(() => this.club().countryCode?.toLowerCase() === 'gb');
  protected readonly instalmentType = linkedSignal(() =>
    this.fixedInstalmentDates() ? 'fixed' : 'periodic',
  );
  private readonly isSaved: boolean;

  protected async learnAboutFees(): Promise<void> {
    await this.tutorials.openTutorial('collectingPaymentswithPaymentAccounts', 'faq');
  }

  /** Opens the payment accounts in a modal, so that the form keeps what was typed. */
  protected async openAccounts(): Promise<void> {
    await this.modals.open(newStripeSetup, { onBoarding: false, inModal: true });
    const accounts = await this.cards.getClubConnectedAccounts();
    this.cardAccounts.set(accounts);
    const [connected] = accounts || [];
    const { stripeConnectedAccountId: chosen } = this.paymentDetailForm().controls;
    // The person has just connected an account, so it is selected for this product.
    if (connected && !Number(chosen.value)) {
      chosen.setValue(connected.stripeConnectedAccountId);
    }
  }

  constructor() {
    const product = this.forms.fullProduct.value;
    if (!product) throw new Error('There is no product to edit');

    this.localProduct = { ...product };
    this.productType = product.productType?.key ?? '';
    this.isSaved = product.stripeProductId > 0;
    this.canChoosePlan = ['', 'membership'].includes(this.productType) && (!product.cost || !this.isSaved);
    this.isFree = this.productType === 'donation' || this.productType === 'fine';
    const days = product.displayOptions?.fixedInstalmentDates;
    if (days?.length) {
      this.fixedInstalmentDates.set([...days]);
    }
    this.configurePaymentForm(product.instalmentCount, product);
  }

  /** Selects the account that has been loaded, unless the product has one or the person has chosen one. */
  private preset(kind: keyof ReceivingAccounts, account: number | false | undefined): void {
    const control = this.paymentDetailForm().controls[kind];
    const isOpen = this.localProduct[kind] === undefined && control.pristine && !Number(control.value);
    if (account && isOpen) {
      control.setValue(account);
    }
  }

  /** Disables the selects of accounts that can't be changed. Selects in a form take this from their control. */
  private readonly lockAccounts = effect(() => {
    const { stripeConnectedAccountId, goCardlessAccountId } = this.paymentDetailForm().controls;
    const locks = [
      [stripeConnectedAccountId, this.isCardFixed()],
      [goCardlessAccountId, this.isDebitFixed()],
    ] as const;
    for (const [control, isFixed] of locks) {
      if (isFixed) {
        control.disable({ emitEvent: false });
      } else {
        control.enable({ emitEvent: false });
      }
    }
  });

  protected configurePaymentForm(count: number, product: Product): void {
    this.selectedPayment.set(count);
    const { stripeConnectedAccountId, goCardlessAccountId } = this.club();
    const known = {
      ...product,
      // 0 means that the product can't be paid in this way, so it must not be replaced.
      stripeConnectedAccountId: product.stripeConnectedAccountId ?? stripeConnectedAccountId,
      goCardlessAccountId: product.goCardlessAccountId ?? goCardlessAccountId,
    };
    const form =
      count > 1
        ? this.forms.configureInstallmentsPaymentForm(known)
        : this.forms.configureOneoffPaymentForm(known);
    this.sameInCash(form);
    this.paymentDetailForm.set(form);
  }

  /**
   * Copies the card price to the cash price until somebody changes the cash price. Otherwise an overlooked cash price
   * could be too low.
   */
  private sameInCash({ controls }: PaymentForm): void {
    for (const [card, cash] of [
      [controls.cost, controls.costCash],
      [controls.instalmentCost, controls.instalmentCostCash],
    ] as const) {
      if (card.value !== cash.value) continue;
      card.valueChanges
        .pipe(takeUntilDestroyed(this.destroyRef))
        .subscribe((price) => cash.pristine && cash.setValue(price));
    }
  }

  /** Switches between one payment and instalments, and keeps what was entered. */
  protected getSelectedPaymentType(isPlan: boolean): void {
    if (isPlan === this.selectedPayment() > 1) return;

    const before = this.paymentDetailForm();
    const { cost, costCash, cardCharges, isVatApplicable, vat, ...values } = before.getRawValue();
    // Without a separate price for cash, the cash price is the same as the card price.
    const inCash = this.toAmount(cardCharges ? costCash : cost);
    const instalmentCount = isPlan ? Math.max(this.localProduct.instalmentCount, 2) : 1;
    if (!isPlan) {
      this.fixedInstalmentDates.set(undefined);
    }
    this.configurePaymentForm(instalmentCount, {
      ...this.localProduct,
      instalmentCount,
      cost: this.toAmount(cost),
      costCash: inCash,
    });
    const { canDefer, autoPay, stripeConnectedAccountId, goCardlessAccountId } = values;
    const form = this.paymentDetailForm();
    form.patchValue({ cardCharges, isVatApplicable, vat, canDefer, autoPay });
    form.patchValue({ stripeConnectedAccountId, goCardlessAccountId });
    form.markAsDirty();
  }

  protected changeInstalmentType(kind: unknown): void {
    if (kind !== 'fixed') return this.fixedInstalmentDates.set(undefined);
    if (this.fixedInstalmentDates()) return;
    const { instalmentPeriod, instalmentPeriodType } = this.paymentDetailForm().getRawValue();
    const period = Math.round(typedNumber(instalmentPeriod)) || 1;
    this.fixedInstalmentDates.set(fixedDates(this.dates, this.count(), period, instalmentPeriodType));
  }

  protected setFixed(at: number, day: string | number | null | undefined): void {
    const date = this.dates.fromISO(String(day ?? ''));
    if (!date.isValid) return;
    this.fixedInstalmentDates.update((list) =>
      list?.map((time, index) => (index === at ? date.plus({ hours: 12 }).toMillis() : time)),
    );
  }

  /** Updates the total when an instalment changes, and the first instalment when the total changes. */
  protected updateTotals(changed: keyof PlanPrices | 'count'): void {
    const form = this.paymentDetailForm();
    form.patchValue(balanced(form.getRawValue(), this.count(), changed, this.localProduct.currency));
    // Fields show their errors only after they were touched.
    if (this.isBelowZero()) {
      form.controls.cost.markAsTouched();
    }
    if (this.isTooMany()) {
      form.controls.instalmentCount.markAsTouched();
    }
    const days = this.fixedInstalmentDates();
    if (days && days.length !== this.count()) {
      this.fixedInstalmentDates.set(fitted(days, this.count()));
    }
  }

  protected correctValues(field: Amount | 'instalmentCount'): void {
    const control = this.paymentDetailForm().controls[field];
    const count = typedNumber(control.value);
    const right =
      field !== 'instalmentCount'
        ? tidied(control.value, this.localProduct.currency)
        : Number.isFinite(count)
          ? String(Math.round(count))
          : control.value;
    if (right === control.value) return;

    control.setValue(right);
    if (this.selectedPayment() > 1) {
      this.updateTotals(field === 'totalCost' ? 'totalCost' : 'cost');
    }
  }

  hasChanges(): boolean {
    const { fixedInstalmentDates = [] } = this.localProduct.displayOptions ?? {};
    const days = this.fixedInstalmentDates() ?? [];
    return this.paymentDetailForm().dirty || days.join() !== fixedInstalmentDates.join();
  }

  /** Whether the later instalments alone cost more than the total, so that the first one would be negative. */
  protected isBelowZero(): boolean {
    return this.selectedPayment() > 1 && typedNumber(this.values().cost) < 0;
  }

  protected isTooMany(): boolean {
    return typedNumber(this.values().instalmentCount) > MAX_INSTALMENTS;
  }

  /**
   * Asks for confirmation if the first instalment is the full price and all others are free, because that is probably a
   * mistake.
   */
  async agreesToFreeRest(): Promise<boolean> {
    const { cost, instalmentCost } = this.values();
    if (this.selectedPayment() < 2 || !(this.toAmount(cost) > 0) || this.toAmount(instalmentCost) > 0)
      return true;
    return this.alerts.confirm(
      'productEditor.freeRest.header',
      'productEditor.freeRest.message',
      'productEditor.freeRest.yes',
    );
  }

  /** Returns the given product with the values of this form. */
  priced(product: Product): Product {
    const values = this.values();
    const isPlan = this.selectedPayment() > 1;
    const cost = this.toAmount(values.cost);
    const instalmentCost = isPlan ? this.toAmount(values.instalmentCost) : 0;
    const days = isPlan ? this.fixedInstalmentDates() : undefined;
    const displayOptions = { ...product.displayOptions };
    if (days) {
      displayOptions.fixedInstalmentDates = days;
    } else {
      delete displayOptions.fixedInstalmentDates;
    }
    const cards = this.stripeConnectedAccounts();
    const debits = this.goCardlessConnectedAccounts();
    return {
      ...product,
      cardCharges: values.cardCharges,
      canDefer: values.canDefer,
      autoPay: values.autoPay,
      instalmentPeriodType: values.instalmentPeriodType,
      cost,
      costCash: values.cardCharges ? this.toAmount(values.costCash) : cost,
      instalmentCount: isPlan ? this.count() : 1,
      instalmentPeriod: isPlan ? Math.round(typedNumber(values.instalmentPeriod)) : -1,
      instalmentCost,
      instalmentCostCash:
        values.cardCharges && isPlan ? this.toAmount(values.instalmentCostCash) : instalmentCost,
      vat: values.isVatApplicable ? Number((typedNumber(values.vat) / 100).toFixed(4)) : 0,
      // If the club has no account left, the product can't keep one either.
      stripeConnectedAccountId:
        cards && !cards.length ? 0 : this.account('stripeConnectedAccountId', product),
      goCardlessAccountId: debits && !debits.length ? 0 : this.account('goCardlessAccountId', product),
      displayOptions,
    };
  }

  /**
   * The account to save. It stays undefined, which stands for the club's own account, until somebody chooses another
   * one.
   */
  private account(kind: keyof ReceivingAccounts, product: Product) {
    const chosen = Number(this.values()[kind]);
    const isLeft = this.isSaved && product[kind] === undefined && chosen === (this.club()[kind] ?? 0);
    return isLeft ? undefined : chosen;
  }

  private toAmount(text: string): number {
    return toAmount(text, this.localProduct.currency);
  }

  private count(): number {
    const count = Math.round(typedNumber(this.paymentDetailForm().getRawValue().instalmentCount));
    return Math.min(Math.max(count || 0, 2), MAX_INSTALMENTS);
  }
}

const stateOf = (form: PaymentForm) => ({
  ...form.getRawValue(),
  isValid: form.valid,
  isRateWrong: form.hasError('vat'),
  isRateTyped: form.controls.vat.touched || form.controls.vat.dirty,
});
