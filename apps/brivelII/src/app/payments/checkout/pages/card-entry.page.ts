import { Component, computed, input, linkedSignal, signal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { InvalidDirective } from '@app/shared/directives/invalid.directive';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { CardBillingDetails, CardDetails } from '@common/card-provider';
import { TranslatePipe } from '@ngx-translate/core';
import type { PaymentToConfirm } from '../checkout.screens';
import {
  findInvalidCardFields,
  formatCardNumber,
  formatTypedExpiry,
  parseExpiry,
} from '../data/card-details';

/** Asks for the details of a card. They are sent to the payment provider, and never stored in the app. */
@Component({
  selector: 'app-card-entry',
  imports: [ionic, ModalHeadComponent, InvalidDirective, TranslatePipe],
  templateUrl: './card-entry.page.html',
  styleUrl: './card-entry.page.css',
})
export class CardEntryPage extends ModalScreen<boolean> {
  readonly billing = input.required<CardBillingDetails>();
  readonly payment = input<PaymentToConfirm>();
  readonly save =
    input.required<(card: CardDetails, billing: CardBillingDetails) => Promise<string | undefined>>();

  protected readonly number = signal('');
  protected readonly expiry = signal('');
  protected readonly cvc = signal('');
  protected readonly name = linkedSignal(() => this.billing().userName);

  private readonly card = computed<CardDetails>(() => ({
    number: this.number().replace(/ /g, ''),
    ...parseExpiry(this.expiry()),
    cvc: this.cvc().trim(),
  }));
  /** Whether the user has tried to save. Mistakes are only shown after that. */
  protected readonly hasTriedToSave = signal(false);
  protected readonly invalidFields = computed(() =>
    this.hasTriedToSave() ? findInvalidCardFields(this.card()) : [],
  );
  /** The provider's reason for refusing the card. It disappears when the user changes the details. */
  protected readonly refusal = linkedSignal({ source: this.card, computation: () => '' });

  protected readonly saveCard = new Task(async () => {
    this.hasTriedToSave.set(true);
    if (this.invalidFields().length) return;

    try {
      const save = this.save();
      const billing = { ...this.billing(), userName: this.name().trim() };
      const refusal = await save(this.card(), billing);
      if (refusal) {
        this.refusal.set(refusal);
      } else {
        await this.close(true);
      }
    } catch (error) {
      console.warn('The card entry ended without an answer', error);
      await this.close(false);
    }
  });

  /**
   * Formats the number or the date while it is typed. Ionic's input only shows the result if its value is set directly.
   */
  protected formatTypedText(field: 'number' | 'expiry', event: Event): void {
    const inputElement = event.target as HTMLIonInputElement;
    const text = String(inputElement.value ?? '');
    const formattedText =
      field === 'number' ? formatCardNumber(text) : formatTypedExpiry(text, this.expiry());
    this[field].set(formattedText);
    if (formattedText !== text) {
      inputElement.value = formattedText;
    }
  }
}
