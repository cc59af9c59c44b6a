import { computed, inject, linkedSignal, signal } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { formatDay, startOfDay, startOfWeek } from './fitness-league';

export type PeriodType = 'weeks' | 'days';

/** The week or day that the league shows. Create it in an injection context. */
export class FitnessWeek {
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  readonly periodType = signal<PeriodType>('weeks');
  /**
   * The start of the shown week or day. At first, the page shows the same period as the previous page, or else the
   * current week.
   */
  readonly start = linkedSignal(() => this.initialStart() ?? startOfWeek(Date.now()));

  constructor(private readonly initialStart: () => number | undefined = () => undefined) {}

  readonly periodName = computed(() => this.describePeriod(this.start()));
  readonly isCurrentPeriod = computed(() => {
    const now = this.dates.now();
    const startOfCurrentPeriod = this.periodType() === 'weeks' ? startOfWeek(now) : startOfDay(now);
    return this.start() >= startOfCurrentPeriod;
  });

  /**
   * Describes a week or day, for example as "Last week". Returns the key of the text, and the date for texts that
   * contain one.
   */
  describePeriod(start: number): { label: string; day: string } {
    const textKey = this.periodType() === 'weeks' ? this.weekKey(start) : this.dayKey(start);
    const day = formatDay(start, this.language.current(), { day: 'numeric', month: 'long' });
    return { label: `strivo.${textKey}`, day };
  }

  private weekKey(monday: number): 'thisWeek' | 'lastWeek' | 'weekOf' {
    const now = this.dates.now();
    if (monday === startOfWeek(now)) return 'thisWeek';
    return monday === startOfWeek(now, -1) ? 'lastWeek' : 'weekOf';
  }

  private dayKey(day: number): 'today' | 'yesterday' | 'day' {
    const now = this.dates.now();
    if (day === startOfDay(now)) return 'today';
    return day === startOfDay(now, -1) ? 'yesterday' : 'day';
  }

  /** Moves to a later week or day, or with a negative number to an earlier one. */
  moveBy(periods: number): void {
    const isIntoFuture = periods > 0 && this.isCurrentPeriod();
    if (isIntoFuture) return;

    const days = this.periodType() === 'weeks' ? 7 * periods : periods;
    this.start.update((start) => startOfDay(start, days));
  }

  /** Switches between weeks and days. A day becomes its week, and a week its Monday. */
  setPeriodType(periodType: PeriodType): void {
    if (periodType === 'weeks') {
      this.start.update((start) => startOfWeek(start));
    }
    this.periodType.set(periodType);
  }
}
