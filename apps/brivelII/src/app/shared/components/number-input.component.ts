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
import { TranslatePipe } from '@ngx-translate/core';

/** An amount that is typed like on a till: each digit moves the others up. */
@Component({
  selector: 'app-number-input',
  imports: [TranslatePipe],
  template: `
    <label [class.focused]="focused()">
      <output>{{ shown() }}</output>
      <input
        #field
        type="text"
        inputmode="numeric"
        autocomplete="off"
        [attr.aria-label]="('numberInput.amount' | translate) + ' ' + shown()"
        (focus)="focused.set(true)"
        (blur)="focused.set(false)"
        [value]="blank"
        (input)="typed($event)"
      />
    </label>
  `,
  styleUrl: './number-input.component.css',
})
export class NumberInputComponent implements OnInit {
  private readonly money = inject(MoneyService);

  /** Digits of the smaller unit: 2 for pence. */
  readonly precision = input(2);
  /** In the smaller unit, as digits: "1250" is 12.50. */
  readonly amount = input('');
  readonly currency = input.required<string>();
  /** In the smaller unit. */
  readonly amountEntered = output<number>();

  private readonly field = viewChild.required<ElementRef<HTMLInputElement>>('field');
  /** Without a sign in the field, phones don't tell that somebody deletes. */
  protected readonly blank = '\u200b';
  private readonly digits = linkedSignal(() => this.amount().trim());
  protected readonly focused = signal(false);
  protected readonly shown = computed(() =>
    this.money.format(Number(this.digits()) / 10 ** this.precision(), this.currency()),
  );

  ngOnInit(): void {
    if (this.digits()) this.amountEntered.emit(Number(this.digits()));
  }

  protected typed(event: Event): void {
    const { data, inputType } = event as InputEvent;
    this.field().nativeElement.value = this.blank;
    if (inputType === 'deleteContentBackward') this.delDigit();
    else for (const digit of data?.match(/\d/g) ?? []) this.addDigit(digit);
  }

  private addDigit(digit: string): void {
    this.change(`${this.digits()}${digit}`.replace(/^0+/, ''));
  }

  private delDigit(): void {
    this.change(this.digits().slice(0, -1));
  }

  private change(digits: string): void {
    // What is longer is no amount any more.
    if (digits.length > 12) return;
    this.digits.set(digits);
    this.amountEntered.emit(Number(digits));
  }
}
