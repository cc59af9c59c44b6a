import {
  afterNextRender,
  Component,
  computed,
  ElementRef,
  inject,
  Injector,
  input,
  linkedSignal,
  signal,
} from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { scrollWhenVisible } from '@app/shared/scroll-when-visible';
import { TranslatePipe } from '@ngx-translate/core';
import { Info } from 'luxon';
import { type DateMonth, dateTable } from '../data/date-table';
import type { ChosenDates } from '../events.screens';

/** The number of months after today that can be chosen. This is enough for a season. */
const MONTHS_AHEAD = 12;
/** The number of earlier months that the button adds. */
const EARLIER_MONTHS = 3;

/** How many days each arrow key moves the focus. */
const daysByKey: Partial<Record<string, number>> = {
  ArrowUp: -7,
  ArrowDown: 7,
  ArrowLeft: -1,
  ArrowRight: 1,
};

const inOrder = (days: readonly number[]) => [...days].sort((first, second) => first - second);

/** A calendar in which the person chooses one day or several. */
@Component({
  selector: 'app-select-dates',
  imports: [ionic, ModalHeadComponent, DateTimePipe, TranslatePipe],
  templateUrl: './select-dates.page.html',
  styleUrl: './select-dates.page.css',
  host: { '(keydown)': 'moveFocus($event)' },
})
export class SelectDatesComponent extends ModalScreen<ChosenDates> {
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly injector = inject(Injector);
  private readonly clock = inject(DateTimeService);

  readonly dates = input.required<number | number[]>();
  readonly multiple = input(false);
  /** Whether the form has suggested this day, and the person hasn't chosen it. */
  readonly proposed = input(false);

  /** The beginning of each chosen day, from the earliest to the latest. */
  protected readonly theDates = linkedSignal(() => {
    const times = [this.dates()].flat().filter((time) => time > 0);
    return inOrder(times.map((time) => this.clock.fromMillis(time).startOf('day').toMillis()));
  });
  protected readonly changes = signal(false);
  /** The only day that the Tab key reaches. The arrow keys move on from there. */
  protected readonly focusableDay = signal(0);
  private readonly earlierMonths = signal(0);
  private readonly monthRange = computed(() => {
    const today = this.clock.getLocal();
    const lastMonth = today.plus({ months: MONTHS_AHEAD });
    const chosenDays = [this.dates()].flat().filter((time) => time > 0);
    const start = this.clock.fromMillis(Math.min(...chosenDays, today.toMillis())).startOf('month');
    const end = this.clock.fromMillis(Math.max(...chosenDays, lastMonth.toMillis()));
    return { today, first: start, months: Math.ceil(end.diff(start, 'months').months) + 1 };
  });
  protected readonly dateTable = computed(() => {
    const { today, first, months } = this.monthRange();
    return dateTable(first.minus({ months: this.earlierMonths() }), months + this.earlierMonths(), today);
  });
  protected readonly daysOfWeek = computed(() => {
    const { locale } = this.clock.formatSettings();
    const longNames = Info.weekdays('long', { locale });
    const shortNames = Info.weekdays('short', { locale });
    return shortNames.map((short, index) => ({ short, long: longNames[index] }));
  });

  constructor() {
    super();
    afterNextRender(() => {
      const [firstChosenDay] = this.theDates();
      this.focusableDay.set(firstChosenDay ?? this.clock.getLocal().startOf('day').toMillis());
      this.scrollToMonthOf(firstChosenDay ?? Date.now());
    });
  }

  private scrollToMonthOf(day: number): void {
    const monthsUntilDay = this.dateTable().filter(({ start }) => start <= day);
    const month = this.host.querySelector(`#month${monthsUntilDay.length - 1}`);
    if (month) {
      scrollWhenVisible(month);
    }
  }

  /**
   * Moves the focus with the arrow keys. Up and down move it by a week, and from the first week to the button for the
   * weekday.
   */
  protected moveFocus(event: KeyboardEvent): void {
    const cells = [...this.host.querySelectorAll<HTMLElement>('.week > *')];
    const focusedIndex = cells.indexOf(event.target as HTMLElement);
    const step = daysByKey[event.key];
    if (!step || focusedIndex < 0) return;

    event.preventDefault();
    // When the focus moves from day to day, it also skips the buttons for weekdays.
    const isOnWeekday = cells[focusedIndex]?.matches('.every');
    const skipsWeekdays = Math.abs(step) === 1 && !isOnWeekday;
    const skippedCells = skipsWeekdays ? 'span, .every' : 'span';
    let newIndex = focusedIndex + step;
    while (cells[newIndex]?.matches(skippedCells)) {
      newIndex += step;
    }
    cells[newIndex]?.focus();
  }

  /** Chooses a day, or removes it if it was chosen before. */
  protected chooseDay(chosenDay: number): void {
    if (!this.multiple()) {
      this.changes.set(true);
      this.theDates.set([chosenDay]);
      return;
    }

    const days = this.remainingDays(chosenDay);
    const isAlreadyChosen = days.includes(chosenDay);
    this.changes.set(true);
    this.theDates.set(
      isAlreadyChosen ? days.filter((day) => day !== chosenDay) : inOrder([...days, chosenDay]),
    );
  }

  /** Returns the chosen days that stay. A suggested day is dropped when the person first chooses another. */
  private remainingDays(...newDays: number[]): number[] {
    const days = this.theDates();
    const isOnlySuggested = this.proposed() && !this.changes();
    const isSuggestionChosen = newDays.some((day) => days.includes(day));
    return isOnlySuggested && !isSuggestionChosen ? [] : days;
  }

  /** Chooses all future days of a month with this weekday. If all are already chosen, removes them. */
  protected toggleWeekday(month: DateMonth, weekday: number): void {
    const weekdays = this.futureDaysOn(month, weekday);
    const areAllChosen = this.isWeekdayChosen(month, weekday);
    const otherDays = this.remainingDays(...weekdays).filter((day) => !weekdays.includes(day));
    this.changes.set(true);
    this.theDates.set(areAllChosen ? otherDays : inOrder([...otherDays, ...weekdays]));
  }

  protected isWeekdayChosen(month: DateMonth, weekday: number): boolean {
    const weekdays = this.futureDaysOn(month, weekday);
    return weekdays.length > 0 && weekdays.every((day) => this.theDates().includes(day));
  }

  private futureDaysOn({ weeks }: DateMonth, weekday: number): number[] {
    return weeks.flatMap(({ days }) => {
      const day = days[weekday];
      const isInFuture = day && !day.previous;
      return isInFuture ? day.millis : [];
    });
  }

  protected showEarlierMonths(): void {
    this.earlierMonths.update((months) => months + EARLIER_MONTHS);
    // Begin with the latest of the new months, because people look back month by month.
    const showLatestMonth = () => this.host.querySelector(`#month${EARLIER_MONTHS - 1}`)?.scrollIntoView();
    afterNextRender({ read: showLatestMonth }, { injector: this.injector });
  }

  protected async done(): Promise<void> {
    const dates = this.theDates();
    await this.close(this.multiple() ? { dates } : { date: dates[0] });
  }
}
