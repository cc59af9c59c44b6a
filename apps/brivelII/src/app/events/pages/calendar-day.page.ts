/*
 * Lists the events of a single day, taken from the rows of the calendar that opened it. The date
 * in milliseconds becomes a day key, and that key picks the day's events from the same grouping by
 * day that the calendar data uses. Both the calendar and the date are signals, so the list is
 * worked out again when either is replaced.
 */
import { Component, computed, inject, input } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { LinkedModalScreen } from '@app/shared/modal.service';
import { EventItemComponent } from '../components/event-item.component';
import { eventsByDay } from '../data/month-weeks';
import type { ShownCalendar } from '../data/shown-calendar';

/** Shows all events of a day, because a month's calendar only has room for some of them. */
@Component({
  selector: 'app-calendar-day',
  imports: [ionic, ModalHeadComponent, DateTimePipe, EventItemComponent],
  template: `
    <app-modal-head>
      <h1 class="clip">
        <strong>{{ date() | dateTime: 'toFormat' : 'dd' }}</strong>
        {{ date() | dateTime: 'toFormat' : 'cccc' }}
        <small>{{ date() | dateTime: 'toFormat' : "LLLL ''yy" }}</small>
      </h1>
    </app-modal-head>
    <ion-content>
      <section>
        @for (event of events(); track event.eventFixtureId) {
          <app-event-item class="card list" noImage [eventAt]="event" [path]="calendar().eventPath()" />
        }
      </section>
    </ion-content>
  `,
  styles: `
    small {
      color: var(--ink-soft);
      font: var(--text-body);
    }
  `,
})
export class CalendarDayPage extends LinkedModalScreen {
  private readonly dates = inject(DateTimeService);

  readonly calendar = input.required<ShownCalendar>();
  /**
   * Milliseconds of a moment within the day. The time of day makes no difference to the list,
   * because just the calendar date is used.
   */
  readonly date = input.required<number>();

  /**
   * The key has to be an ISO date: a moment on 7 March 2024 at 15:30 becomes "2024-03-07". An
   * invalid date makes toISODate return null, hence the fallback to a string. A day without events
   * has no entry in the map and gives an empty list.
   */
  protected readonly events = computed(() => {
    const day = this.dates.fromMillis(this.date()).toISODate() ?? '';
    return eventsByDay(this.calendar().rows(), this.dates).get(day) ?? [];
  });
}
