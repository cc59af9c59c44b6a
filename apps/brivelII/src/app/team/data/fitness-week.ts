import { computed, inject, linkedSignal, signal } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { dayText, startOfDay, startOfWeek } from './fitness-league';

export type Section = 'weeks' | 'days';

/** Which week or day of the league is shown. Make it while its component is made. */
export class FitnessWeek {
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  readonly section = signal<Section>('weeks');
  /** This week, or the day that the page before showed. */
  readonly start = linkedSignal(() => this.given() ?? startOfWeek(Date.now()));

  constructor(private readonly given: () => number | undefined = () => undefined) {}

  readonly name = computed(() => this.nameOf(this.start()));
  readonly isLatest = computed(() =>
    this.section() === 'weeks'
      ? this.start() >= startOfWeek(this.dates.now())
      : this.start() >= startOfDay(this.dates.now()),
  );

  /** The key of a week's or a day's name, and the day that some of them hold. */
  nameOf(start: number): { label: string; day: string } {
    const day = dayText(start, this.language.current(), { day: 'numeric', month: 'long' });
    const now = this.dates.now();
    const [current, before] =
      this.section() === 'weeks'
        ? [startOfWeek(now), startOfWeek(now, -1)]
        : [startOfDay(now), startOfDay(now, -1)];
    const [ofCurrent, ofBefore, ofOther] =
      this.section() === 'weeks' ? ['thisWeek', 'lastWeek', 'weekOf'] : ['today', 'yesterday', 'day'];
    const name = start === current ? ofCurrent : start === before ? ofBefore : ofOther;
    return { label: `strivo.${name}`, day };
  }

  move(steps: number): void {
    if (steps > 0 && this.isLatest()) return;
    const days = this.section() === 'weeks' ? 7 * steps : steps;
    this.start.update((start) => startOfDay(start, days));
  }

  /** The week of the day, or the Monday of the week. */
  setSection(section: Section): void {
    if (section === 'weeks') {
      this.start.update((start) => startOfWeek(start));
    }
    this.section.set(section);
  }
}
