/*
 * Keeps the shared editing state of one product and builds the Angular forms that its editor pages
 * show. An editing session starts with reset and rememberOriginal, after which the pages put their
 * changes in editedProduct. The unsaved-changes check compares that signal with a text snapshot
 * and also asks the open page. The two payment forms share one builder and differ in how they
 * adjust the product first. The form builders only read the product, so typed values reach the
 * shared state only when a caller writes them there.
 */
import { inject, Service, signal } from '@angular/core';
import {
  type AbstractControl,
  FormControl,
  FormGroup,
  type ValidationErrors,
  Validators,
} from '@angular/forms';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { MAX_INSTALMENTS, planTotal } from '@common/invoices';
import type { ClubMedia } from '@common/wire/media';
import type { Product } from '@common/wire/payments/products';
import { BehaviorSubject } from 'rxjs';
import { copyPaymentTermsToConcessions } from './new-product';
import { formatAmount, isValidAmount, parseTypedNumber } from './plan-prices';
import { sortPictures } from './product-picture';

export const MAX_DESCRIPTION_LENGTH = 300;
/**
 * Validators.minLength accepts an empty text, so the title control also needs Validators.required.
 */
const MIN_TITLE_LENGTH = 5;

/**
 * Also fits the instalments form, because both methods return what paymentForm builds.
 */
export type PaymentForm = ReturnType<ProductFormService['configureOneoffPaymentForm']>;
export type DetailsForm = ReturnType<ProductFormService['configureMembershipForm']>;

/** Holds the product while the pages of its editor change it. Only the editor saves it. */
@Service()
export class ProductFormService {
  private readonly alerts = inject(AlertsService);
  private readonly dates = inject(DateTimeService);

  readonly fullProduct = new BehaviorSubject<Product | undefined>(undefined);
  /** The ids of stored pictures that were removed. They are deleted when the product is saved. */
  readonly deleteProductIds = new BehaviorSubject<number[] | undefined>(undefined);
  /** The page that is open on top of the editor's overview, if there is one. */
  openStep?: { back: () => Promise<void>; hasChanges: () => boolean };

  /** The product with the changes that aren't saved yet. */
  readonly editedProduct = signal<Product | undefined>(undefined);
  /**
   * Survives reset without harm: while editedProduct is undefined, nothing counts as changed. A
   * new product needs rememberOriginal before its changes can be recognised.
   */
  private originalSnapshot = '';

  /** Discards all changes, and starts with the given product, if there is one. */
  reset(product?: Product): void {
    this.fullProduct.next(product);
    this.deleteProductIds.next(undefined);
    this.editedProduct.set(undefined);
    // A page of the previous editor may still exist in the background.
    this.openStep = undefined;
  }

  /** Remembers the product as it is now, to recognise unsaved changes. */
  rememberOriginal(product: Product): void {
    this.originalSnapshot = toComparableText(product);
  }

  /**
   * Without an argument it checks the shared edited product. An undefined product counts as
   * unchanged, so leaving an editor where nothing was edited needs no confirmation.
   */
  differsFromOriginal(product = this.editedProduct()): boolean {
    return !!product && toComparableText(product) !== this.originalSnapshot;
  }

  /** Whether there are unsaved changes, on the overview or on the page on top of it. */
  hasChanges(): boolean {
    // The page on top may hold typed values that haven't reached editedProduct, so it is asked
    // separately.
    return this.differsFromOriginal() || !!this.openStep?.hasChanges();
  }

  /** Asks for confirmation if there are unsaved changes. Returns whether they can be discarded. */
  async confirmDiscard(): Promise<boolean> {
    if (!this.hasChanges()) return true;
    return this.alerts.confirm(
      'productEditor.unsaved',
      'productEditor.unsavedMessage',
      'productEditor.discard',
    );
  }

  /**
   * Clears the instalment prices first, so that a price left over from an earlier plan can't
   * switch on the cash prices in paymentForm. Only cost and costCash decide that here.
   */
  configureOneoffPaymentForm(product: Product) {
    return this.paymentForm({ ...product, instalmentCount: 1, instalmentCost: 0, instalmentCostCash: 0 });
  }

