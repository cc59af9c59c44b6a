import {
  afterNextRender,
  Component,
  computed,
  DestroyRef,
  forwardRef,
  inject,
  Injector,
  input,
  output,
  signal,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import {
  type ControlValueAccessor,
  NG_VALIDATORS,
  NG_VALUE_ACCESSOR,
  NgControl,
  type ValidationErrors,
  type Validator,
} from '@angular/forms';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { TranslatePipe } from '@ngx-translate/core';
import { startWith } from 'rxjs';

type DatePart = 'day' | 'month' | 'year';

const FIRST_YEAR = 1930;

/**
 * A form control for a date that people know by heart, such as a birthday. Its value is a text such as "1990-06-12", or
 * "-6-12" while the year is missing. Incomplete dates and dates that don't exist make the control invalid.
 */
@Component({
  selector: 'app-date-input',
  imports: [TranslatePipe],
  templateUrl: './date-input.component.html',
  styleUrl: './date-input.component.css',
  host: { '(click)': '$event.stopPropagation()', '(focusout)': 'handleFocusOut($event)' },
  providers: [
    { provide: NG_VALUE_ACCESSOR, useExisting: forwardRef(() => DateInputComponent), multi: true },
    { provide: NG_VALIDATORS, useExisting: forwardRef(() => DateInputComponent), multi: true },
  ],
})
export class DateInputComponent implements ControlValueAccessor, Validator {
  private readonly dates = inject(DateTimeService);

  readonly label = input.required<string>();
  readonly lastYear = input(new Date().getFullYear());
  readonly focusGained = output<DatePart>();

  protected readonly dateParts: DatePart[] = ['day', 'month', 'year'];
  protected readonly selectedParts = signal<Record<DatePart, string>>({ day: '', month: '', year: '' });
  protected readonly focusedPart = signal<DatePart | undefined>(undefined);
  protected readonly isDisabled = signal(false);
  /** The error below the field. It appears when people leave the field. */
  protected readonly error = signal<'needed' | 'wrong' | undefined>(undefined);

  protected readonly hasValue = computed(() => Object.values(this.selectedParts()).some(Boolean));
  /** False for a date that doesn't exist, such as 31 June. Incomplete dates count as valid here. */
  protected readonly isPossibleDate = computed(() => !this.isComplete() || this.parseSelectedDate().isValid);
  protected readonly options = computed(() => {
    const years = Array.from({ length: this.lastYear() - FIRST_YEAR + 1 }, (_, at) =>
      String(this.lastYear() - at),
    );
    const numbers = (count: number) => Array.from({ length: count }, (_, at) => String(at + 1));
    const same = (value: string) => ({ value, text: value });
    return {
      day: numbers(31).map(same),
      month: numbers(12).map((value) => ({
        value,
        text: this.dates.toFormat(Date.UTC(2024, Number(value) - 1, 15), 'LLLL'),
      })),
      year: years.map(same),
    };
  });

  private onChange: (day: string) => void = () => {};
  private onTouched = () => {};

  constructor() {
    const [injector, destroyed] = [inject(Injector), inject(DestroyRef)];
    afterNextRender(() => {
      // `NgControl` depends on this component, so it can't be injected before the component exists.
      const control = injector.get(NgControl, null, { self: true, optional: true })?.control;
      control?.events.pipe(startWith(undefined), takeUntilDestroyed(destroyed)).subscribe(() => {
        const isTrouble = control.touched && control.invalid;
        this.error.set(isTrouble ? (this.hasValue() ? 'wrong' : 'needed') : undefined);
      });
    });
  }

  writeValue(day: string | null): void {
    const [year = '', month = '', date = ''] = (day ?? '')
      .split('-')
      .map((part) => part && String(Number(part)));
    this.selectedParts.set({ day: date, month, year });
  }

  registerOnChange(changed: (day: string) => void): void {
    this.onChange = changed;
  }

  registerOnTouched(touched: () => void): void {
    this.onTouched = touched;
  }

  setDisabledState(disabled: boolean): void {
    this.isDisabled.set(disabled);
  }

  validate(): ValidationErrors | null {
    return this.hasValue() && !(this.isComplete() && this.isPossibleDate()) ? { date: true } : null;
  }

  protected selectPart(part: DatePart, { target }: Event): void {
    this.selectedParts.update((chosen) => ({ ...chosen, [part]: (target as HTMLSelectElement).value }));
    const { day, month, year } = this.selectedParts();
    const begun = this.hasValue() ? `${year}-${month}-${day}` : '';
    this.onChange((this.isComplete() && this.parseSelectedDate().toISODate()) || begun);
  }

  protected handleFocusOut({ currentTarget, relatedTarget }: FocusEvent): void {
    if ((currentTarget as HTMLElement).contains(relatedTarget as Node | null)) return;
    this.focusedPart.set(undefined);
    this.onTouched();
  }

  private isComplete(): boolean {
    return Object.values(this.selectedParts()).every(Boolean);
  }

  private parseSelectedDate() {
    const { day, month, year } = this.selectedParts();
    return this.dates.fromFormat(`${year}-${month}-${day}`, 'yyyy-M-d');
  }
}
