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
import { type FormControl, ReactiveFormsModule } from '@angular/forms';
import { newStripeSetup } from '@app/payments/accounts/accounts.screens';
import { AutoPayService } from '@app/payments/accounts/data/auto-pay.service';
import { GoCardlessService } from '@app/payments/accounts/data/go-cardless.service';
import { StripeAccountService } from '@app/payments/accounts/data/stripe-account.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { MoneyService } from '@app/platform/data/money.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { AutoPayBadgeComponent } from '@app/shared/components/auto-pay-badge.component';
import { currencySymbol } from '@app/shared/data/texts';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import { SelectTextDirective } from '@app/shared/directives/select-text.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import { MAX_INSTALMENTS, type ReceivingAccounts } from '@common/invoices';
import type { Product, ProductDisplayOptions } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { map, startWith, switchMap } from 'rxjs';
import { adaptPriceToPlan } from '../data/concession-rows';
import {
  balancePrices,
  createDueDates,
  fitDueDates,
  parseAmount,
  parseTypedNumber,
  type PlanPrices,
  reformatAmount,
} from '../data/plan-prices';
import { type PaymentForm, ProductFormService } from '../data/product-form.service';
import { ExplainComponent } from './explain.component';
import { GiftAidComponent } from './gift-aid.component';

type AmountField = 'cost' | 'costCash' | 'instalmentCost' | 'instalmentCostCash' | 'totalCost';

