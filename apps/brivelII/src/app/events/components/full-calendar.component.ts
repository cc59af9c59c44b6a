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
import { graphics } from '../data/graphics';
import { byDay, weekdays, weeksOf } from '../data/month-weeks';
import { ShownCalendar } from '../data/shown-calendar';
import { calendarDay } from '../events.screens';

/** The heights of a day's number and of an event below it, in pixels. */
const NUMBER = 32;
const CHIP = 26;
const SEEN = 'dismissedFixtureGraphics';
const icons = { Fixture: 'shirt', Training: 'stopwatch-outline', Social: 'ticket-outline' } as const;

/** A month with the events of each day. It stands beside the calendar. */
@Component({
  selector: 'app-full-calendar',
  imports: [ionic, DateTimePipe, RouterLink, TranslatePipe],
  templateUrl: './full-calendar.component.html',
  styleUrl: './full-calendar.component.css',
})
export class FullCalendarComponent {
  private readonly dates = inject(DateTimeService);
  private readonly efus = inject(EventFixtureUtilsService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly userActions = inject(UserActionService);
  private readonly modals = inject(ModalService);
  protected readonly calendar = inject(ShownCalendar);

  private readonly mark = toSignal(this.efus.currentDate);
  private readonly startOfToday = this.dates.startOfToday;
  protected readonly currentDate = computed(() => this.mark()?.timestamp ?? this.startOfToday());
  protected readonly currentlongDate = computed(() => this.dates.fromMillis(this.currentDate()).toISODate());
  protected readonly today = computed(() => this.dates.fromMillis(this.startOfToday()).toISODate());

  protected readonly daysOfWeek = computed(() => weekdays(this.dates));
  private readonly month = computed(() =>
    this.dates.fromMillis(this.currentDate()).startOf('month').toMillis(),
  );
  private readonly byDay = computed(() => byDay(this.calendar.rows(), this.dates));
  protected readonly weeks = computed(() =>
    weeksOf(this.month(), this.dates).map((week) =>
      week.map((day) => ({ ...day, dayEvents: this.byDay().get(day.longDate) ?? [] })),
    ),
  );

  private readonly height = signal(0);
  /** How many events fit into a day. If a day has more, a button takes the place of the last one. */
  private readonly room = computed(() =>
    Math.max(1, Math.floor((this.height() / this.weeks().length - NUMBER) / CHIP)),
  );

  /** Whether the person has already dismissed this offer. */
  private readonly dismissed = toSignal(this.userActions.hasAction(SEEN));
  protected readonly isManager = inject(EventRightsService).isManager;
  protected readonly showVimbly = computed(() => this.dismissed() === false && this.isManager());

  protected readonly icons = icons;
  protected readonly cancelled = isCancelled;

  constructor() {
    const { nativeElement: host } = inject<ElementRef<HTMLElement>>(ElementRef);
    const sizes = new ResizeObserver(() => {
      const body = host.querySelector('tbody');
      this.height.set((body?.parentElement?.parentElement?.clientHeight ?? 0) - (body?.offsetTop ?? 0));
    });
    sizes.observe(host);
    inject(DestroyRef).onDestroy(() => sizes.disconnect());
  }

  protected dayLimit({ length }: readonly EventFixture[]): number {
    return length > this.room() ? this.room() - 1 : length;
  }

  protected colourOf({ eventType, homeFixture }: EventFixture): string {
    return eventType === 'Fixture' ? (homeFixture === 'Away' ? 'away' : 'home') : 'other';
  }

  protected updateCurrentDate(action: 'minus' | 'plus'): void {
    const months = action === 'plus' ? 1 : -1;
    this.setCurrentDate(this.dates.fromMillis(this.month()).plus({ months }).toMillis());
  }

  /** Changes the month. The list beside it follows. */
  protected setCurrentDate(timestamp: number): void {
    this.efus.currentDateSubject.next({ from: 'month', timestamp });
  }

  protected async showDay(date: number): Promise<void> {
    await this.modals.open(calendarDay, { calendar: this.calendar, date });
  }

  protected async doVimbly(): Promise<void> {
    await this.pageOpener.open(graphics);
  }

  protected dismissVimbly(): void {
    this.userActions.record(SEEN);
  }
}
