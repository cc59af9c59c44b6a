/*
 * Builds a month grid around the marked day and fits as many events into each cell as its height
 * allows. The marked day isn't stored here: it arrives through `currentDate` of the shared event
 * service, and moves are sent out through `currentDateSubject` of the same service. The month, the
 * weeks and their events are all computed from that day and the rows of the shown calendar. A
 * resize observer feeds the measured height into the limit for each day, which `dayLimit` then
 * applies.
 */
import { Component, computed, DestroyRef, ElementRef, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { RouterLink } from '@angular/router';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { isCancelled } from '@common/events';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventRightsService } from '../data/event-rights.service';
import { graphicsLink } from '../data/graphics';
import { eventsByDay, weekdayNames, weeksOfMonth } from '../data/month-weeks';
import { ShownCalendar } from '../data/shown-calendar';
import { calendarDay } from '../events.screens';

/** The heights of a day's number and of an event below it, in pixels. */
const DAY_NUMBER_HEIGHT = 32;
const EVENT_HEIGHT = 26;
const DISMISSED_GRAPHICS = 'dismissedFixtureGraphics';
const icons = { Fixture: 'shirt', Training: 'stopwatch-outline', Social: 'ticket-outline' } as const;

/** A month as a table, with the events of each day. On a wide screen, it stands beside the list of events. */
@Component({
  selector: 'app-full-calendar',
  imports: [ionic, DateTimePipe, RouterLink, TranslatePipe],
  templateUrl: './full-calendar.component.html',
  styleUrl: './full-calendar.component.css',
})
export class FullCalendarComponent {
  private readonly dates = inject(DateTimeService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly userActions = inject(UserActionService);
  private readonly modals = inject(ModalService);
  protected readonly calendar = inject(ShownCalendar);

  private readonly markedDate = toSignal(this.eventUtils.currentDate);
  private readonly startOfToday = this.dates.startOfToday;
  /**
   * Until a day has been marked, today takes its place, so there is always a month to draw.
   */
  protected readonly currentDate = computed(() => this.markedDate()?.timestamp ?? this.startOfToday());
  protected readonly currentlongDate = computed(() => this.dates.fromMillis(this.currentDate()).toISODate());
  /**
   * Compared with the marked day by exact timestamp. Scrolling changes only the marked day, so the
   * two then differ and `chosenDay` becomes undefined.
   */
  private readonly lastChosenDay = signal(0);
  /** The marked day, if the person has tapped it. Otherwise, it is only the day to which they have scrolled. */
  protected readonly chosenDay = computed(() => {
    const isStillMarked = this.lastChosenDay() === this.currentDate();
    return isStillMarked ? this.lastChosenDay() : undefined;
  });
  protected readonly today = computed(() => this.dates.fromMillis(this.startOfToday()).toISODate());

  protected readonly daysOfWeek = computed(() => weekdayNames(this.dates));
  private readonly month = computed(() =>
    this.dates.fromMillis(this.currentDate()).startOf('month').toMillis(),
  );
  private readonly eventsByDay = computed(() => eventsByDay(this.calendar.rows(), this.dates));
  protected readonly weeks = computed(() => {
    const eventsByDay = this.eventsByDay();
    const weeks = weeksOfMonth(this.month(), this.dates);
    // Days are matched to their events by `longDate`, so it must have the same format as the keys
    // of the map. Days without events get an empty array.
    return weeks.map((days) =>
      days.map((day) => ({ ...day, dayEvents: eventsByDay.get(day.longDate) ?? [] })),
    );
  });

  /**
   * Stays 0 until the first measurement, which makes the limit below fall back to its minimum of
   * 1.
   */
  private readonly calendarHeight = signal(0);
  /** The number of events that fit into a day. If a day has more, a button takes the place of the last one. */
  private readonly maxEventsPerDay = computed(() => {
    // For example, 600 pixels and 5 weeks give 120 for each week. Less 32 for the number, 88
    // pixels hold 3 events of 26. The same height with 6 weeks leaves 68, enough for 2.
    const weekHeight = this.calendarHeight() / this.weeks().length;
    const maxEvents = Math.floor((weekHeight - DAY_NUMBER_HEIGHT) / EVENT_HEIGHT);
    return Math.max(1, maxEvents);
  });

  private readonly isGraphicsOfferDismissed = toSignal(this.userActions.hasAction(DISMISSED_GRAPHICS));
  protected readonly isManager = inject(EventRightsService).isManager;
  protected readonly showVimbly = computed(
    () => this.isGraphicsOfferDismissed() === false && this.isManager(),
  );

  protected readonly icons = icons;
  protected readonly cancelled = isCancelled;

  constructor() {
    const { nativeElement: host } = inject<ElementRef<HTMLElement>>(ElementRef);
    // The observer also reports once when it starts to observe, which provides the first
    // measurement without a separate call. It has to be disconnected with the component, or it
    // would go on measuring a removed element.
    const resizeObserver = new ResizeObserver(() => this.measureCalendar(host));
    resizeObserver.observe(host);
    inject(DestroyRef).onDestroy(() => resizeObserver.disconnect());
  }

  /** Measures the room for the weeks, below the names of the days. */
  private measureCalendar(host: HTMLElement): void {
    const tableBody = host.querySelector('tbody');
    // Relies on the template's nesting: the table is the parent of its body, and the card is the
    // parent of the table. An extra wrapper between them would change which height is measured.
    const card = tableBody?.parentElement?.parentElement;
    const headerHeight = tableBody?.offsetTop ?? 0;
    this.calendarHeight.set((card?.clientHeight ?? 0) - headerHeight);
  }

  protected dayLimit(dayEvents: readonly EventFixture[]): number {
    const maxEvents = this.maxEventsPerDay();
    const hasHiddenEvents = dayEvents.length > maxEvents;
    // With room for 3 events, a day with 3 shows them all, while a day with 5 shows 2 and leaves
    // the third place to the button.
    return hasHiddenEvents ? maxEvents - 1 : dayEvents.length;
  }

  protected colourClass({ eventType, homeFixture }: EventFixture): string {
    if (eventType !== 'Fixture') return 'other';
    // Only "Away" is treated as away, so a fixture with any other value, or none, gets the home
    // colour.
    return homeFixture === 'Away' ? 'away' : 'home';
  }

  protected updateCurrentDate(action: 'minus' | 'plus'): void {
    const months = action === 'plus' ? 1 : -1;
    // Counts from the first day of the month, so a step from 31 January leads to 1 February and
    // can't be cut short by the shorter month.
    const newMonth = this.dates.fromMillis(this.month()).plus({ months });
    this.setCurrentDate(newMonth.toMillis());
  }

  protected chooseDay(day: number): void {
    // This is what tells a tap from other moves: `setCurrentDate` alone marks a day without making
    // it the chosen one.
    this.lastChosenDay.set(day);
    this.setCurrentDate(day);
  }

  /** Selects a day. The list beside this calendar then scrolls to the same day. */
  protected setCurrentDate(timestamp: number): void {
    this.eventUtils.currentDateSubject.next({ from: 'month', timestamp });
  }

  protected async showDay(date: number): Promise<void> {
    await this.modals.open(calendarDay, { calendar: this.calendar, date });
  }

  protected async doVimbly(): Promise<void> {
    await this.pageOpener.open(graphicsLink);
  }

  protected dismissVimbly(): void {
    // Uses the same key that `isGraphicsOfferDismissed` reads. Nothing is hidden here directly:
    // the offer disappears once that signal turns true.
    this.userActions.record(DISMISSED_GRAPHICS);
  }
}
