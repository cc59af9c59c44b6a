import { inject, Injectable, signal } from '@angular/core';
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
import { inLine } from './new-product';
import { inForm, isAmount, typedNumber } from './plan-prices';
import { inOrder } from './product-picture';

export const LONGEST_DESCRIPTION = 300;
const SHORTEST_TITLE = 5;

export type PaymentForm = ReturnType<ProductFormService['configureOneoffPaymentForm']>;
export type DetailsForm = ReturnType<ProductFormService['configureMembershipForm']>;

/** Holds the product while the pages of its editor change it. Only the editor saves it. */
@Injectable({ providedIn: 'root' })
export class ProductFormService {
  private readonly alerts = inject(AlertsService);
  private readonly dates = inject(DateTimeService);

  readonly fullProduct = new BehaviorSubject<Product | undefined>(undefined);
  /** The ids of stored pictures that were removed. They are deleted when the product is saved. */
  readonly deleteProductIds = new BehaviorSubject<number[] | undefined>(undefined);
  /** The page that is open on top of the editor's overview, if there is one. */
  openStep?: { back: () => Promise<void>; hasChanges: () => boolean };

  /** The product with the changes that aren't saved yet. */
  readonly current = signal<Product | undefined>(undefined);
  private before = '';

  /** Begins with another product, or with none. */
  reset(product?: Product): void {
    this.fullProduct.next(product);
    this.deleteProductIds.next(undefined);
    this.current.set(undefined);
    // A page of the previous editor may still exist in the background.
    this.openStep = undefined;
  }

  /** Remembers the product as it is now, to recognise unsaved changes. */
  begin(product: Product): void {
    this.before = essence(product);
  }

  isChanged(product = this.current()): boolean {
    return !!product && essence(product) !== this.before;
  }

  /** Whether there are unsaved changes, on the overview or on the page on top of it. */
  hasChanges(): boolean {
    return this.isChanged() || !!this.openStep?.hasChanges();
  }

  /** Asks for confirmation if there are unsaved changes. Returns whether they can be discarded. */
  async mayDiscard(): Promise<boolean> {
    if (!this.hasChanges()) return true;
    return this.alerts.confirm(
      'productEditor.unsaved',
      'productEditor.unsavedMessage',
      'productEditor.discard',
    );
  }

  configureOneoffPaymentForm(product: Product) {
    return this.paymentForm({ ...product, instalmentCount: 1, instalmentCost: 0, instalmentCostCash: 0 });
  }

  configureInstallmentsPaymentForm(product: Product) {
    const { instalmentCount, instalmentPeriod } = product;
    const form = this.paymentForm({
      ...product,
      instalmentCount: Math.max(instalmentCount, 2),
      instalmentPeriod: instalmentPeriod > 0 ? instalmentPeriod : 1,
    });
    form.controls.instalmentCount.addValidators([atLeast(2), atMost(MAX_INSTALMENTS)]);
    form.controls.instalmentPeriod.addValidators(atLeast(1));
    return form;
  }

  configureMembershipForm(product: Product) {
    const { availableFromTimestamp: from, availableUntilTimestamp: until, displayOptions } = product;
    const day = (time: number) => (time > -1 ? this.dates.toFormat(time, 'yyyy-MM-dd') : '');
    const minimumAge = displayOptions?.minimumAge ?? -1;
    return new FormGroup(
      {
        title: text(product.title, [Validators.required, Validators.minLength(SHORTEST_TITLE)]),
        displayName: text(product.displayName),
        description: text(product.description, [Validators.maxLength(LONGEST_DESCRIPTION)]),
        accountsReference: text(product.accountsReference),
        accountCode: text(product.accountCode),
        treasurerProduct: toggle(product.treasurerProduct),
        isLimitedPeriod: toggle(from > -1 || until > -1),
        availableFromTimestamp: text(day(from)),
        availableUntilTimestamp: text(day(until)),
        minAgeToggled: toggle(minimumAge > 0),
        minAge: text(minimumAge > 0 ? String(minimumAge) : ''),
        clubMedias: new FormControl<ClubMedia[]>(inOrder(product.clubMedias), { nonNullable: true }),
      },
      { validators: [periodInOrder, ageGiven] },
    );
  }

