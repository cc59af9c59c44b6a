import {
  Component,
  computed,
  type ElementRef,
  inject,
  input,
  linkedSignal,
  type OnInit,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { MoneyService } from '@app/platform/data/money.service';
import { currencyDecimals } from '@common/money';
import { TranslatePipe } from '@ngx-translate/core';
import { addKeyToAmount, keysOfPastedText } from '../data/typed-amount';

/**
 * A field for an amount of money. It works like a till: people type all digits including the pence, without a decimal
 * point.
 */
@Component({
  selector: 'app-number-input',
  imports: [TranslatePipe],
  template: `
    <label [class.focused]="isFocused()">
      <output [class.marked]="isAmountSelected()">{{ formattedAmount() }}</output>
      @if (suggestedAmount(); as amount) {
        <small>{{
          'numberInput.meant' | translate: { amount, digits: typedDigits() + missingZeros() }
        }}</small>
      }
      <input
        #field
        type="text"
        inputmode="decimal"
        autocomplete="off"
        [attr.aria-label]="('numberInput.amount' | translate) + ' ' + formattedAmount()"
        (focus)="handleFocus()"
        (blur)="handleBlur()"
        [value]="zeroWidthSpace"
        (input)="handleInput($event)"
      />
    </label>
  `,
  styleUrl: './number-input.component.css',
})
export class NumberInputComponent implements OnInit {
  private readonly money = inject(MoneyService);

  /** The number of decimals in `amount`, such as 2 for pence. */
  readonly precision = input(2);
  /** The initial amount in pence or cents. For example, "1250" is 12.50. */
  readonly amount = input('');
  readonly currency = input.required<string>();
  /** Emits the amount in pence or cents. */
  readonly amountEntered = output<number>();

  private readonly inputElement = viewChild.required<ElementRef<HTMLInputElement>>('field');
  /** The field always contains this invisible character, because phones don't report the delete key in an empty field. */
  protected readonly zeroWidthSpace = '\u200b';
  /** The number of decimals that people type. It is 0 for currencies without pence or cents, such as the yen. */
  private readonly typedDecimalPlaces = computed(() =>
    Math.min(this.precision(), currencyDecimals(this.currency())),
  );
  private readonly unitsPerTypedDigit = computed(() => 10 ** (this.precision() - this.typedDecimalPlaces()));
  protected readonly typedDigits = linkedSignal(() => {
    const amount = this.amount().trim();
    return amount && String(Math.round(Number(amount) / this.unitsPerTypedDigit()));
  });
  private digitsAfterPoint?: number;
  protected readonly isFocused = signal(false);
  /** True when people return to a field with an amount. The next digit then replaces the whole amount. */
  protected readonly isAmountSelected = signal(false);
  protected readonly formattedAmount = computed(() =>
    this.money.format(Number(this.typedDigits()) / 10 ** this.typedDecimalPlaces(), this.currency()),
  );

  protected readonly missingZeros = computed(() => '0'.repeat(this.typedDecimalPlaces()));
  /** The amount that people may mean when they type only "25": £25.00 instead of £0.25. */
  protected readonly suggestedAmount = computed(() => {
    const typedNumber = Number(this.typedDigits());
    const hasOnlyDecimals = this.typedDigits().length <= this.typedDecimalPlaces();
    const needsSuggestion = this.isFocused() && typedNumber > 0 && hasOnlyDecimals;
    return needsSuggestion ? this.money.format(typedNumber, this.currency()) : '';
  });

  ngOnInit(): void {
    if (this.typedDigits()) {
      this.amountEntered.emit(Number(this.typedDigits()) * this.unitsPerTypedDigit());
    }
  }

  protected handleInput(event: Event): void {
    const { data, inputType } = event as InputEvent;
    this.inputElement().nativeElement.value = this.zeroWidthSpace;
    if (inputType === 'deleteContentBackward') {
      this.typeKey('Backspace');
      return;
    }

    const text = data ?? '';
    const keys = text.length === 1 ? [text] : keysOfPastedText(text, this.typedDecimalPlaces());
    for (const key of keys) {
      this.typeKey(key);
    }
  }

  protected handleFocus(): void {
    this.isFocused.set(true);
    this.isAmountSelected.set(Number(this.typedDigits()) > 0);
  }

  protected handleBlur(): void {
    this.isFocused.set(false);
    this.isAmountSelected.set(false);
    this.digitsAfterPoint = undefined;
  }

  private typeKey(key: string): void {
    const previousDigits = this.typedDigits();
    const replacesAmount = this.isAmountSelected() && key !== 'Backspace';
    this.isAmountSelected.set(false);

    const previousAmount = {
      digits: replacesAmount ? '' : previousDigits,
      decimals: this.digitsAfterPoint,
    };
    const { digits, decimals } = addKeyToAmount(previousAmount, key, this.typedDecimalPlaces());
    this.digitsAfterPoint = decimals;
    if (digits === previousDigits) return;

    this.typedDigits.set(digits);
    this.amountEntered.emit(Number(digits) * this.unitsPerTypedDigit());
  }
}
