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
  type AbstractControl,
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
    const yearCount = this.lastYear() - FIRST_YEAR + 1;
    const years = Array.from({ length: yearCount }, (_, index) => String(this.lastYear() - index));
    const toOption = (value: string) => ({ value, text: value });
    const toMonthOption = (month: string) => {
      const anyDayInMonth = Date.UTC(2024, Number(month) - 1, 15);
      return { value: month, text: this.dates.toFormat(anyDayInMonth, 'LLLL') };
    };
    return {
      day: numbersUpTo(31).map(toOption),
      month: numbersUpTo(12).map(toMonthOption),
      year: years.map(toOption),
    };
  });

  private onChange: (day: string) => void = () => {};
  private onTouched = () => {};

  constructor() {
    const injector = inject(Injector);
    const destroyRef = inject(DestroyRef);
    afterNextRender(() => {
      // `NgControl` depends on this component, so it can't be injected before the component exists.
      const control = injector.get(NgControl, null, { self: true, optional: true })?.control;
      control?.events
        .pipe(startWith(undefined), takeUntilDestroyed(destroyRef))
        .subscribe(() => this.updateError(control));
    });
  }

  private updateError(control: AbstractControl): void {
    const showsError = control.touched && control.invalid;
    if (showsError) {
      this.error.set(this.hasValue() ? 'wrong' : 'needed');
    } else {
      this.error.set(undefined);
    }
  }

  writeValue(date: string | null): void {
    const [year = '', month = '', day = ''] = (date ?? '').split('-').map(removeLeadingZeros);
    this.selectedParts.set({ day, month, year });
  }

  registerOnChange(onChange: (date: string) => void): void {
    this.onChange = onChange;
  }

  registerOnTouched(onTouched: () => void): void {
    this.onTouched = onTouched;
  }

  setDisabledState(isDisabled: boolean): void {
    this.isDisabled.set(isDisabled);
  }

  validate(): ValidationErrors | null {
    const isExistingDate = this.isComplete() && this.isPossibleDate();
    const isInvalid = this.hasValue() && !isExistingDate;
    return isInvalid ? { date: true } : null;
  }

  protected selectPart(part: DatePart, { target }: Event): void {
    const { value } = target as HTMLSelectElement;
    this.selectedParts.update((parts) => ({ ...parts, [part]: value }));
    this.onChange(this.getSelectedDate());
  }

  protected handleFocusOut({ currentTarget, relatedTarget }: FocusEvent): void {
    const dateInput = currentTarget as HTMLElement;
    const newFocus = relatedTarget as Node | null;
    if (dateInput.contains(newFocus)) return;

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

  /** Returns a text such as "1990-06-12", or "-6-12" while the year is missing. */
  private getSelectedDate(): string {
    if (!this.hasValue()) return '';

    const { day, month, year } = this.selectedParts();
    const unfinishedDate = `${year}-${month}-${day}`;
    if (!this.isComplete()) return unfinishedDate;
    // A date that doesn't exist has no ISO format.
    return this.parseSelectedDate().toISODate() ?? unfinishedDate;
  }
}

/** Returns the numbers from 1 to `max` as texts. */
function numbersUpTo(max: number): string[] {
  return Array.from({ length: max }, (_, index) => String(index + 1));
}

function removeLeadingZeros(digits: string): string {
  return digits && String(Number(digits));
}
