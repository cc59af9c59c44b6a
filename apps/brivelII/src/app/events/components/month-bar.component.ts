import {
  afterNextRender,
  Component,
  computed,
  type ElementRef,
  inject,
  Injector,
  input,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { MONTHS_PER_STEP, stripMonths } from '../data/month-strip';
import { MonthViewComponent } from './month-view.component';

/** More months are added when the person scrolls this close to the first or last one, in pixels. */
const STRIP_END_DISTANCE = 40;

/**
 * The name of the month that a calendar shows, with buttons for the previous and next month. A tap on the name shows
 * all days of the month.
 */
@Component({
  selector: 'app-month-bar',
  imports: [ionic, DateTimePipe, MonthViewComponent, TranslatePipe],
  templateUrl: './month-bar.component.html',
  styleUrl: './month-bar.component.css',
})
export class MonthBarComponent {
  private readonly dates = inject(DateTimeService);
  private readonly injector = inject(Injector);

  readonly currentDate = input.required<number>();
  readonly startOfToday = input.required<number>();
  readonly events = input<readonly EventFixture[]>([]);
  /** Asks for the previous or next month. */
  readonly step = output<'minus' | 'plus'>();
  /** Emits the chosen day, or the first day of the chosen month. */
  readonly chosen = output<number>();
  /** Emits when the name of the month is tapped. The calendar then scrolls back to its current day. */
  readonly titleTapped = output();

  readonly datesOpen = signal(false);
  private readonly monthStrip = viewChild<ElementRef<HTMLElement>>('strip');
  private readonly monthsBefore = signal(MONTHS_PER_STEP);
  protected readonly calMonths = computed(() =>
    stripMonths(this.startOfToday(), this.monthsBefore(), this.dates),
  );
  protected readonly currentMonth = computed(() =>
    this.dates.fromMillis(this.currentDate()).startOf('month').toMillis(),
  );

  protected toggleDates(): void {
    this.titleTapped.emit();
    this.datesOpen.update((isOpen) => !isOpen);
    if (!this.datesOpen()) return;

    const monthOfToday = this.dates.fromMillis(this.startOfToday()).startOf('month');
    const monthsFromToday = this.dates.fromMillis(this.currentMonth()).diff(monthOfToday, 'months').months;
    this.monthsBefore.set(MONTHS_PER_STEP - Math.round(monthsFromToday));
    afterNextRender(() => this.centreCurrentMonth(), { injector: this.injector });
  }

  protected chooseDate(time: number): void {
    this.datesOpen.set(false);
    this.chosen.emit(time);
  }

  /** Adds more months when the person has scrolled to the first or last one. The visible months don't move. */
  protected extendMonthStrip(): void {
    const strip = this.monthStrip()?.nativeElement;
    if (!strip?.clientWidth) return;

    const { scrollLeft, scrollWidth, clientWidth } = strip;
    const isAtStart = scrollLeft <= STRIP_END_DISTANCE;
    const isAtEnd = scrollLeft + clientWidth > scrollWidth - STRIP_END_DISTANCE;
    if (!isAtStart && !isAtEnd) return;

    const months = [...strip.querySelectorAll<HTMLElement>('[data-month]')];
    const outermostMonth = months.at(isAtEnd ? -1 : 0);
    const previousOffset = outermostMonth?.offsetLeft ?? 0;
    const addedMonthsBefore = isAtEnd ? -MONTHS_PER_STEP : MONTHS_PER_STEP;
    this.monthsBefore.update((monthsBefore) => monthsBefore + addedMonthsBefore);
    const keepPosition = () => {
      const newOffset = outermostMonth?.offsetLeft ?? 0;
      strip.scrollLeft = scrollLeft + newOffset - previousOffset;
    };
    afterNextRender(keepPosition, { injector: this.injector });
  }

  private centreCurrentMonth(): void {
    const strip = this.monthStrip()?.nativeElement;
    const currentMonth = strip?.querySelector<HTMLElement>('[aria-pressed=true]');
    if (strip && currentMonth) {
      const marginBeside = (strip.clientWidth - currentMonth.offsetWidth) / 2;
      strip.scrollLeft = currentMonth.offsetLeft - marginBeside;
    }
  }
}
