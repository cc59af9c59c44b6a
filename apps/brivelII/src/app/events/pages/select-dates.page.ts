import {
  afterNextRender,
  Component,
  computed,
  ElementRef,
  inject,
  input,
  linkedSignal,
  signal,
} from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { Info } from 'luxon';
import { type DateMonth, dateTable } from '../data/date-table';
import type { ChosenDates } from '../events.screens';

/** The number of months to show: enough for a season. */
const AHEAD = 12;
const EARLIER = 3;

/** A calendar in which the person chooses one day or several. */
@Component({
  selector: 'app-select-dates',
  imports: [ionic, ModalHeadComponent, DateTimePipe, TranslatePipe],
  templateUrl: './select-dates.page.html',
  styleUrl: './select-dates.page.css',
  host: { '(keydown)': 'moveOn($event)' },
})
export class SelectDatesComponent extends ModalScreen<ChosenDates> {
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly clock = inject(DateTimeService);

  readonly dates = input.required<number | number[]>();
  readonly multiple = input(false);
  /** Whether the form has suggested this day, and the person hasn't chosen it. */
  readonly proposed = input(false);

  /** The starts of the chosen days, in their order. */
  protected readonly theDates = linkedSignal(() =>
    [this.dates()]
      .flat()
      .filter((time) => time > 0)
      .map((time) => this.clock.fromMillis(time).startOf('day').toMillis())
      .sort((a, b) => a - b),
  );
  protected readonly changes = signal(false);
  /** The only day that the Tab key reaches. The arrow keys move on from there. */
  protected readonly reached = signal(0);
  private readonly earlier = signal(0);
  private readonly span = computed(() => {
    const today = this.clock.getLocal();
    const chosen = [this.dates()].flat().filter((time) => time > 0);
    const first = this.clock.fromMillis(Math.min(...chosen, today.toMillis())).startOf('month');
    const last = this.clock.fromMillis(Math.max(...chosen, today.plus({ months: AHEAD }).toMillis()));
    return { today, first, months: Math.ceil(last.diff(first, 'months').months) + 1 };
  });
  protected readonly dateTable = computed(() => {
    const { today, first, months } = this.span();
    return dateTable(first.minus({ months: this.earlier() }), months + this.earlier(), today);
  });
  protected readonly daysOfWeek = computed(() => {
    const { locale } = this.clock.formatSettings();
    const names = Info.weekdays('long', { locale });
    return Info.weekdays('short', { locale }).map((short, day) => ({ short, long: names[day] }));
  });

  constructor() {
    super();
    afterNextRender(() => {
      const [first] = this.theDates();
      this.reached.set(first ?? this.clock.getLocal().startOf('day').toMillis());
      const months = this.dateTable().filter(({ start }) => start <= (first ?? Date.now()));
      const month = this.host.querySelector(`#month${months.length - 1}`);
      // The calendar can only scroll once the modal is visible.
      const shown = new ResizeObserver(() => {
        if (!month?.clientHeight) return;
        month.scrollIntoView();
        shown.disconnect();
      });
      if (month) {
        shown.observe(month);
      }
    });
  }

  /** The keys for up and down move by a week. From the first week, up leads to the heading of the weekday. */
  protected moveOn(event: KeyboardEvent): void {
    const cells = [...this.host.querySelectorAll<HTMLElement>('.week > *')];
    const from = cells.indexOf(event.target as HTMLElement);
    const step = { ArrowUp: -7, ArrowDown: 7, ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!step || from < 0) return;

    event.preventDefault();
    const passed = Math.abs(step) === 1 && !cells[from]?.matches('.every') ? 'span, .every' : 'span';
    let to = from + step;
    while (cells[to]?.matches(passed)) {
      to += step;
    }
    cells[to]?.focus();
  }

  protected choose(millis: number): void {
    if (!this.multiple()) {
      this.changes.set(true);
      return this.theDates.set([millis]);
    }

    const before = this.kept(millis);
    const others = before.filter((day) => day !== millis);
    const isNew = others.length === before.length;
    this.changes.set(true);
    this.theDates.set(isNew ? [...others, millis].sort((a, b) => a - b) : others);
  }

  /** The chosen days that stay. A suggested day is dropped when the person first chooses another. */
  private kept(...chosen: number[]): number[] {
    const days = this.theDates();
    const goes = this.proposed() && !this.changes() && !chosen.some((day) => days.includes(day));
    return goes ? [] : days;
  }

  /** Chooses all future days of a month with this weekday. If all are already chosen, removes them. */
  protected chooseEvery(month: DateMonth, weekday: number): void {
    const days = this.aheadOn(month, weekday);
    const isEvery = this.isEvery(month, weekday);
    const others = this.kept(...days).filter((day) => !days.includes(day));
    this.changes.set(true);
    this.theDates.set(isEvery ? others : [...others, ...days].sort((a, b) => a - b));
  }

  protected isEvery(month: DateMonth, weekday: number): boolean {
    const days = this.aheadOn(month, weekday);
    return days.length > 0 && days.every((day) => this.theDates().includes(day));
  }

  private aheadOn({ weeks }: DateMonth, weekday: number): number[] {
    return weeks.flatMap(({ days }) => {
      const day = days[weekday];
      return day && !day.previous ? day.millis : [];
    });
  }

  protected addEarlier(): void {
    this.earlier.update((months) => months + EARLIER);
  }

  protected async done(): Promise<void> {
    const dates = this.theDates();
    await this.close(this.multiple() ? { dates } : { date: dates[0] });
  }
}
