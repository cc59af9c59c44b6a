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

type Part = 'day' | 'month' | 'year';

const FIRST_YEAR = 1930;

/**
 * A form control for a date that people know by heart, such as a birthday. Its value is a text such as "1990-06-12". An
 * incomplete date, such as "-6-12", is kept, but makes the control invalid. So does a date that doesn't exist.
 */
@Component({
  selector: 'app-date-input',
  imports: [TranslatePipe],
  templateUrl: './date-input.component.html',
  styleUrl: './date-input.component.css',
  host: { '(click)': '$event.stopPropagation()', '(focusout)': 'leave($event)' },
  providers: [
    { provide: NG_VALUE_ACCESSOR, useExisting: forwardRef(() => DateInputComponent), multi: true },
    { provide: NG_VALIDATORS, useExisting: forwardRef(() => DateInputComponent), multi: true },
  ],
})
export class DateInputComponent implements ControlValueAccessor, Validator {
  private readonly dates = inject(DateTimeService);

  readonly label = input.required<string>();
  readonly lastYear = input(new Date().getFullYear());
  readonly focusGained = output<Part>();

  protected readonly parts: Part[] = ['day', 'month', 'year'];
  protected readonly chosen = signal<Record<Part, string>>({ day: '', month: '', year: '' });
  protected readonly focused = signal<Part | undefined>(undefined);
  protected readonly disabled = signal(false);
  /** The error of the form control, once the person has left it. */
  protected readonly trouble = signal<'needed' | 'wrong' | undefined>(undefined);

  protected readonly hasValue = computed(() => Object.values(this.chosen()).some(Boolean));
  /** False for a date that doesn't exist, such as 31 June. Incomplete dates count as valid here. */
  protected readonly isValid = computed(() => !this.isComplete() || this.read().isValid);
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

  private changed: (day: string) => void = () => {};
  private touched = () => {};

  constructor() {
    const [injector, destroyed] = [inject(Injector), inject(DestroyRef)];
    afterNextRender(() => {
      // `NgControl` depends on this component, so it can't be injected before the component exists.
      const control = injector.get(NgControl, null, { self: true, optional: true })?.control;
      control?.events.pipe(startWith(undefined), takeUntilDestroyed(destroyed)).subscribe(() => {
        const isTrouble = control.touched && control.invalid;
        this.trouble.set(isTrouble ? (this.hasValue() ? 'wrong' : 'needed') : undefined);
      });
    });
  }

  writeValue(day: string | null): void {
    const [year = '', month = '', date = ''] = (day ?? '')
      .split('-')
      .map((part) => part && String(Number(part)));
    this.chosen.set({ day: date, month, year });
  }

  registerOnChange(changed: (day: string) => void): void {
    this.changed = changed;
  }

  registerOnTouched(touched: () => void): void {
    this.touched = touched;
  }

  setDisabledState(disabled: boolean): void {
    this.disabled.set(disabled);
  }

  validate(): ValidationErrors | null {
    return this.hasValue() && !(this.isComplete() && this.isValid()) ? { date: true } : null;
  }

  protected choose(part: Part, { target }: Event): void {
    this.chosen.update((chosen) => ({ ...chosen, [part]: (target as HTMLSelectElement).value }));
    const { day, month, year } = this.chosen();
    const begun = this.hasValue() ? `${year}-${month}-${day}` : '';
    this.changed((this.isComplete() && this.read().toISODate()) || begun);
  }

  protected leave({ currentTarget, relatedTarget }: FocusEvent): void {
    if ((currentTarget as HTMLElement).contains(relatedTarget as Node | null)) return;
    this.focused.set(undefined);
    this.touched();
  }

  private isComplete(): boolean {
    return Object.values(this.chosen()).every(Boolean);
  }

  private read() {
    const { day, month, year } = this.chosen();
    return this.dates.fromFormat(`${year}-${month}-${day}`, 'yyyy-M-d');
  }
}
