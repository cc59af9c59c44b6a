import { computed, inject, Service, signal } from '@angular/core';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import { ProductType } from '@common/product-type';
import { numberPicker } from '../events.screens';
import { EventFormService } from './event-form.service';
import { EventProductsService } from './event-products.service';

/** The number of places that is suggested when the person limits them. */
const DEFAULT_SPACES = 20;

/** The part of the form that says how many people can come to the event, and what they pay. */
@Service({ autoProvided: false })
export class EventPlacesService {
  private readonly form = inject(EventFormService);
  private readonly clubProducts = inject(ClubProductsService);
  private readonly eventProducts = inject(EventProductsService);
  private readonly onDevice = inject(PlatformService).isNative;
  private readonly modals = inject(ModalService);

  /** The toggles that the person has switched. They stay on even before the person has entered a price or a number. */
  private readonly toggleChoices = signal<{ payment?: boolean; spaces?: boolean }>({});
  readonly requiresPayment = computed(() => {
    const { spacesAvailable = 0, stripeProductIds } = this.form.event() ?? {};
    return this.toggleChoices().payment ?? (spacesAvailable > 0 || !!stripeProductIds?.length);
  });
  /** Whether the event needs a payment that the club can't receive yet. Nobody could book a place then. */
  readonly isNotBookableYet = computed(
    () => !this.form.isMatch() && this.requiresPayment() && !this.clubProducts.isAcceptingPayments(),
  );
  readonly limitedSpaces = computed(
    () => this.toggleChoices().spaces ?? (this.form.event()?.responseOptions?.spaces ?? 0) > 0,
  );
  readonly productsSentence = computed(() => {
    const event = this.form.event();
    return event?.stripeProductIds?.length ? this.eventProducts.calcProductSentence(event) : '';
  });

  async selectProduct(): Promise<void> {
    const event = this.form.event();
    if (!event) return;

    const productType = this.form.isMatch() ? ProductType.MatchFee : ProductType.Ticket;
    const choice = await this.eventProducts.openChooseProduct(productType, event);
    if (choice) {
      this.setProducts(choice.stripeProductIds);
    }
  }

  /** Sets what the event sells. If it sells nothing any more, nobody has to pay in advance. */
  setProducts(stripeProductIds: number[]): void {
    if (this.form.isMatch()) {
      this.form.changeEvent({ stripeProductIds });
    } else {
      this.form.changeEvent({ stripeProductIds, requiresPrepayment: stripeProductIds.length > 0 });
    }
  }

  setRequiresPayment(isOn: boolean): void {
    if (isOn === this.requiresPayment()) return;

    // Keep the number of places, whether they cost something or not.
    const { spacesAvailable = 0, responseOptions } = this.form.event() ?? {};
    const spaces = spacesAvailable || responseOptions?.spaces || 0;
    const paidSpaces = isOn ? spaces : 0;
    const freeSpaces = isOn ? 0 : spaces;
    this.toggleChoices.set({ payment: isOn, spaces: freeSpaces > 0 });
    this.form.changeEvent({ spacesAvailable: paidSpaces, responseOptions: { spaces: freeSpaces } });
  }

  setLimitedSpaces(isOn: boolean): void {
    if (isOn === this.limitedSpaces()) return;
    this.toggleChoices.update((choices) => ({ ...choices, spaces: isOn }));
    this.form.changeEvent({ responseOptions: { spaces: isOn ? DEFAULT_SPACES : 0 } });
  }

  /** In the app on a phone, an existing number is changed with a wheel. A new number is typed. */
  async showPickerOnMobile(
    tap: Event,
    currentNumber: number | undefined,
    field: 'spacesAvailable' | 'limitedSpaces',
  ): Promise<void> {
    if (!this.onDevice || !currentNumber) return;

    tap.preventDefault();
    tap.stopPropagation();
    const chosenNumber = await this.modals.open(numberPicker, { value: currentNumber }, bottomSheet);
    if (chosenNumber === undefined || chosenNumber === currentNumber) return;

    if (field === 'spacesAvailable') {
      this.form.changeEvent({ spacesAvailable: chosenNumber });
    } else {
      this.form.changeEvent({ responseOptions: { spaces: chosenNumber } });
    }
  }

  parseCount(text: string | number | null | undefined): number {
    const wholeNumber = Math.trunc(Number(text) || 0);
    return Math.max(0, wholeNumber);
  }
}