/**
 * The form for a product's price, its instalments and the account that receives the money. At first, it shows the
 * product in `ProductFormService`.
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
  private readonly stripeAccounts = inject(StripeAccountService);
  private readonly dates = inject(DateTimeService);
  private readonly destroyRef = inject(DestroyRef);
  private readonly goCardless = inject(GoCardlessService);
  private readonly forms = inject(ProductFormService);
  private readonly modals = inject(ModalService);
  private readonly money = inject(MoneyService);
  private readonly tutorials = inject(TutorialOpenerService);

  /** The id of the form, so that a button elsewhere on the page can submit it. */
  readonly formId = input('payment');
  /** Offers instalments for all types of products, and not only for memberships. */
  readonly allowPlan = input(false);
  readonly submitted = output();

  protected readonly maxInstalments = MAX_INSTALMENTS;
  protected readonly periodUnits = ['DAYS', 'WEEKS', 'MONTHS', 'YEARS'] as const;
  protected readonly localProduct: Product;
  protected readonly productType: string;
  protected readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly symbol = computed(() => currencySymbol(this.club().currency || 'gbp'));

  /** The last prices in instalments. If somebody returns to instalments, the total is split in the same proportion. */
  private lastPlan: Product;
  /** The number of payments: 1, or more if the product is paid in instalments. */
  protected readonly selectedPayment = signal(1);
  protected readonly paymentDetailForm = signal<PaymentForm>(undefined as never);
  private readonly formState = toObservable(this.paymentDetailForm).pipe(
    switchMap((form) =>
      form.events.pipe(
        startWith(undefined),
        map(() => getFormState(form)),
      ),
    ),
  );
  private readonly latestFormState = toSignal(this.formState);
  readonly isValid = computed(() => this.values().isValid);
  protected readonly values = computed(
    () => this.latestFormState() ?? getFormState(this.paymentDetailForm()),
  );

  /** The due date of each instalment, if the club has set fixed dates. */
  protected readonly fixedInstalmentDates = signal<number[] | undefined>(undefined);
  protected readonly fixedInstalmentDays = computed(() =>
    this.fixedInstalmentDates()?.map((time) => this.dates.toFormat(time, 'yyyy-MM-dd')),
  );
  protected readonly canChoosePlan: boolean;
  protected readonly hasGuidePrice: boolean;

  private readonly autoPayResource = resource({ loader: () => this.autoPay.checkClubAutoPay(this.club()) });
  protected readonly autoPayEnabled = computed(
    () => this.autoPayResource.hasValue() && this.autoPayResource.value(),
  );
  /** The club's accounts for card payments: undefined while they load, and false if that failed. */
  private readonly cardAccountsResource = resource({
    loader: async () => {
      const accounts = await this.stripeAccounts.getClubConnectedAccounts();
      const [firstAccount] = accounts || [];
      this.preselectAccount('stripeConnectedAccountId', firstAccount?.stripeConnectedAccountId);
      return accounts;
    },
  });
  protected readonly stripeConnectedAccounts = computed(() =>
    this.cardAccountsResource.hasValue() ? this.cardAccountsResource.value() : undefined,
  );
  private readonly debitAccountsResource = resource({
    loader: async () => {
      const allAccounts = await this.goCardless.getClubConnectedAccounts();
      if (!allAccounts) return allAccounts;

      const accounts = allAccounts.filter(({ deleted }) => deleted < 1);
      this.preselectAccount('goCardlessAccountId', accounts[0]?.goCardlessAccountId);
      return accounts;
    },
  });
  protected readonly goCardlessConnectedAccounts = computed(() =>
    this.debitAccountsResource.hasValue() ? this.debitAccountsResource.value() : undefined,
  );
  /** The account that the product already uses, even if the club no longer offers it. */
  protected readonly selectedGoCardless = computed(() => {
    const accounts = this.goCardlessConnectedAccounts() || [];
    const selectedId = this.localProduct.goCardlessAccountId;
    return accounts.find(({ goCardlessAccountId }) => goCardlessAccountId === selectedId);
  });
  /** Once a product is saved, its account for card payments can't be changed, except in the developers' app. */
  protected readonly isCardAccountFixed = computed(
    () => this.isSaved && (this.localProduct.stripeConnectedAccountId ?? 0) > 0 && !Environment.devApp,
  );
  protected readonly isDebitAccountFixed = computed(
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
    const accounts = await this.stripeAccounts.getClubConnectedAccounts();
    this.cardAccountsResource.set(accounts);
    const [connectedAccount] = accounts || [];
    const accountControl = this.paymentDetailForm().controls.stripeConnectedAccountId;
    const hasSelectedAccount = !!Number(accountControl.value);
    // The person has just connected an account, so it is selected for this product.
    if (connectedAccount && !hasSelectedAccount) {
      accountControl.setValue(connectedAccount.stripeConnectedAccountId);
    }
  }

  constructor() {
    const product = this.forms.fullProduct.value;
    if (!product) throw new Error('There is no product to edit');

    this.localProduct = { ...product };
    this.lastPlan = this.localProduct;
    this.productType = product.productType?.key ?? '';
    this.isSaved = product.stripeProductId > 0;
    const canHaveInstalments = this.productType === '' || this.productType === 'membership';
    const hasStoredPrice = this.isSaved && !!product.cost;
    this.canChoosePlan = canHaveInstalments && !hasStoredPrice;
    this.hasGuidePrice = this.productType === 'donation' || this.productType === 'fine';
    const fixedDates = product.displayOptions?.fixedInstalmentDates;
    if (fixedDates?.length) {
      this.fixedInstalmentDates.set([...fixedDates]);
    }
    this.configurePaymentForm(product.instalmentCount, product);
  }

  /** Selects the account that has been loaded, unless the product has one or the person has chosen one. */
  private preselectAccount(kind: keyof ReceivingAccounts, accountId: number | undefined): void {
    const control = this.paymentDetailForm().controls[kind];
    const hasProductAccount = this.localProduct[kind] !== undefined;
    const hasSelectedAccount = !control.pristine || !!Number(control.value);
    if (accountId && !hasProductAccount && !hasSelectedAccount) {
      control.setValue(accountId);
    }
  }

  /** Disables the selects of accounts that can't be changed. Selects in a form take this from their control. */
  private readonly lockAccounts = effect(() => {
    const { stripeConnectedAccountId, goCardlessAccountId } = this.paymentDetailForm().controls;
    setDisabled(stripeConnectedAccountId, this.isCardAccountFixed());
    setDisabled(goCardlessAccountId, this.isDebitAccountFixed());
  });

  protected configurePaymentForm(instalmentCount: number, product: Product): void {
    this.selectedPayment.set(instalmentCount);
    const club = this.club();
    const productWithAccounts = {
      ...product,
      // 0 means that the product can't be paid in this way, so it must not be replaced.
      stripeConnectedAccountId: product.stripeConnectedAccountId ?? club.stripeConnectedAccountId,
      goCardlessAccountId: product.goCardlessAccountId ?? club.goCardlessAccountId,
    };
    const hasInstalments = instalmentCount > 1;
    const form = hasInstalments
      ? this.forms.configureInstallmentsPaymentForm(productWithAccounts)
      : this.forms.configureOneoffPaymentForm(productWithAccounts);
    this.syncCashPrices(form);
    this.paymentDetailForm.set(form);
  }

  /**
   * Copies the card price to the cash price until somebody changes the cash price. Otherwise an overlooked cash price
   * could be too low.
   */
  private syncCashPrices({ controls }: PaymentForm): void {
    this.syncCashPrice(controls.cost, controls.costCash);
    this.syncCashPrice(controls.instalmentCost, controls.instalmentCostCash);
  }

  private syncCashPrice(cardPrice: FormControl<string>, cashPrice: FormControl<string>): void {
    const areDifferent = cardPrice.value !== cashPrice.value;
    if (areDifferent) return;

    cardPrice.valueChanges.pipe(takeUntilDestroyed(this.destroyRef)).subscribe((newPrice) => {
      if (cashPrice.pristine) {
        cashPrice.setValue(newPrice);
      }
    });
  }

  /** Switches between one payment and instalments. The total stays the same. */
  protected getSelectedPaymentType(isPlan: boolean): void {
    const wasPlan = this.selectedPayment() > 1;
    if (isPlan === wasPlan) return;

    const enteredValues = this.paymentDetailForm().getRawValue();
    const enteredPrice = this.parsePrice(enteredValues);
    const enteredCount = wasPlan ? this.getInstalmentCount() : 1;
    if (wasPlan) {
      this.lastPlan = { ...this.localProduct, ...enteredPrice, instalmentCount: enteredCount };
      this.fixedInstalmentDates.set(undefined);
    }
    const instalmentCount = isPlan ? Math.max(this.lastPlan.instalmentCount, 2) : 1;
    const plan = { ...this.lastPlan, instalmentCount };
    const price = adaptPriceToPlan(enteredPrice, enteredCount, plan);
    this.configurePaymentForm(instalmentCount, { ...plan, ...price });
    this.restoreOtherValues(enteredValues);
  }

  /** Reads the entered prices. Without separate prices for cash, these are the same as the card prices. */
  private parsePrice(values: ReturnType<PaymentForm['getRawValue']>) {
    const cost = this.parseAmount(values.cost);
    const instalmentCost = this.parseAmount(values.instalmentCost);
    return {
      cost,
      costCash: values.cardCharges ? this.parseAmount(values.costCash) : cost,
      instalmentCost,
      instalmentCostCash: values.cardCharges ? this.parseAmount(values.instalmentCostCash) : instalmentCost,
    };
  }

  /** Copies the values that don't depend on the number of instalments to the new form. */
  private restoreOtherValues(enteredValues: ReturnType<PaymentForm['getRawValue']>): void {
    const form = this.paymentDetailForm();
    form.patchValue({
      cardCharges: enteredValues.cardCharges,
      isVatApplicable: enteredValues.isVatApplicable,
      vat: enteredValues.vat,
      canDefer: enteredValues.canDefer,
      autoPay: enteredValues.autoPay,
      stripeConnectedAccountId: enteredValues.stripeConnectedAccountId,
      goCardlessAccountId: enteredValues.goCardlessAccountId,
    });
    form.markAsDirty();
  }

  protected changeInstalmentType(instalmentType: unknown): void {
    if (instalmentType !== 'fixed') {
      this.fixedInstalmentDates.set(undefined);
      return;
    }
    if (this.fixedInstalmentDates()) return;

    const { instalmentPeriod, instalmentPeriodType } = this.paymentDetailForm().getRawValue();
    const period = Math.round(parseTypedNumber(instalmentPeriod)) || 1;
    const dueDates = createDueDates(this.dates, this.getInstalmentCount(), period, instalmentPeriodType);
    this.fixedInstalmentDates.set(dueDates);
  }

  protected setInstalmentDate(changedIndex: number, day: string | number | null | undefined): void {
    const date = this.dates.fromISO(String(day ?? ''));
    if (!date.isValid) return;

    const noon = date.plus({ hours: 12 }).toMillis();
    this.fixedInstalmentDates.update((dueDates) =>
      dueDates?.map((dueDate, index) => (index === changedIndex ? noon : dueDate)),
    );
  }

  /** Updates the total when an instalment changes, and the first instalment when the total changes. */
  protected updateTotals(changedField: keyof PlanPrices | 'count'): void {
    const form = this.paymentDetailForm();
    const { currency } = this.localProduct;
    form.patchValue(balancePrices(form.getRawValue(), this.getInstalmentCount(), changedField, currency));
    // Fields show their errors only after they were touched.
    if (this.isFirstInstalmentNegative()) {
      form.controls.cost.markAsTouched();
    }
    if (this.hasTooManyInstalments()) {
      form.controls.instalmentCount.markAsTouched();
    }
    const dueDates = this.fixedInstalmentDates();
    const instalmentCount = this.getInstalmentCount();
    if (dueDates && dueDates.length !== instalmentCount) {
      this.fixedInstalmentDates.set(fitDueDates(dueDates, instalmentCount));
    }
  }

  protected correctValues(field: AmountField | 'instalmentCount'): void {
    const control = this.paymentDetailForm().controls[field];
    const correctedValue =
      field === 'instalmentCount'
        ? roundTypedNumber(control.value)
        : reformatAmount(control.value, this.localProduct.currency);
    if (correctedValue === control.value) return;

    control.setValue(correctedValue);
    const hasInstalments = this.selectedPayment() > 1;
    if (hasInstalments) {
      this.updateTotals(field === 'totalCost' ? 'totalCost' : 'cost');
    }
  }

  hasChanges(): boolean {
    const storedDates = this.localProduct.displayOptions?.fixedInstalmentDates ?? [];
    const dueDates = this.fixedInstalmentDates() ?? [];
    const haveDatesChanged = dueDates.join() !== storedDates.join();
    return this.paymentDetailForm().dirty || haveDatesChanged;
  }

  /**
   * What members pay in all, and in each instalment. A treasurer who enters a total of £100 and then ten instalments of
   * £10 has to notice that the total is now £190. Undefined if the instalments aren’t complete.
   */
  protected readonly planPrices = computed(() => {
    const { cost, instalmentCost, totalCost, isValid } = this.values();
    const laterPayments = this.getInstalmentCount() - 1;
    if (!isValid || !this.parseAmount(instalmentCost)) return undefined;

    const format = (amount: string) =>
      this.money.format(this.parseAmount(amount), this.localProduct.currency, true);
    return {
      total: format(totalCost),
      first: format(cost),
      later: format(instalmentCost),
      count: laterPayments,
    };
  });

  /** Whether the later instalments alone cost more than the total, so that the first one would be negative. */
  protected isFirstInstalmentNegative(): boolean {
    return this.selectedPayment() > 1 && parseTypedNumber(this.values().cost) < 0;
  }

  protected hasTooManyInstalments(): boolean {
    return parseTypedNumber(this.values().instalmentCount) > MAX_INSTALMENTS;
  }

  /**
   * Asks for confirmation if the first instalment is the full price and all others are free, because that is probably a
   * mistake.
   */
  async confirmFreeInstalments(): Promise<boolean> {
    const { cost, instalmentCost } = this.values();
    const hasInstalments = this.selectedPayment() > 1;
    const isOnlyFirstPaid = this.parseAmount(cost) > 0 && this.parseAmount(instalmentCost) === 0;
    if (!hasInstalments || !isOnlyFirstPaid) return true;

    return this.alerts.confirm(
      'productEditor.freeRest.header',
      'productEditor.freeRest.message',
      'productEditor.freeRest.yes',
    );
  }

  /** Returns the given product with the values of this form. */
  applyPrices(product: Product): Product {
    const values = this.values();
    const hasInstalments = this.selectedPayment() > 1;
    const hasInstalmentCashPrice = values.cardCharges && hasInstalments;
    const cost = this.parseAmount(values.cost);
    const instalmentCost = hasInstalments ? this.parseAmount(values.instalmentCost) : 0;
    const fixedDates = hasInstalments ? this.fixedInstalmentDates() : undefined;
    return {
      ...product,
      cardCharges: values.cardCharges,
      canDefer: values.canDefer,
      autoPay: values.autoPay,
      instalmentPeriodType: values.instalmentPeriodType,
      cost,
      costCash: values.cardCharges ? this.parseAmount(values.costCash) : cost,
      instalmentCount: hasInstalments ? this.getInstalmentCount() : 1,
      instalmentPeriod: hasInstalments ? Math.round(parseTypedNumber(values.instalmentPeriod)) : -1,
      instalmentCost,
      instalmentCostCash: hasInstalmentCashPrice
        ? this.parseAmount(values.instalmentCostCash)
        : instalmentCost,
      vat: values.isVatApplicable ? parseVatRate(values.vat) : 0,
      stripeConnectedAccountId: this.getAccountToSave(
        'stripeConnectedAccountId',
        product,
        this.stripeConnectedAccounts(),
      ),
      goCardlessAccountId: this.getAccountToSave(
        'goCardlessAccountId',
        product,
        this.goCardlessConnectedAccounts(),
      ),
      displayOptions: setFixedDates(product.displayOptions, fixedDates),
    };
  }

  /**
   * The account to save. It stays undefined, which stands for the club's own account, until somebody chooses another
   * one.
   */
  private getAccountToSave(
    kind: keyof ReceivingAccounts,
    product: Product,
    clubAccounts: readonly object[] | false | undefined,
  ): number | undefined {
    const hasClubNoAccounts = clubAccounts && !clubAccounts.length;
    // If the club has no account left, the product can't keep one either.
    if (hasClubNoAccounts) return 0;

    const selectedId = Number(this.values()[kind]);
    const hadNoOwnAccount = this.isSaved && product[kind] === undefined;
    const keepsClubAccount = hadNoOwnAccount && selectedId === (this.club()[kind] ?? 0);
    return keepsClubAccount ? undefined : selectedId;
  }

  private parseAmount(text: string): number {
    return parseAmount(text, this.localProduct.currency);
  }

  private getInstalmentCount(): number {
    const { instalmentCount } = this.paymentDetailForm().getRawValue();
    const typedCount = Math.round(parseTypedNumber(instalmentCount)) || 0;
    return Math.min(Math.max(typedCount, 2), MAX_INSTALMENTS);
  }
}

const getFormState = (form: PaymentForm) => ({
  ...form.getRawValue(),
  isValid: form.valid,
  isRateWrong: form.hasError('vat'),
  isRateTyped: form.controls.vat.touched || form.controls.vat.dirty,
});

function setDisabled(control: FormControl<number>, isDisabled: boolean): void {
  if (isDisabled) {
    control.disable({ emitEvent: false });
  } else {
    control.enable({ emitEvent: false });
  }
}

/** Rounds a typed number. Any other text stays, so that the person can correct it. */
function roundTypedNumber(text: string): string {
  const number = parseTypedNumber(text);
  return Number.isFinite(number) ? String(Math.round(number)) : text;
}

/** Turns a typed rate such as "17.5" into 0.175. */
const parseVatRate = (percentText: string): number =>
  Number((parseTypedNumber(percentText) / 100).toFixed(4));

function setFixedDates(
  displayOptions: Product['displayOptions'],
  fixedDates: number[] | undefined,
): ProductDisplayOptions {
  const changedOptions = { ...displayOptions };
  if (fixedDates) {
    changedOptions.fixedInstalmentDates = fixedDates;
  } else {
    delete changedOptions.fixedInstalmentDates;
  }
  return changedOptions;
}