  configureInstallmentsPaymentForm(product: Product) {
    const { instalmentCount, instalmentPeriod } = product;
    // Raises stored values that don't suit a plan: a count of 0 or 1 becomes 2, and a period of 0
    // or -1 becomes 1. A product that was paid at once therefore opens as a plan of two payments.
    const form = this.paymentForm({
      ...product,
      instalmentCount: Math.max(instalmentCount, 2),
      instalmentPeriod: instalmentPeriod > 0 ? instalmentPeriod : 1,
    });
    // These limits apply only to plans, so they are added here and not in paymentForm, where a
    // count of 1 must stay valid. Angular runs added validators at the next update of the control,
    // not at once.
    form.controls.instalmentCount.addValidators([atLeast(2), atMost(MAX_INSTALMENTS)]);
    form.controls.instalmentPeriod.addValidators(atLeast(1));
    return form;
  }

  configureMembershipForm(product: Product) {
    const { availableFromTimestamp, availableUntilTimestamp, displayOptions } = product;
    // A timestamp of -1 means no limit. One date is enough to switch the period on, so a product
    // can have just a first or just a last day.
    const isLimitedPeriod = availableFromTimestamp > -1 || availableUntilTimestamp > -1;
    const minimumAge = displayOptions?.minimumAge ?? -1;
    // A missing age, -1 and 0 all leave the toggle off and the text empty.
    const hasMinimumAge = minimumAge > 0;
    // Date inputs need this format, and validateSalePeriod relies on it to compare the days as
    // texts.
    const toDateInput = (time: number) => (time > -1 ? this.dates.toFormat(time, 'yyyy-MM-dd') : '');
    return new FormGroup(
      {
        title: createTextControl(product.title, [
          Validators.required,
          Validators.minLength(MIN_TITLE_LENGTH),
        ]),
        displayName: createTextControl(product.displayName),
        description: createTextControl(product.description, [Validators.maxLength(MAX_DESCRIPTION_LENGTH)]),
        accountsReference: createTextControl(product.accountsReference),
        accountCode: createTextControl(product.accountCode),
        treasurerProduct: createToggleControl(product.treasurerProduct),
        isLimitedPeriod: createToggleControl(isLimitedPeriod),
        availableFromTimestamp: createTextControl(toDateInput(availableFromTimestamp)),
        availableUntilTimestamp: createTextControl(toDateInput(availableUntilTimestamp)),
        minAgeToggled: createToggleControl(hasMinimumAge),
        minAge: createTextControl(hasMinimumAge ? String(minimumAge) : ''),
        clubMedias: new FormControl<ClubMedia[]>(sortPictures(product.clubMedias), { nonNullable: true }),
      },
      { validators: [validateSalePeriod, validateMinimumAge] },
    );
  }

  private paymentForm(product: Product) {
    // The defaults replace only undefined. A stored cash price of 0 stays 0 and counts as a
    // separate price.
    const { cost, costCash = cost, instalmentCost, instalmentCostCash = instalmentCost } = product;
    // Different cash prices switch cardCharges on even if the product has it off. With a cost of
    // 12 and a costCash of 10, the toggle starts on.
    const hasCashPrices = costCash !== cost || instalmentCostCash !== instalmentCost;
    const hasVat = product.vat > 0;
    const createPriceControl = (amount: number) => createAmountControl(amount, product.currency);
    // An account id of 0 stands for no account, because the control can't hold undefined.
    const createAccountControl = (accountId: number | undefined) =>
      new FormControl(accountId ?? 0, { nonNullable: true });
    return new FormGroup(
      {
        cost: createPriceControl(cost),
        costCash: createPriceControl(costCash),
        cardCharges: createToggleControl(product.cardCharges || hasCashPrices),
        isVatApplicable: createToggleControl(hasVat),
        vat: createTextControl(hasVat ? toPercentText(product.vat) : ''),
        instalmentCount: createTextControl(String(product.instalmentCount)),
        instalmentPeriod: createTextControl(String(product.instalmentPeriod)),
        instalmentPeriodType: new FormControl(product.instalmentPeriodType, { nonNullable: true }),
        instalmentCost: createPriceControl(instalmentCost),
        instalmentCostCash: createPriceControl(instalmentCostCash),
        totalCost: createPriceControl(planTotal(product)),
        stripeConnectedAccountId: createAccountControl(product.stripeConnectedAccountId),
        goCardlessAccountId: createAccountControl(product.goCardlessAccountId),
        canDefer: createToggleControl(product.canDefer),
        autoPay: createToggleControl(product.autoPay),
      },
      { validators: validateVatRate },
    );
  }
}

