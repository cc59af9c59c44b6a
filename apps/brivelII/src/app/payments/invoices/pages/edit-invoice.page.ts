import { Component, computed, inject, input, linkedSignal, type Signal, signal } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
import { LateAnswerComponent } from '@app/shared/components/late-answer.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { InvalidDirective } from '@app/shared/directives/invalid.directive';
import { FormScreen } from '@app/shared/form-screen';
import { ionic } from '@app/shared/ionic';
import { CurrencySymbolPipe } from '@app/shared/pipes/currency-symbol.pipe';
import { Task } from '@app/shared/task';
import { isCashOnly } from '@common/invoices';
import { mergeChanges } from '@common/merge-changes';
import { isValidPrice } from '@common/money';
import type { Invoice } from '@common/wire/payments/invoices';
import { TranslatePipe } from '@ngx-translate/core';
import { inDecimals, inForm, typedNumber } from '../../products/data/plan-prices';
import type { ChangedAmounts, Save } from '../invoices.screens';

const SHOWN = 2000;
type Field = 'cardCost' | 'cashCost';

/** Changes the amounts of an invoice. */
@Component({
  selector: 'app-edit-invoice',
  imports: [
    ionic,
    CurrencySymbolPipe,
    InvalidDirective,
    LateAnswerComponent,
    ModalHeadComponent,
    TranslatePipe,
  ],
  template: `
    <app-modal-head [title]="header() | translate" />
    <ion-content>
      <p>{{ owes()() }}</p>
      @for (field of fields; track field) {
        <ion-input
          labelPlacement="stacked"
          inputmode="decimal"
          [label]="'teamPayments.' + field | translate: { currency: invoice().currency.toUpperCase() }"
          [value]="typed()[field]"
          [appInvalid]="wrong() === field"
          [errorText]="'teamPayments.editInvoiceInvalidValue' | translate: { example: example() }"
          (ionInput)="type(field, $event.detail.value ?? '')"
        >
          <span slot="start" aria-hidden="true">{{ invoice().currency | currencySymbol }}</span>
        </ion-input>
      }
      <ion-textarea
        labelPlacement="stacked"
        rows="2"
        autoGrow
        [label]="'teamPayments.editReason' | translate"
        [placeholder]="'teamPayments.editReason' | translate"
        [value]="notes()"
        (ionInput)="notes.set($event.detail.value ?? '')"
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
  readonly owes = input.required<Signal<string>>();
  readonly invoice = input.required<Invoice>();
  /** The invoice with changes that somebody else has made while the form was open. */
  readonly latest = input.required<Signal<Invoice>>();
  readonly save = input.required<Save<ChangedAmounts>>();

  protected readonly fields: Field[] = ['cardCost', 'cashCost'];
  private readonly before = computed(() => {
    const { amount, amountCash = amount, currency } = this.latest()();
    return { cardCost: inForm(amount, currency), cashCost: inForm(amountCash, currency) };
  });
  protected readonly example = computed(() => inForm(12.5, this.invoice().currency));
  protected readonly typed = linkedSignal<Record<Field, string>, Record<Field, string>>({
    source: this.before,
    computation: (now, last) => (last ? mergeChanges(last.source, last.value, now) : now),
  });
  protected readonly notes = linkedSignal(() => this.invoice().notes ?? '');
  /** Whether the form was sent and there is no answer yet. */
  protected readonly isSent = signal(false);
  protected readonly wrong = signal<Field | undefined>(undefined);
  private readonly amounts = computed(() => {
    const { cardCost, cashCost } = this.typed();
    const { currency } = this.invoice();
    return { cardCost: complete(cardCost, currency), cashCost: complete(cashCost, currency) };
  });

  /** Whether the cash price follows the card price. It does so until the user changes the cash price. */
  private readonly isOnePrice = linkedSignal(() => {
    const { cardCost, cashCost } = this.before();
    return cardCost === cashCost;
  });

  protected type(field: Field, value: string | number): void {
    if (field === 'cashCost') {
      this.isOnePrice.set(false);
    }
    const cash = this.isOnePrice() && { cashCost: String(value) };
    this.typed.update((typed) => ({ ...typed, [field]: String(value), ...cash }));
  }

  protected readonly confirm = new Task(async () => {
    const { cardCost, cashCost } = this.amounts();
    if (cardCost !== undefined && cashCost !== undefined) {
      const inCash = await this.confirmedCash(cardCost, cashCost);
      if (inCash === undefined) return;
      const changed = { cardCost, cashCost: inCash, notes: this.notes().trim() };
      this.isSent.set(true);
      const isSaved = await this.save()(changed).finally(() => this.isSent.set(false));
      if (isSaved) {
        await this.close(changed);
      }
      return;
    }
    this.wrong.set(cardCost === undefined ? 'cardCost' : 'cashCost');
    setTimeout(() => this.wrong.set(undefined), SHOWN);
  });

  /** Changes that are being sent don't get lost. */
  protected readonly hasChanges = () => {
    const isSame = this.fields.every((field) => this.typed()[field] === this.before()[field]);
    return !this.isSent() && !(isSame && this.notes() === (this.invoice().notes ?? ''));
  };

  /**
   * Asks what to do if only the card price is 0. Treasurers who want to cancel a payment often forget the cash price,
   * which would stay due.
   */
  private async confirmedCash(cardCost: string, cashCost: string): Promise<string | undefined> {
    if (!isCashOnly({ amount: Number(cardCost), amountCash: Number(cashCost) })) return cashCost;
    const amount = this.money.format(Number(cashCost), this.invoice().currency);
    const way = await this.alerts.ask('teamPayments.free.header', 'teamPayments.free.message', {
      nothing: 'teamPayments.free.nothing',
      cash: this.language.text('teamPayments.free.cash', { amount }),
    });
    return way && (way === 'cash' ? cashCost : '0.00');
  }
}

/**
 * Formats an amount with two decimals, such as "12.50". Returns "0.00" for an empty field, and undefined if the text
 * isn't a valid amount.
 */
function complete(text: string, currency: string): string | undefined {
  const amount = typedNumber(text.trim() || '0', currency);
  const isPaidSo = isValidPrice(amount) && Number(inDecimals(amount, currency)) === amount;
  return isPaidSo ? amount.toFixed(2) : undefined;
}
