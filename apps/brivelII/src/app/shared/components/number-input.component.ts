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
import { pastedKeys, typedOnTill } from '../data/till';

/**
 * A field for an amount of money that works like a till: people type all digits, including the pence, without a decimal
 * point.
 */
@Component({
  selector: 'app-number-input',
  imports: [TranslatePipe],
  template: `
    <label [class.focused]="focused()">
      <output [class.marked]="marked()">{{ shown() }}</output>
      @if (meant(); as amount) {
        <small>{{ 'numberInput.meant' | translate: { amount, digits: digits() + zeros() } }}</small>
      }
      <input
        #field
        type="text"
        inputmode="decimal"
        autocomplete="off"
        [attr.aria-label]="('numberInput.amount' | translate) + ' ' + shown()"
        (focus)="entered()"
        (blur)="left()"
        [value]="blank"
        (input)="typed($event)"
      />
    </label>
  `,
  styleUrl: './number-input.component.css',
})
export class NumberInputComponent implements OnInit {
  private readonly money = inject(MoneyService);

  /** The number of decimals in `amount`, such as 2 for pence. */
  readonly precision = input(2);
  /** The initial amount in the smaller unit. For example, "1250" is 12.50. */
  readonly amount = input('');
  readonly currency = input.required<string>();
  /** Emits the amount in the smaller unit. */
  readonly amountEntered = output<number>();

  private readonly field = viewChild.required<ElementRef<HTMLInputElement>>('field');
  /** An invisible character that keeps the field from being empty. Otherwise phones don't report the delete key. */
  protected readonly blank = '\u200b';
  /** The number of decimals that people type. It is 0 for currencies without a smaller unit, such as the yen. */
  private readonly places = computed(() => Math.min(this.precision(), currencyDecimals(this.currency())));
  private readonly scale = computed(() => 10 ** (this.precision() - this.places()));
  protected readonly digits = linkedSignal(() => {
    const amount = this.amount().trim();
    return amount && String(Math.round(Number(amount) / this.scale()));
  });
  private decimals?: number;
  protected readonly focused = signal(false);
  /** True when somebody returns to the field. The next digit then replaces the whole amount, as with selected text. */
  protected readonly marked = signal(false);
  protected readonly shown = computed(() =>
    this.money.format(Number(this.digits()) / 10 ** this.places(), this.currency()),
  );

  protected readonly zeros = computed(() => '0'.repeat(this.places()));
  /** The amount that people may mean when they type only "25": £25.00 instead of £0.25. */
  protected readonly meant = computed(() => {
    const [typed, isSmall] = [Number(this.digits()), this.digits().length <= this.places()];
    return this.focused() && typed && isSmall && this.money.format(typed, this.currency());
  });

  ngOnInit(): void {
    if (this.digits()) {
      this.amountEntered.emit(Number(this.digits()) * this.scale());
    }
  }

  protected typed(event: Event): void {
    const { data, inputType } = event as InputEvent;
    this.field().nativeElement.value = this.blank;
    if (inputType === 'deleteContentBackward') return this.press('Backspace');
    for (const key of data?.length === 1 ? data : pastedKeys(data ?? '', this.places())) {
      this.press(key);
    }
  }

  protected entered(): void {
    this.focused.set(true);
    this.marked.set(Number(this.digits()) > 0);
  }

  protected left(): void {
    this.focused.set(false);
    this.marked.set(false);
    this.decimals = undefined;
  }

  private press(key: string): void {
    const before = this.digits();
    const isReplaced = this.marked() && key !== 'Backspace';
    this.marked.set(false);
    const { digits, decimals } = typedOnTill(
      { digits: isReplaced ? '' : before, decimals: this.decimals },
      key,
      this.places(),
    );
    this.decimals = decimals;
    if (digits === before) return;

    this.digits.set(digits);
    this.amountEntered.emit(Number(digits) * this.scale());
  }
}