  private paymentForm(product: Product) {
    const { cost, costCash = cost, instalmentCost, instalmentCostCash = instalmentCost, vat } = product;
    const amount = amountIn(product.currency);
    const isCashDifferent = costCash !== cost || instalmentCostCash !== instalmentCost;
    return new FormGroup(
      {
        cost: amount(cost),
        costCash: amount(costCash),
        cardCharges: toggle(product.cardCharges || isCashDifferent),
        isVatApplicable: toggle(vat > 0),
        vat: text(vat > 0 ? String(Number((vat * 100).toFixed(2))) : ''),
        instalmentCount: text(String(product.instalmentCount)),
        instalmentPeriod: text(String(product.instalmentPeriod)),
        instalmentPeriodType: new FormControl(product.instalmentPeriodType, { nonNullable: true }),
        instalmentCost: amount(instalmentCost),
        instalmentCostCash: amount(instalmentCostCash),
        totalCost: amount(planTotal(product)),
        stripeConnectedAccountId: new FormControl(product.stripeConnectedAccountId ?? 0, {
          nonNullable: true,
        }),
        goCardlessAccountId: new FormControl(product.goCardlessAccountId ?? 0, { nonNullable: true }),
        canDefer: toggle(product.canDefer),
        autoPay: toggle(product.autoPay),
      },
      { validators: rateGiven },
    );
  }
}

/** The product as a text to compare, without the values that the editor fills in by itself. */
const essence = (product: Product): string => JSON.stringify(bare(inLine(product)));

/** Removes empty fields, because an empty text means the same as none. */
function bare(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(bare);
  if (typeof value !== 'object' || !value) return value;
  return Object.entries(value)
    .map(([name, field]) => [name, bare(field)] as const)
    .filter(([, field]) => (Array.isArray(field) ? field.length : field && field !== -1))
    .sort(([one], [other]) => one.localeCompare(other));
}

const text = (value: string | null | undefined, validators: (typeof Validators.required)[] = []) =>
  new FormControl(value ?? '', { nonNullable: true, validators });

const toggle = (isOn: boolean | undefined) => new FormControl(!!isOn, { nonNullable: true });

const amountIn = (currency: string) => (value: number) =>
  new FormControl(inForm(value, currency), {
    nonNullable: true,
    validators: (control: AbstractControl<string>) => (isAmount(control.value) ? null : { amount: true }),
  });

const atLeast =
  (least: number) =>
  ({ value }: AbstractControl<string>): ValidationErrors | null =>
    typedNumber(value) >= least ? null : { least: true };

const atMost =
  (most: number) =>
  ({ value }: AbstractControl<string>): ValidationErrors | null =>
    typedNumber(value) > most ? { most: true } : null;

type Values = AbstractControl<Record<string, unknown>>;

/** Requires a valid VAT rate if VAT applies. */
function rateGiven({ value: { isVatApplicable, vat } }: Values): ValidationErrors | null {
  const rate = typedNumber(vat as string);
  return !isVatApplicable || (rate > 0 && rate < 100) ? null : { vat: true };
}

function periodInOrder({ value }: Values): ValidationErrors | null {
  const { isLimitedPeriod, availableFromTimestamp: from, availableUntilTimestamp: until } = value;
  return isLimitedPeriod && from && until && String(until) < String(from) ? { period: true } : null;
}

function ageGiven({ value: { minAgeToggled, minAge } }: Values): ValidationErrors | null {
  const age = typedNumber(minAge as string);
  return !minAgeToggled || (Number.isInteger(age) && age > 0 && age < 120) ? null : { age: true };
}
