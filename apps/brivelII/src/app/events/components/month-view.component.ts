/*
 * Derives what a month grid needs from one time and a list of events: the names of the weekdays,
 * the weeks, and the events grouped by day. These are computed signals, so a new month or a new
 * list of events updates them without further calls. The current day and today are kept as ISO
 * dates, which leaves out the time of day.
 */
import { Component, computed, inject, input, output } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import type { EventFixture } from '@common/wire/events';
import { eventsByDay, weekdayNames, weeksOfMonth } from '../data/month-weeks';

/** A month in which the person can choose a day. Days with events are marked. */
@Component({
  selector: 'app-month-view',
  templateUrl: './month-view.component.html',
  styleUrl: './month-view.component.css',
})
export class MonthViewComponent {
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);

  /** Any time in the month. */
  readonly currentDate = input.required<number>();
  readonly events = input<readonly EventFixture[]>([]);
  /** Emits the start of the chosen day. */
  readonly chosen = output<number>();

  protected readonly daysOfWeek = computed(() => weekdayNames(this.dates));
  protected readonly weeks = computed(() => weeksOfMonth(this.currentDate(), this.dates));
  /**
   * The grouping is redone only when its signals change, so `eventsOn` costs one lookup for a day
   * instead of a search through all events.
   */
  private readonly eventsByDay = computed(() => eventsByDay(this.events(), this.dates));
  protected readonly currentDay = computed(() => this.dates.fromMillis(this.currentDate()).toISODate());
  protected readonly today = computed(() => this.dates.fromMillis(this.dates.startOfToday()).toISODate());

  protected eventsOn(longDate: string): EventFixture[] {
    // Days without events have no entry in the map. They get an empty list, so callers needn't
    // check for undefined.
    return this.eventsByDay().get(longDate) ?? [];
  }

  /**
   * Builds a text such as "Saturday 9 March", followed by a comma and the translated count if
   * there are events. With a count of 0, the date stands alone.
   */
  protected dayLabel(day: number, eventCount: number): string {
    const date = this.dates.toFormat(day, 'cccc d LLLL');
    if (!eventCount) return date;

    const countText = this.language.text('events.onDay', { count: eventCount });
    return `${date}, ${countText}`;
  }
}
