import { Component, computed, inject, input, linkedSignal, type Signal, signal } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
import { LateAnswerComponent } from '@app/shared/components/late-answer.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { InvalidDirective } from '@app/shared/directives/invalid.directive';
import { SelectTextDirective } from '@app/shared/directives/select-text.directive';
import { FormScreen } from '@app/shared/form-screen';
import { ionic } from '@app/shared/ionic';
import { CurrencySymbolPipe } from '@app/shared/pipes/currency-symbol.pipe';
import { Task } from '@app/shared/task';
import { isCashOnly } from '@common/invoices';
import { mergeChanges } from '@common/merge-changes';
import { isValidPrice } from '@common/money';
import type { Invoice } from '@common/wire/payments/invoices';
import { TranslatePipe } from '@ngx-translate/core';
import { formatAmount, formatWithDecimals, parseTypedNumber } from '../../products/data/plan-prices';
import type { ChangedAmounts, Save } from '../invoices.screens';

const ERROR_DURATION_MS = 2000;
type PriceField = 'cardCost' | 'cashCost';

/** Lets a treasurer change the card price and the cash price of an invoice. */
@Component({
  selector: 'app-edit-invoice',
  imports: [
    ionic,
    CurrencySymbolPipe,
    InvalidDirective,
    LateAnswerComponent,
    ModalHeadComponent,
    SelectTextDirective,
    TranslatePipe,
  ],
  template: `
    <app-modal-head [title]="header() | translate" />
    <ion-content>
      <p>{{ amountDueText()() }}</p>
      @for (field of fields; track field) {
        <ion-input
          appSelectText
          labelPlacement="stacked"
          inputmode="decimal"
          [label]="'teamPayments.' + field | translate: { currency: invoice().currency.toUpperCase() }"
          [value]="typedPrices()[field]"
          [appInvalid]="invalidField() === field"
          [errorText]="'teamPayments.editInvoiceInvalidValue' | translate: { example: exampleAmount() }"
          (ionInput)="setPrice(field, $event.detail.value ?? '')"
        >
          <span slot="start" aria-hidden="true">{{ invoice().currency | currencySymbol }}</span>
        </ion-input>
      }
      <ion-textarea
        labelPlacement="stacked"
        rows="2"
        autoGrow
        [label]="'teamPayments.editReason' | translate"
        [helperText]="'teamPayments.editReasonReader' | translate"
        [value]="reason()"
        (ionInput)="reason.set($event.detail.value ?? '')"
      />
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <app-late-answer [isWaiting]="isSent()" />
        <ion-button expand="block" [disabled]="confirm.running()" (click)="confirm.run()">{{
          'teamPayments.confirm' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class EditInvoiceModalComponent extends FormScreen<ChangedAmounts> {
  private readonly language = inject(LanguageService);
  private readonly money = inject(MoneyService);

  readonly header = input.required<string>();
  readonly amountDueText = input.required<Signal<string>>();
  readonly invoice = input.required<Invoice>();
  /** The invoice with the changes that others have made since the form was opened. */
  readonly currentInvoice = input.required<Signal<Invoice>>();
  readonly save = input.required<Save<ChangedAmounts>>();

  protected readonly fields: PriceField[] = ['cardCost', 'cashCost'];
  private readonly savedPrices = computed(() => {
    const { amount, amountCash = amount, currency } = this.currentInvoice()();
    return { cardCost: formatAmount(amount, currency), cashCost: formatAmount(amountCash, currency) };
  });
  protected readonly exampleAmount = computed(() => formatAmount(12.5, this.invoice().currency));
  /** The prices in the form. If the invoice changes meanwhile, the prices that the user has edited stay. */
  protected readonly typedPrices = linkedSignal<Record<PriceField, string>, Record<PriceField, string>>({
    source: this.savedPrices,
    computation: (savedPrices, previous) =>
      previous ? mergeChanges(previous.source, previous.value, savedPrices) : savedPrices,
  });
  /** The note from when the invoice was created, such as "Sold by Ann Lee". It gives no reason for a change. */
  private readonly originalNote = computed(() => {
    const { notes = '', description } = this.invoice();
    return notes === description ? notes : '';
  });
  private readonly savedReason = computed(() => (this.originalNote() ? '' : (this.invoice().notes ?? '')));
  protected readonly reason = linkedSignal(() => this.savedReason());
  /** Whether the changes were sent and the server hasn't answered yet. */
  protected readonly isSent = signal(false);
  protected readonly invalidField = signal<PriceField | undefined>(undefined);
  private readonly validPrices = computed(() => {
    const { cardCost, cashCost } = this.typedPrices();
    const { currency } = this.invoice();
    return {
      cardCost: formatTypedAmount(cardCost, currency),
      cashCost: formatTypedAmount(cashCost, currency),
    };
  });

  /**
   * Whether the cash price changes together with the card price. This ends as soon as the user changes the cash price.
   */
  private readonly cashFollowsCard = linkedSignal(() => {
    const { cardCost, cashCost } = this.savedPrices();
    return cardCost === cashCost;
  });

  protected setPrice(field: PriceField, value: string | number): void {
    const price = String(value);
    if (field === 'cashCost') {
      this.cashFollowsCard.set(false);
    }
    if (this.cashFollowsCard()) {
      this.typedPrices.set({ cardCost: price, cashCost: price });
    } else {
      this.typedPrices.update((prices) => ({ ...prices, [field]: price }));
    }
  }

  protected readonly confirm = new Task(async () => {
    const { cardCost, cashCost } = this.validPrices();
    if (cardCost === undefined || cashCost === undefined) {
      this.markAsInvalid(cardCost === undefined ? 'cardCost' : 'cashCost');
      return;
    }
    const confirmedCashCost = await this.confirmCashPrice(cardCost, cashCost);
    if (confirmedCashCost === undefined) return;

    const notes = this.reason().trim() || this.originalNote();
    const changes = { cardCost, cashCost: confirmedCashCost, notes };
    this.isSent.set(true);
    const isSaved = await this.save()(changes).finally(() => this.isSent.set(false));
    if (isSaved) {
      await this.close(changes);
    }
  });

  private markAsInvalid(field: PriceField): void {
    this.invalidField.set(field);
    setTimeout(() => this.invalidField.set(undefined), ERROR_DURATION_MS);
  }

  /** Whether closing the form would lose changes. Once they are being sent, they are safe. */
  protected readonly hasChanges = () => {
    const hasNewPrice = this.fields.some((field) => this.typedPrices()[field] !== this.savedPrices()[field]);
    const hasNewReason = this.reason() !== this.savedReason();
    return !this.isSent() && (hasNewPrice || hasNewReason);
  };

  /**
   * Asks whether the invoice is really free if only the card price is 0. Treasurers who want to cancel a payment often
   * forget the cash price, which the member would still have to pay. Returns the cash price to save, or undefined if
   * the user cancels.
   */
  private async confirmCashPrice(cardCost: string, cashCost: string): Promise<string | undefined> {
    const isOnlyFreeByCard = isCashOnly({ amount: Number(cardCost), amountCash: Number(cashCost) });
    if (!isOnlyFreeByCard) return cashCost;

    const amount = this.money.format(Number(cashCost), this.invoice().currency);
    const answer = await this.alerts.ask('teamPayments.free.header', 'teamPayments.free.message', {
      nothing: 'teamPayments.free.nothing',
      cash: this.language.text('teamPayments.free.cash', { amount }),
    });
    if (!answer) return undefined;
    return answer === 'cash' ? cashCost : '0.00';
  }
}

/**
 * Formats the text of a price field with two decimals, such as "12.50". Returns "0.00" for an empty field, and
 * undefined if the text isn't a valid amount.
 */
function formatTypedAmount(text: string, currency: string): string | undefined {
  const amount = parseTypedNumber(text.trim() || '0', currency);
  const roundedAmount = Number(formatWithDecimals(amount, currency));
  const isValid = isValidPrice(amount) && amount === roundedAmount;
  return isValid ? amount.toFixed(2) : undefined;
}
