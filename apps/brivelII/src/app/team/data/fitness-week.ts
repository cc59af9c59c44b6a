import { computed, inject, linkedSignal, signal } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { dayText, startOfDay, startOfWeek } from './fitness-league';

export type Section = 'weeks' | 'days';

/** The week or day that the league shows. Create it in an injection context. */
export class FitnessWeek {
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  readonly section = signal<Section>('weeks');
  /** The day or week from the previous page, or else this week. */
  readonly start = linkedSignal(() => this.given() ?? startOfWeek(Date.now()));

  constructor(private readonly given: () => number | undefined = () => undefined) {}

  readonly name = computed(() => this.nameOf(this.start()));
  readonly isLatest = computed(() =>
    this.section() === 'weeks'
      ? this.start() >= startOfWeek(this.dates.now())
      : this.start() >= startOfDay(this.dates.now()),
  );

  /** The key of the text for a week or day, and the date for texts that contain one. */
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

  /** Switches between weeks and days. A day becomes its week, and a week its Monday. */
  setSection(section: Section): void {
    if (section === 'weeks') {
      this.start.update((start) => startOfWeek(start));
    }
    this.section.set(section);
  }
}
