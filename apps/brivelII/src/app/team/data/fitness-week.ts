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
  /** The start of the shown week or day. At first, this is the one from the previous page, or else this week. */
  readonly start = linkedSignal(() => this.initialStart() ?? startOfWeek(Date.now()));

  constructor(private readonly initialStart: () => number | undefined = () => undefined) {}

  readonly periodName = computed(() => this.describePeriod(this.start()));
  readonly isCurrentPeriod = computed(() =>
    this.periodType() === 'weeks'
      ? this.start() >= startOfWeek(this.dates.now())
      : this.start() >= startOfDay(this.dates.now()),
  );

  /**
   * Describes a week or day, for example as "Last week". Returns the key of the text, and the date for texts that
   * contain one.
   */
  describePeriod(start: number): { label: string; day: string } {
    const day = formatDay(start, this.language.current(), { day: 'numeric', month: 'long' });
    const now = this.dates.now();
    const [current, before] =
      this.periodType() === 'weeks'
        ? [startOfWeek(now), startOfWeek(now, -1)]
        : [startOfDay(now), startOfDay(now, -1)];
    const [ofCurrent, ofBefore, ofOther] =
      this.periodType() === 'weeks' ? ['thisWeek', 'lastWeek', 'weekOf'] : ['today', 'yesterday', 'day'];
    const name = start === current ? ofCurrent : start === before ? ofBefore : ofOther;
    return { label: `strivo.${name}`, day };
  }

  moveBy(steps: number): void {
    if (steps > 0 && this.isCurrentPeriod()) return;
    const days = this.periodType() === 'weeks' ? 7 * steps : steps;
    this.start.update((start) => startOfDay(start, days));
  }

  /** Switches between weeks and days. A day becomes its week, and a week its Monday. */
  setPeriodType(section: PeriodType): void {
    if (section === 'weeks') {
      this.start.update((start) => startOfWeek(start));
    }
    this.periodType.set(section);
  }
}
