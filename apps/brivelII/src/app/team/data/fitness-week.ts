import { computed, inject, linkedSignal, signal } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { dayText, startOfDay, startOfWeek } from './fitness-league';

export type Section = 'weeks' | 'days';

/** Which week or day of the league is shown. Make it while its component is made. */
export class FitnessWeek {
  private readonly language = inject(LanguageService);
  readonly section = signal<Section>('weeks');
  /** This week, or the day that the page before showed. */
  readonly start = linkedSignal(() => this.given() ?? startOfWeek(Date.now()));

  constructor(private readonly given: () => number | undefined = () => undefined) {}

  /** The key of its name, or what it is called. */
  readonly label = computed(() => {
    const start = this.start();
    const now = Date.now();
    if (this.section() === 'weeks') {
      if (start === startOfWeek(now)) return 'strivo.thisWeek';
      if (start === startOfWeek(now, -1)) return 'strivo.lastWeek';
    } else if (start === startOfDay(now)) return 'strivo.today';
    else if (start === startOfDay(now, -1)) return 'strivo.yesterday';
    return '';
  });
  readonly text = computed(() =>
    dayText(this.start(), this.language.current(), { day: 'numeric', month: 'long' }),
  );
  readonly isLatest = computed(() =>
    this.section() === 'weeks'
      ? this.start() >= startOfWeek(Date.now())
      : this.start() >= startOfDay(Date.now()),
  );

  move(steps: number): void {
    if (steps > 0 && this.isLatest()) return;
    const days = this.section() === 'weeks' ? 7 * steps : steps;
    this.start.update((start) => startOfDay(start, days));
  }

  /** The week of the day, or the Monday of the week. */
  setSection(section: Section): void {
    if (section === 'weeks') this.start.update((start) => startOfWeek(start));
    this.section.set(section);
  }
}