/** The product as a text to compare, without the values that the editor fills in by itself. */
function toComparableText(product: Product): string {
  // The snapshot and the edited product both pass through this copying, so payment terms that the
  // editor copies to concessions don't look like a change by the user.
  const comparableProduct = copyPaymentTermsToConcessions(product);
  return JSON.stringify(removeEmptyFields(comparableProduct));
}

/** Removes empty fields, because an empty text means the same as none. */
function removeEmptyFields(value: unknown): unknown {
  // Entries of a list are cleaned but never dropped, so their number and order still count as part
  // of the product.
  if (Array.isArray(value)) return value.map(removeEmptyFields);
  if (typeof value !== 'object' || !value) return value;

  // Nested values are cleaned before the filter runs, so an object with only empty fields
  // disappears too. For example, a title of "Ball" with displayOptions { minimumAge: -1 } becomes
  // [["title","Ball"]].
  const fields = Object.entries(value).map(([name, field]) => [name, removeEmptyFields(field)] as const);
  // The result is a sorted list of pairs, not an object. Copying a product can change the order of
  // its fields, and JSON.stringify would otherwise give a different text for equal products.
  return fields
    .filter(([, field]) => !isEmptyField(field))
    .sort(([name], [otherName]) => name.localeCompare(otherName));
}

function isEmptyField(field: unknown): boolean {
  // False, 0, null, an empty text and -1 count as the same. Switching a toggle from undefined to
  // false is no change, and neither is replacing a missing price with 0.
  return Array.isArray(field) ? !field.length : !field || field === -1;
}

const createTextControl = (
  value: string | null | undefined,
  validators: (typeof Validators.required)[] = [],
) => new FormControl(value ?? '', { nonNullable: true, validators });

const createToggleControl = (isOn: boolean | undefined) => new FormControl(!!isOn, { nonNullable: true });

const createAmountControl = (amount: number, currency: string) =>
  new FormControl(formatAmount(amount, currency), {
    nonNullable: true,
    validators: (control: AbstractControl<string>) =>
      isValidAmount(control.value) ? null : { amount: true },
  });

/** A VAT rate of 0.175 is shown as "17.5". */
const toPercentText = (rate: number): string => String(Number((rate * 100).toFixed(2)));

/**
 * Written so that NaN fails: text that can't be read as a number isn't at least the minimum.
 */
const atLeast =
  (minimum: number) =>
  ({ value }: AbstractControl<string>): ValidationErrors | null =>
    parseTypedNumber(value) >= minimum ? null : { least: true };

/**
 * NaN passes here because the comparison is false. Together with atLeast, unreadable text gets one
 * error and not two.
 */
const atMost =
  (maximum: number) =>
  ({ value }: AbstractControl<string>): ValidationErrors | null =>
    parseTypedNumber(value) > maximum ? { most: true } : null;

type FormControlValues = AbstractControl<Record<string, unknown>>;

/** Requires a valid VAT rate if VAT applies. */
function validateVatRate({ value }: FormControlValues): ValidationErrors | null {
  // The rule needs two controls, so it belongs to the group, and the error appears on the form and
  // not on the vat control.
  const { isVatApplicable, vat } = value;
  if (!isVatApplicable) return null;

  const rate = parseTypedNumber(vat as string);
  // The typed rate is a percentage, unlike the fraction in the product. Both ends are excluded,
  // and NaN fails both comparisons.
  const isValidRate = rate > 0 && rate < 100;
  return isValidRate ? null : { vat: true };
}

function validateSalePeriod({ value }: FormControlValues): ValidationErrors | null {
  const { isLimitedPeriod, availableFromTimestamp: firstDay, availableUntilTimestamp: lastDay } = value;
  // An open start or end is allowed, so there is nothing to compare unless both days are filled
  // in. The same day for both is valid.
  if (!isLimitedPeriod || !firstDay || !lastDay) return null;

  // Dates such as "2027-01-31" can be compared as texts.
  const isWrongOrder = String(lastDay) < String(firstDay);
  return isWrongOrder ? { period: true } : null;
}

function validateMinimumAge({ value }: FormControlValues): ValidationErrors | null {
  const { minAgeToggled, minAge } = value;
  if (!minAgeToggled) return null;

  const age = parseTypedNumber(minAge as string);
  // Accepts whole years from 1 to 119. An empty age is an error only while the toggle is on.
  const isValidAge = Number.isInteger(age) && age > 0 && age < 120;
  return isValidAge ? null : { age: true };
}
